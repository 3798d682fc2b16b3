/* Function tables of CMPI 2.0. The order of the members is the binary interface; a function that neither the providers
   nor the test host call holds its place without a signature. */
#pragma once

#include "cmpidt.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef void (*CMPIUnusedFunction)(void);

/* How every object's table begins. */
#define CMPI_OBJECT_TABLE(Object)   \
    CMPICount ftVersion;            \
    CMPIStatus (*release)(Object*); \
    Object* (*clone)(const Object*, CMPIStatus*);

struct CMPIBrokerFT {
    unsigned int brokerCapabilities;
    int brokerVersion;
    const char* brokerName;
    CMPIContext* (*prepareAttachThread)(const CMPIBroker*, const CMPIContext*);
    CMPIStatus (*attachThread)(const CMPIBroker*, const CMPIContext*);
    CMPIStatus (*detachThread)(const CMPIBroker*, const CMPIContext*);
    CMPIStatus (*deliverIndication)(const CMPIBroker*, const CMPIContext*, const char* ns, const CMPIInstance*);
    CMPIUnusedFunction enumerateInstanceNames;
    CMPIUnusedFunction getInstance;
    CMPIUnusedFunction createInstance;
    CMPIUnusedFunction modifyInstance;
    CMPIUnusedFunction deleteInstance;
    CMPIUnusedFunction execQuery;
    CMPIUnusedFunction enumerateInstances;
    CMPIUnusedFunction associators;
    CMPIUnusedFunction associatorNames;
    CMPIUnusedFunction references;
    CMPIUnusedFunction referenceNames;
    CMPIUnusedFunction invokeMethod;
    CMPIUnusedFunction setProperty;
    CMPIUnusedFunction getProperty;
};

struct CMPIBrokerEncFT {
    CMPICount ftVersion;
    CMPIInstance* (*newInstance)(const CMPIBroker*, const CMPIObjectPath*, CMPIStatus*);
    CMPIObjectPath* (*newObjectPath)(const CMPIBroker*, const char* ns, const char* className, CMPIStatus*);
    CMPIArgs* (*newArgs)(const CMPIBroker*, CMPIStatus*);
    CMPIString* (*newString)(const CMPIBroker*, const char*, CMPIStatus*);
    CMPIArray* (*newArray)(const CMPIBroker*, CMPICount, CMPIType elementType, CMPIStatus*);
    CMPIDateTime* (*newDateTime)(const CMPIBroker*, CMPIStatus*);
    CMPIDateTime* (*newDateTimeFromBinary)(const CMPIBroker*, CMPIUint64, CMPIBoolean interval, CMPIStatus*);
    CMPIDateTime* (*newDateTimeFromChars)(const CMPIBroker*, const char*, CMPIStatus*);
    CMPISelectExp* (*newSelectExp)(const CMPIBroker*, const char* query, const char* lang, CMPIArray** projection, CMPIStatus*);
    CMPIBoolean (*classPathIsA)(const CMPIBroker*, const CMPIObjectPath*, const char* className, CMPIStatus*);
    CMPIString* (*toString)(const CMPIBroker*, const void* object, CMPIStatus*);
    CMPIBoolean (*isOfType)(const CMPIBroker*, const void* object, const char* type, CMPIStatus*);
    CMPIString* (*getType)(const CMPIBroker*, const void* object, CMPIStatus*);
    CMPIString* (*getMessage)(const CMPIBroker*, const char* id, const char* text, CMPIStatus*, CMPICount, ...);
    CMPIUnusedFunction logMessage;
    CMPIUnusedFunction trace;
    CMPIUnusedFunction newCMPIError;
    CMPIUnusedFunction openMessageFile;
    CMPIUnusedFunction closeMessageFile;
    CMPIUnusedFunction getMessage2;
};

struct CMPIBrokerMemFT {
    CMPICount ftVersion;
    CMPIUnusedFunction mark;
    CMPIUnusedFunction release;
    CMPIUnusedFunction cmpiMalloc;
    CMPIUnusedFunction cmpiCalloc;
    CMPIUnusedFunction cmpiRealloc;
    CMPIUnusedFunction cmpiStrDup;
    CMPIUnusedFunction cmpiFree;
    CMPIUnusedFunction freeInstance;
    CMPIUnusedFunction freeObjectPath;
    CMPIUnusedFunction freeArgs;
    CMPIUnusedFunction freeString;
    CMPIUnusedFunction freeArray;
    CMPIUnusedFunction freeDateTime;
    CMPIUnusedFunction freeSelectExp;
};

