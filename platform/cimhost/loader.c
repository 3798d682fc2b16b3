/* A plain C program that loads libraries in the order given and asks the providers in them for the names of a class. It shows
   whether provider libraries bear each other, and C++ libraries that came before them, in one process that has no C++ of its own.

   cimloader [-g] LIBRARY[,PROVIDER,NAMESPACE,CLASS] ...    -g: all libraries with global symbols; -u: unloads those before it;
                                                            -f: unloads the first of them alone */
#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "cmpimacs.h"

enum { mostLibraries = 16 };

/* What was loaded, the last one last. */
static struct {
    void* handle;
    CMPIInstanceMI* mi; /* null: nobody asked it */
} loaded[mostLibraries];
static int libraries;

/* Every object is two texts: a string uses the first, a path is namespace and class. They live until the program ends. */
typedef struct Object {
    /* Must stay the first member: make() returns the whole object, and callers use the same
       address as a string, path, result or context, which all begin with a handle and a function
       table. */
    CMPIString head; /* the handle points to the whole */
    const char *first, *second;
} Object;

static const CMPIStatus good = {CMPI_RC_OK, NULL};
/* Counts the paths of one enumeration; main() sets it to 0 before the call, and returnPath()
   raises it. */
static int returned;

/* Makes objects of all kinds; the table given decides which one it is. Null texts become empty
   ones, so the readers need no test for null. */
static void* make(const void* table, const char* first, const char* second, CMPIStatus* status) {
    Object* object = malloc(sizeof *object);
    if (!object) abort();
    object->head.hdl = object;
    object->head.ft = table;
    object->first = strdup(first ? first : "");
    object->second = strdup(second ? second : "");
    if (status) *status = good;
    return object;
}

/* Releasing does nothing, so a text that a provider still holds after the release stays readable. */
static CMPIStatus releaseString(CMPIString* string) { return (void)string, good; }
static const char* characters(const CMPIString* string, CMPIStatus* status) {
    if (status) *status = good;
    return ((Object*)string->hdl)->first;
}
/* Entries not named in these tables are null. A provider that needs another function needs it
   added here. */
static const CMPIStringFT strings = {.ftVersion = 200, .release = releaseString, .getCharPtr = characters};

static CMPIStatus releasePath(CMPIObjectPath* path) { return (void)path, good; }
/* Gives a new string at each call, separate from the path it was copied from. */
static CMPIString* nameSpace(const CMPIObjectPath* path, CMPIStatus* status) {
    return make(&strings, ((Object*)path->hdl)->first, NULL, status);
}
static CMPIString* className(const CMPIObjectPath* path, CMPIStatus* status) {
    return make(&strings, ((Object*)path->hdl)->second, NULL, status);
}
static CMPIStatus setHost(CMPIObjectPath* path, const char* host) { return (void)path, (void)host, good; }
/* Keys are accepted and dropped, which fits noKeys() answering 0. The names are counted, not
   shown, so their keys are not needed. */
static CMPIStatus addKey(CMPIObjectPath* path, const char* name, const CMPIValue* value, CMPIType type) {
    return (void)path, (void)name, (void)value, (void)type, good;
}
static CMPICount noKeys(const CMPIObjectPath* path, CMPIStatus* status) {
    (void)path;
    if (status) *status = good;
    return 0;
}
static const CMPIObjectPathFT paths = {.ftVersion = 200,
                                       .release = releasePath,
                                       .getNameSpace = nameSpace,
                                       .getClassName = className,
                                       .setHostname = setHost,
                                       .addKey = addKey,
                                       .getKeyCount = noKeys};

static CMPIStatus returnPath(const CMPIResult* result, const CMPIObjectPath* path) {
    (void)result, (void)path;
    ++returned;
    return good;
}
static CMPIStatus done(const CMPIResult* result) { return (void)result, good; }
static const CMPIResultFT results = {.ftVersion = 200, .returnObjectPath = returnPath, .returnDone = done};

/* The context is empty: whatever a provider looks up, it gets a null value and the code for a
   missing entry. */
static CMPIData noEntry(const CMPIContext* context, const char* name, CMPIStatus* status) {
    const CMPIData none = {CMPI_null, CMPI_nullValue, {0}};
    (void)context, (void)name;
    if (status) status->rc = CMPI_RC_ERR_NO_SUCH_PROPERTY;
    return none;
}
static const CMPIContextFT contexts = {.ftVersion = 200, .getEntry = noEntry};

static CMPIString* newString(const CMPIBroker* broker, const char* text, CMPIStatus* status) {
    return (void)broker, make(&strings, text, NULL, status);
}
static CMPIObjectPath* newPath(const CMPIBroker* broker, const char* space, const char* class, CMPIStatus* status) {
    return (void)broker, make(&paths, space, class, status);
}
/* No class declarations are known here, so a path is of a class just when the names are equal,
   letter case included; a derived class gives false. */
