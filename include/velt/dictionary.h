/* Reference-counted values: what VELTGraphY3Validate is asked with and answers with. A value never changes, except
   that a dictionary grows. Whoever made or retained a value releases it; a dictionary keeps what is added to it.
   Without memory there is a message, and no value. */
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

/* NULL, 0 or false when the value is NULL or of another kind. */
VELT_API const char* VELTValueGetString(const VELTValue* value);
VELT_API int64_t VELTValueGetNumber(const VELTValue* value);
VELT_API bool VELTValueGetBoolean(const VELTValue* value);
VELT_API const void* VELTValueGetData(const VELTValue* value, size_t* size);

/* Keys are strings or numbers. A key that is there already keeps its first value. */
VELT_API void VELTDictionaryAdd(VELTValue* dictionary, const char* key, VELTValue* value);
VELT_API void VELTDictionaryAddNumbered(VELTValue* dictionary, int64_t key, VELTValue* value);
VELT_API VELTValue* VELTDictionaryGet(const VELTValue* dictionary, const char* key);            /* NULL without it */
VELT_API VELTValue* VELTDictionaryGetNumbered(const VELTValue* dictionary, int64_t key);
/* The numbers among the keys, ascending: fills at most `capacity` and answers how many there are. */
VELT_API size_t VELTDictionaryGetNumbers(const VELTValue* dictionary, size_t capacity, int64_t* keys);

#ifdef __cplusplus
}
#endif
#endif