struct CMPIBrokerExtFT {
    CMPICount ftVersion;
    CMPIUnusedFunction resolveFileName;
    CMPIUnusedFunction newThread;
    CMPIUnusedFunction joinThread;
    CMPIUnusedFunction exitThread;
    CMPIUnusedFunction cancelThread;
    CMPIUnusedFunction threadSleep;
    CMPIUnusedFunction threadOnce;
    CMPIUnusedFunction createThreadKey;
    CMPIUnusedFunction destroyThreadKey;
    CMPIUnusedFunction getThreadSpecific;
    CMPIUnusedFunction setThreadSpecific;
    CMPIUnusedFunction newMutex;
    CMPIUnusedFunction destroyMutex;
    CMPIUnusedFunction lockMutex;
    CMPIUnusedFunction unlockMutex;
    CMPIUnusedFunction newCondition;
    CMPIUnusedFunction destroyCondition;
    CMPIUnusedFunction condWait;
    CMPIUnusedFunction timedCondWait;
    CMPIUnusedFunction signalCondition;
};

/* How every table of a provider's management interface begins. */
#define CMPI_MI_TABLE(MI) \
    CMPICount ftVersion;  \
    int miVersion;        \
    const char* miName;   \
    CMPIStatus (*cleanup)(MI*, const CMPIContext*, CMPIBoolean terminating);

struct CMPIInstanceMIFT {
    CMPI_MI_TABLE(CMPIInstanceMI)
    CMPIStatus (*enumerateInstanceNames)(CMPIInstanceMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*);
    CMPIStatus (*enumerateInstances)(CMPIInstanceMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*,
                                     const char** properties);
    CMPIStatus (*getInstance)(CMPIInstanceMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const char** properties);
    CMPIStatus (*createInstance)(CMPIInstanceMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const CMPIInstance*);
    CMPIStatus (*modifyInstance)(CMPIInstanceMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const CMPIInstance*,
                                 const char** properties);
    CMPIStatus (*deleteInstance)(CMPIInstanceMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*);
    CMPIStatus (*execQuery)(CMPIInstanceMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const char* query,
                            const char* language);
};

struct CMPIAssociationMIFT {
    CMPI_MI_TABLE(CMPIAssociationMI)
    CMPIStatus (*associators)(CMPIAssociationMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const char* assocClass,
                              const char* resultClass, const char* role, const char* resultRole, const char** properties);
    CMPIStatus (*associatorNames)(CMPIAssociationMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const char* assocClass,
                                  const char* resultClass, const char* role, const char* resultRole);
    CMPIStatus (*references)(CMPIAssociationMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const char* resultClass,
                             const char* role, const char** properties);
    CMPIStatus (*referenceNames)(CMPIAssociationMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const char* resultClass,
                                 const char* role);
};

struct CMPIMethodMIFT {
    CMPI_MI_TABLE(CMPIMethodMI)
    CMPIStatus (*invokeMethod)(CMPIMethodMI*, const CMPIContext*, const CMPIResult*, const CMPIObjectPath*, const char* method,
                               const CMPIArgs* in, CMPIArgs* out);
};

struct CMPIPropertyMIFT {
    CMPI_MI_TABLE(CMPIPropertyMI)
    CMPIUnusedFunction setProperty;
    CMPIUnusedFunction getProperty;
    CMPIUnusedFunction deleteProperty;
};