static CMPIBoolean isA(const CMPIBroker* broker, const CMPIObjectPath* path, const char* class, CMPIStatus* status) {
    (void)broker;
    if (status) *status = good;
    return strcmp(((Object*)path->hdl)->second, class) == 0;
}
static const CMPIBrokerEncFT encapsulation = {.ftVersion = 200, .newString = newString, .newObjectPath = newPath, .classPathIsA = isA};

/* Cleans up and unloads a library; 0: it was willing. */
static int unload(int library, const CMPIContext* context) {
    /* The cleanup has to run before dlclose(), because its code lies in the library. A library
       that was loaded without a provider has nothing to clean up. */
    CMPIInstanceMI* const mi = loaded[library].mi;
    const int failed = mi && mi->ft->cleanup(mi, context, 1).rc != CMPI_RC_OK;
    const int stays = dlclose(loaded[library].handle) != 0;
    /* Closes the gap and keeps the order. With three libraries and library 0, the count becomes 2
       and two entries move down; for the last library none move. */
    memmove(loaded + library, loaded + library + 1, (size_t)(--libraries - library) * sizeof *loaded);
    return failed | stays;
}

/* Goes from the last to the first, so a library leaves before those that were loaded ahead of it.
   One failure does not stop the rest. */
static int unloadAll(const CMPIContext* context) {
    int failed = 0;
    while (libraries > 0) failed |= unload(libraries - 1, context);
    return failed;
}

int main(int count, char** words) {
    const CMPIBrokerFT functions = {.brokerVersion = 200, .brokerName = "cimloader"};
    const CMPIBroker broker = {NULL, &functions, &encapsulation, NULL, NULL};
    CMPIContext* const context = make(&contexts, NULL, NULL, NULL);
    /* Without arguments the loop does nothing and the exit status is 1. */
    int mode = RTLD_NOW | RTLD_LOCAL, failed = count < 2;

    for (int i = 1; i < count; ++i) {
        /* The words act in their order: this changes the mode for the libraries after it, not for
           those already loaded. */
        if (strcmp(words[i], "-g") == 0) {
            mode = RTLD_NOW | RTLD_GLOBAL;
            continue;
        }
        if (strcmp(words[i], "-u") == 0) {
            failed |= unloadAll(context);
            continue;
        }
        if (strcmp(words[i], "-f") == 0 && libraries > 0) {
            failed |= unload(0, context);
            continue;
        }
        /* strtok() cuts the argument in place, so the four pieces point into it. Missing pieces
           are null, and without a class the library is just loaded. */
        char* const library = strtok(words[i], ",");
        char *const provider = strtok(NULL, ","), *const space = strtok(NULL, ","), *const class = strtok(NULL, ",");
        void* const handle = dlopen(library, mode);
        /* The full table is noticed here, before the entry below is written. */
        if (!handle || libraries == mostLibraries) {
            fprintf(stderr, "%s\n", handle ? "too many libraries" : dlerror());
            return 1;
        }
        printf("%s: loaded\n", library);
        /* Entered before the provider is asked, with a null interface, so that unloading finds the
           library in either case. */
        loaded[libraries].handle = handle;
        loaded[libraries++].mi = NULL;
        if (!class) continue;

        char symbol[256];
        /* For a provider named Foo the entry point is Foo_Create_InstanceMI. */
        snprintf(symbol, sizeof symbol, "%s_Create_InstanceMI", provider);
        /* ISO C has no conversion from an object pointer to a function pointer, so the result of
           dlsym() is stored through a pointer to the variable. */
        CMPIInstanceMI* (*factory)(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
        *(void**)&factory = dlsym(handle, symbol);
        CMPIStatus status = good;
        CMPIInstanceMI* const mi = factory ? factory(&broker, context, &status) : NULL;
        if (!mi) {
            fprintf(stderr, "%s: %s gives no interface\n", library, symbol);
            return 1;
        }
        loaded[libraries - 1].mi = mi;
        returned = 0;
        status = mi->ft->enumerateInstanceNames(mi, context, make(&results, NULL, NULL, NULL), newPath(&broker, space, class, NULL));
        printf("%s: status %d, %d of %s\n", provider, status.rc, returned, class);
        /* A bad status is remembered and the next word is still handled, since what matters is how
           the libraries behave together. */
        failed |= status.rc != CMPI_RC_OK;
    }
    /* The single bar evaluates both sides, so the libraries are unloaded even when something
       failed earlier. */
    return failed | unloadAll(context);
}
