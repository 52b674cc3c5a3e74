// What a test takes for an OpenSSL of release 1.0.
#include <stdlib.h>

#define EXPORT __attribute__((visibility("default")))

EXPORT int SSL_library_init(void) { return 10; }
EXPORT void* EVP_MD_CTX_create(void) { return malloc(1); }
EXPORT void EVP_MD_CTX_destroy(void* context) { free(context); }