struct CMPIIndicationMIFT {
    CMPI_MI_TABLE(CMPIIndicationMI)
    CMPIStatus (*authorizeFilter)(CMPIIndicationMI*, const CMPIContext*, const CMPISelectExp*, const char* className,
                                  const CMPIObjectPath* classPath, const char* owner);
    CMPIStatus (*mustPoll)(CMPIIndicationMI*, const CMPIContext*, const CMPISelectExp*, const char* className,
                           const CMPIObjectPath* classPath);
    CMPIStatus (*activateFilter)(CMPIIndicationMI*, const CMPIContext*, const CMPISelectExp*, const char* className,
                                 const CMPIObjectPath* classPath, CMPIBoolean first);
    CMPIStatus (*deActivateFilter)(CMPIIndicationMI*, const CMPIContext*, const CMPISelectExp*, const char* className,
                                   const CMPIObjectPath* classPath, CMPIBoolean last);
    CMPIStatus (*enableIndications)(CMPIIndicationMI*, const CMPIContext*);
    CMPIStatus (*disableIndications)(CMPIIndicationMI*, const CMPIContext*);
};

struct CMPIObjectPathFT {
    CMPI_OBJECT_TABLE(CMPIObjectPath)
    CMPIStatus (*setNameSpace)(CMPIObjectPath*, const char*);
    CMPIString* (*getNameSpace)(const CMPIObjectPath*, CMPIStatus*);
    CMPIStatus (*setHostname)(CMPIObjectPath*, const char*);
    CMPIString* (*getHostname)(const CMPIObjectPath*, CMPIStatus*);
    CMPIStatus (*setClassName)(CMPIObjectPath*, const char*);
    CMPIString* (*getClassName)(const CMPIObjectPath*, CMPIStatus*);
    CMPIStatus (*addKey)(CMPIObjectPath*, const char* name, const CMPIValue*, CMPIType);
    CMPIData (*getKey)(const CMPIObjectPath*, const char* name, CMPIStatus*);
    CMPIData (*getKeyAt)(const CMPIObjectPath*, CMPICount, CMPIString** name, CMPIStatus*);
    CMPICount (*getKeyCount)(const CMPIObjectPath*, CMPIStatus*);
    CMPIStatus (*setNameSpaceFromObjectPath)(CMPIObjectPath*, const CMPIObjectPath*);
    CMPIStatus (*setHostAndNameSpaceFromObjectPath)(CMPIObjectPath*, const CMPIObjectPath*);
    CMPIUnusedFunction getClassQualifier;
    CMPIUnusedFunction getPropertyQualifier;
    CMPIUnusedFunction getMethodQualifier;
    CMPIUnusedFunction getParameterQualifier;
    CMPIString* (*toString)(const CMPIObjectPath*, CMPIStatus*);
};

struct CMPIInstanceFT {
    CMPI_OBJECT_TABLE(CMPIInstance)
    CMPIData (*getProperty)(const CMPIInstance*, const char* name, CMPIStatus*);
    CMPIData (*getPropertyAt)(const CMPIInstance*, CMPICount, CMPIString** name, CMPIStatus*);
    CMPICount (*getPropertyCount)(const CMPIInstance*, CMPIStatus*);
    CMPIStatus (*setProperty)(CMPIInstance*, const char* name, const CMPIValue*, CMPIType);
    CMPIObjectPath* (*getObjectPath)(const CMPIInstance*, CMPIStatus*);
    CMPIStatus (*setPropertyFilter)(CMPIInstance*, const char** properties, const char** keys);
    CMPIStatus (*setObjectPath)(CMPIInstance*, const CMPIObjectPath*);
    CMPIStatus (*setPropertyWithOrigin)(CMPIInstance*, const char* name, const CMPIValue*, CMPIType, const char* origin);
};

struct CMPIArgsFT {
    CMPI_OBJECT_TABLE(CMPIArgs)
    CMPIStatus (*addArg)(CMPIArgs*, const char* name, const CMPIValue*, CMPIType);
    CMPIData (*getArg)(const CMPIArgs*, const char* name, CMPIStatus*);
    CMPIData (*getArgAt)(const CMPIArgs*, CMPICount, CMPIString** name, CMPIStatus*);
    CMPICount (*getArgCount)(const CMPIArgs*, CMPIStatus*);
};

struct CMPIArrayFT {
    CMPI_OBJECT_TABLE(CMPIArray)
    CMPICount (*getSize)(const CMPIArray*, CMPIStatus*);
    CMPIType (*getSimpleType)(const CMPIArray*, CMPIStatus*);
    CMPIData (*getElementAt)(const CMPIArray*, CMPICount, CMPIStatus*);
    CMPIStatus (*setElementAt)(CMPIArray*, CMPICount, const CMPIValue*, CMPIType);
};

