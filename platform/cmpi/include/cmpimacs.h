/* The short names under which a provider calls its broker and the broker's objects: each is one indirect call. */
#pragma once

#include "cmpift.h"

// clang-format off
#define CMRelease(o)                      ((o)->ft->release((o)))
#define CMClone(o, rc)                    ((o)->ft->clone((o), (rc)))
#define CMIsNullObject(o)                 ((o) == NULL || (o)->hdl == NULL)
#define CMIsNullValue(d)                  (((d).state & CMPI_nullValue) != 0)

#define CMNewInstance(mb, op, rc)         ((mb)->eft->newInstance((mb), (op), (rc)))
#define CMNewObjectPath(mb, ns, cls, rc)  ((mb)->eft->newObjectPath((mb), (ns), (cls), (rc)))
#define CMNewArgs(mb, rc)                 ((mb)->eft->newArgs((mb), (rc)))
#define CMNewString(mb, c, rc)            ((mb)->eft->newString((mb), (c), (rc)))
#define CMNewArray(mb, n, type, rc)       ((mb)->eft->newArray((mb), (n), (type), (rc)))
#define CMNewDateTimeFromChars(mb, c, rc) ((mb)->eft->newDateTimeFromChars((mb), (c), (rc)))
#define CMClassPathIsA(mb, op, cls, rc)   ((mb)->eft->classPathIsA((mb), (op), (cls), (rc)))

#define CMGetNameSpace(op, rc)            ((op)->ft->getNameSpace((op), (rc)))
#define CMGetClassName(op, rc)            ((op)->ft->getClassName((op), (rc)))
#define CMSetHostname(op, host)           ((op)->ft->setHostname((op), (host)))
#define CMGetHostname(op, rc)             ((op)->ft->getHostname((op), (rc)))
#define CMAddKey(op, name, v, type)       ((op)->ft->addKey((op), (name), (const CMPIValue*)(v), (type)))
#define CMGetKey(op, name, rc)            ((op)->ft->getKey((op), (name), (rc)))
#define CMGetKeyAt(op, i, name, rc)       ((op)->ft->getKeyAt((op), (i), (name), (rc)))
#define CMGetKeyCount(op, rc)             ((op)->ft->getKeyCount((op), (rc)))

#define CMGetProperty(in, name, rc)       ((in)->ft->getProperty((in), (name), (rc)))
#define CMGetPropertyAt(in, i, name, rc)  ((in)->ft->getPropertyAt((in), (i), (name), (rc)))
#define CMGetPropertyCount(in, rc)        ((in)->ft->getPropertyCount((in), (rc)))
#define CMSetProperty(in, name, v, type)  ((in)->ft->setProperty((in), (name), (const CMPIValue*)(v), (type)))
#define CMSetPropertyFilter(in, ps, ks)   ((in)->ft->setPropertyFilter((in), (ps), (ks)))
#define CMGetObjectPath(in, rc)           ((in)->ft->getObjectPath((in), (rc)))

#define CMAddArg(as, name, v, type)       ((as)->ft->addArg((as), (name), (const CMPIValue*)(v), (type)))
#define CMGetArg(as, name, rc)            ((as)->ft->getArg((as), (name), (rc)))
#define CMGetArgAt(as, i, name, rc)       ((as)->ft->getArgAt((as), (i), (name), (rc)))
#define CMGetArgCount(as, rc)             ((as)->ft->getArgCount((as), (rc)))

#define CMGetArrayCount(ar, rc)           ((ar)->ft->getSize((ar), (rc)))
#define CMGetArrayElementAt(ar, i, rc)    ((ar)->ft->getElementAt((ar), (i), (rc)))
#define CMSetArrayElementAt(ar, i, v, t)  ((ar)->ft->setElementAt((ar), (i), (const CMPIValue*)(v), (t)))

#define CMGetCharsPtr(s, rc)              ((s)->ft->getCharPtr((s), (rc)))
#define CMGetStringFormat(dt, rc)         ((dt)->ft->getStringFormat((dt), (rc)))

#define CMReturnData(r, v, type)          ((r)->ft->returnData((r), (const CMPIValue*)(v), (type)))
#define CMReturnInstance(r, in)           ((r)->ft->returnInstance((r), (in)))
#define CMReturnObjectPath(r, op)         ((r)->ft->returnObjectPath((r), (op)))
#define CMReturnDone(r)                   ((r)->ft->returnDone((r)))

#define CMGetContextEntry(ctx, name, rc)  ((ctx)->ft->getEntry((ctx), (name), (rc)))
#define CMAddContextEntry(ctx, n, v, t)   ((ctx)->ft->addEntry((ctx), (n), (const CMPIValue*)(v), (t)))

#define CBPrepareAttachThread(mb, ctx)    ((mb)->bft->prepareAttachThread((mb), (ctx)))
#define CBAttachThread(mb, ctx)           ((mb)->bft->attachThread((mb), (ctx)))
#define CBDetachThread(mb, ctx)           ((mb)->bft->detachThread((mb), (ctx)))
#define CBDeliverIndication(mb, c, ns, i) ((mb)->bft->deliverIndication((mb), (c), (ns), (i)))
// clang-format on
