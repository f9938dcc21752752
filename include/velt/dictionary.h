/* Reference-counted values, for the request and the result of VELTGraphY3Validate. Values are immutable, but entries
   can be added to a dictionary. The caller must release each value that it has made with a VELTValueMake function or
   retained. A dictionary retains the values that are added to it, so the caller still releases its own reference. When
   memory runs out, functions log an error and return NULL. */
#ifndef VELT_DICTIONARY_H
#define VELT_DICTIONARY_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct VELTValue VELTValue;

VELT_API VELTValue* VELTValueMakeString(const char* text);
VELT_API VELTValue* VELTValueMakeNumber(int64_t number);
VELT_API VELTValue* VELTValueMakeBoolean(bool boolean);
VELT_API VELTValue* VELTValueMakeData(const void* bytes, size_t size);
VELT_API VELTValue* VELTValueMakeDictionary(void);
VELT_API VELTValue* VELTValueRetain(VELTValue* value);
VELT_API void VELTValueRelease(VELTValue* value);                          /* NULL is allowed */

/* Return the content of a value, or NULL, 0 or false if the value is NULL or has another type. Strings and data belong
   to the value. */
VELT_API const char* VELTValueGetString(const VELTValue* value);
VELT_API int64_t VELTValueGetNumber(const VELTValue* value);
VELT_API bool VELTValueGetBoolean(const VELTValue* value);
VELT_API const void* VELTValueGetData(const VELTValue* value, size_t* size);

/* Keys are strings or numbers. Adding an existing key has no effect. VELTDictionaryGet and VELTDictionaryGetNumbered
   return NULL for a missing key. The dictionary owns the values that they return: don't release them. */
VELT_API void VELTDictionaryAdd(VELTValue* dictionary, const char* key, VELTValue* value);
VELT_API void VELTDictionaryAddNumbered(VELTValue* dictionary, int64_t key, VELTValue* value);
VELT_API VELTValue* VELTDictionaryGet(const VELTValue* dictionary, const char* key);
VELT_API VELTValue* VELTDictionaryGetNumbered(const VELTValue* dictionary, int64_t key);
/* Writes the numeric keys in ascending order, at most `capacity` of them, and returns how many the dictionary has. */
VELT_API size_t VELTDictionaryGetNumbers(const VELTValue* dictionary, size_t capacity, int64_t* keys);

#ifdef __cplusplus
}
#endif
#endif
