// What every program built with the sanitizers starts with; ASAN_OPTIONS still overrides it.
//
// The search for leaks asks how large the thread-local memory of libraries opened later is (those of OpenGL, for instance), and takes what
// lies before a block at the start of a page for an answer of the C library, which says nothing there. Now and then, at the end of a
// program with threads, it so read at any address and crashed.
extern "C" const char *__asan_default_options() { return "intercept_tls_get_addr=0"; }