struct CMPIStringFT {
    CMPI_OBJECT_TABLE(CMPIString)
    const char* (*getCharPtr)(const CMPIString*, CMPIStatus*);
};

struct CMPIDateTimeFT {
    CMPI_OBJECT_TABLE(CMPIDateTime)
    CMPIUint64 (*getBinaryFormat)(const CMPIDateTime*, CMPIStatus*);
    CMPIString* (*getStringFormat)(const CMPIDateTime*, CMPIStatus*);
    CMPIBoolean (*isInterval)(const CMPIDateTime*, CMPIStatus*);
};

struct CMPIEnumerationFT {
    CMPI_OBJECT_TABLE(CMPIEnumeration)
    CMPIUnusedFunction getNext;
    CMPIUnusedFunction hasNext;
    CMPIUnusedFunction toArray;
};

struct CMPIResultFT {
    CMPI_OBJECT_TABLE(CMPIResult)
    CMPIStatus (*returnData)(const CMPIResult*, const CMPIValue*, CMPIType);
    CMPIStatus (*returnInstance)(const CMPIResult*, const CMPIInstance*);
    CMPIStatus (*returnObjectPath)(const CMPIResult*, const CMPIObjectPath*);
    CMPIStatus (*returnDone)(const CMPIResult*);
    CMPIStatus (*returnError)(const CMPIResult*, const CMPIError*);
};

struct CMPIContextFT {
    CMPI_OBJECT_TABLE(CMPIContext)
    CMPIData (*getEntry)(const CMPIContext*, const char* name, CMPIStatus*);
    CMPIData (*getEntryAt)(const CMPIContext*, CMPICount, CMPIString** name, CMPIStatus*);
    CMPICount (*getEntryCount)(const CMPIContext*, CMPIStatus*);
    CMPIStatus (*addEntry)(const CMPIContext*, const char* name, const CMPIValue*, CMPIType);
};

struct CMPISelectExpFT {
    CMPI_OBJECT_TABLE(CMPISelectExp)
    CMPIBoolean (*evaluate)(const CMPISelectExp*, const CMPIInstance*, CMPIStatus*);
    CMPIString* (*getString)(const CMPISelectExp*, CMPIStatus*);
    CMPIUnusedFunction getDOC;
    CMPIUnusedFunction getCOD;
    CMPIUnusedFunction evaluateUsingAccessor;
};

struct CMPISelectCondFT {
    CMPI_OBJECT_TABLE(CMPISelectCond)
    CMPIUnusedFunction getCountAndType;
    CMPIUnusedFunction getSubCondAt;
};

struct CMPISubCondFT {
    CMPI_OBJECT_TABLE(CMPISubCond)
    CMPIUnusedFunction getCount;
    CMPIUnusedFunction getPredicateAt;
    CMPIUnusedFunction getPredicate;
};

struct CMPIPredicateFT {
    CMPI_OBJECT_TABLE(CMPIPredicate)
    CMPIUnusedFunction getData;
    CMPIUnusedFunction evaluateUsingAccessor;
};

struct CMPIErrorFT {
    CMPI_OBJECT_TABLE(CMPIError)
    CMPIUnusedFunction getters[15];
    CMPIUnusedFunction setters[9];
};

#undef CMPI_OBJECT_TABLE
#undef CMPI_MI_TABLE

static_assert(offsetof(CMPIBrokerEncFT, classPathIsA) == (sizeof(void*) == 8 ? 80 : 40), "place of classPathIsA");
static_assert(sizeof(CMPIBrokerEncFT) == (sizeof(void*) == 8 ? 168 : 84), "size of CMPIBrokerEncFT");
static_assert(offsetof(CMPIBrokerFT, deliverIndication) == (sizeof(void*) == 8 ? 40 : 24), "place of deliverIndication");
static_assert(sizeof(CMPIBrokerFT) == (sizeof(void*) == 8 ? 160 : 84), "size of CMPIBrokerFT");
static_assert(offsetof(CMPIInstanceMIFT, cleanup) == (sizeof(void*) == 8 ? 16 : 12), "place of cleanup");

#ifdef __cplusplus
}
#endif
