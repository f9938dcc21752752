/* For the shared library alone, which is never unloaded: the C++ objects that it keeps are never destroyed either.
   Other threads may still use them when the process ends. */
int __cxa_atexit(void (*destroy)(void*), void* object, void* library);

int __cxa_atexit(void (*destroy)(void*), void* object, void* library) {
  (void)destroy;
  (void)object;
  (void)library;
  return 0;
}
