// A program that is linked against the shared library and calls OpenSSL through it.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "fs/common/security/ossl_dynlib.h"

namespace {

// Checks from within a linked program that the library exports the OpenSSL functions it lists,
// that calls through it work, and that libssl itself isn't bound to it. The last test starts this
// program again to run the second one under the loader's tracing, so that test's name is part of
// its command.
std::string FileOf(void* address) {
  Dl_info info;
  return address && dladdr(address, &info) ? info.dli_fname : "nowhere";
}

TEST(OsslExports, EveryFunctionIsExported) {
// Turns an entry of the lists into a string, so a function added there is checked here too.
#define OSSL_NAME(arity, name) #name,
  for (const char* name :
       {OSSL_CRYPTO_FUNCTIONS(OSSL_NAME) OSSL_SSL_FUNCTIONS(OSSL_NAME) "initOssl"}) {
    // The search follows the loader's order, so a definition in a library ahead of this one fails
    // as well.
    EXPECT_NE(FileOf(dlsym(RTLD_DEFAULT, name)).find("libKivoClient"), std::string::npos) << name;
  }
}

TEST(OsslExports, ForwardToOpenSsl) {
  unsigned char digest[32] = {};
  unsigned int length = 0;
  EVP_MD_CTX* context = EVP_MD_CTX_create();
  EXPECT_EQ(EVP_DigestInit(context, EVP_sha256()), 1);
  EXPECT_EQ(EVP_DigestUpdate(context, "abc", 3), 1);
  EXPECT_EQ(EVP_DigestFinal(context, digest, &length), 1);
  EVP_MD_CTX_destroy(context);
  EXPECT_EQ(length, 32u);
  // SHA-256 of "abc" starts with ba and ends with ad.
  EXPECT_EQ(digest[0], 0xba);
  EXPECT_EQ(digest[31], 0xad);
  EXPECT_EQ(SSL_library_init(), 1);
}

// The loader's own report of the test above tells what libssl was bound to.
TEST(OsslExports, LeaveOtherUsersOfOpenSslAlone) {
  auto libsslUses = [](const std::string& library) {
    // Resolved here, because within the shell the link would lead to the shell.
    std::string program = std::filesystem::read_symlink("/proc/self/exe");
    // The loader reports to the standard error, hence the redirection. The pipeline's status is
    // that of grep: 0 if a binding was found.
    return system(("LD_DEBUG=bindings " + program +
                   " --gtest_filter=OsslExports.ForwardToOpenSsl 2>&1 |"
                   " grep -q 'binding file [^ ]*libssl[^ ]* .* to [^ ]*" +
                   library + "'")
                      .c_str()) == 0;
  };
  EXPECT_TRUE(libsslUses("libcrypto"));
  // Means something only along with the check before it, which shows that bindings are reported at
  // all.
  EXPECT_FALSE(libsslUses("libKivoClient"));
}

}  // namespace
