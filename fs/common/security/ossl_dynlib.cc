#include "fs/common/security/ossl_dynlib.h"

#include <chrono>
#include <mutex>
#include <span>

#include "fs/common/trace/standard_error.h"

namespace kivo::fs {
namespace {

#define OSSL_ADDRESS(arity, name) &name,
OsslSlot* const kCryptoSlots[] = {OSSL_CRYPTO_FUNCTIONS(OSSL_ADDRESS)
                                      OSSL_INTERNAL_CRYPTO_FUNCTIONS(OSSL_ADDRESS)};
OsslSlot* const kSslSlots[] = {OSSL_SSL_FUNCTIONS(OSSL_ADDRESS)
                                   OSSL_INTERNAL_SSL_FUNCTIONS(OSSL_ADDRESS)};
#undef OSSL_ADDRESS

// What is open stays open, and is never destroyed.
std::atomic<SharedLibrary*> g_crypto;
std::atomic<SharedLibrary*> g_ssl;

int Load(const std::string& title, std::span<const char* const> files,
         std::span<OsslSlot* const> slots, std::atomic<SharedLibrary*>* loaded,
         std::string* report) {
  if (loaded->load(std::memory_order_acquire)) {
    *report = title + " is already loaded \n";
    return 0;
  }
  std::string errors;
  for (const char* file : files) {
    auto library = std::make_unique<SharedLibrary>();
    if (library->Open(file, RTLD_NOW) != 0) {
      errors += library->error() + "\n";
      continue;
    }
    for (OsslSlot* slot : slots) (void)OsslDyn::linkSym(slot, library.get());
    // Whoever sees the library finds its functions bound.
    SharedLibrary* none = nullptr;
    if (loaded->compare_exchange_strong(none, library.get())) library.release();
    *report = "Loaded " + title + " dynamically from " + file + "\n";
    return 0;
  }
  *report = errors;
  return -1;
}

// The address of the function, or of the one that does the same in another release. Null when the
// library has neither.
void* Find(SharedLibrary* library, std::string_view name) {
  if (void* address = library->Find<void>(name.data())) return address;
  static constexpr std::pair<std::string_view, const char*> kOtherNames[] = {
      {"EVP_MD_CTX_new", "EVP_MD_CTX_create"},   {"EVP_MD_CTX_create", "EVP_MD_CTX_new"},
      {"EVP_MD_CTX_free", "EVP_MD_CTX_destroy"}, {"EVP_MD_CTX_destroy", "EVP_MD_CTX_free"},
      {"OPENSSL_init_ssl", "SSL_library_init"},
  };
  for (auto [missing, other] : kOtherNames) {
    if (name == missing) return library->Find<void>(other);
  }
  if (name == "SSL_library_init" && library->Find<void>("OPENSSL_init_ssl")) {
    return reinterpret_cast<void*>(+[] { return OPENSSL_init_ssl(0, nullptr); });
  }
  return nullptr;
}

}  // namespace

std::shared_ptr<OsslDyn> OsslDyn::getInstance() {
  static const auto& instance = *new std::shared_ptr<OsslDyn>(new OsslDyn);
  return instance;
}

int OsslDyn::init(std::string* report) {
  if (ended_) return -1;
  if (isInitialised()) {
    *report = "Dynamic Loading OpenSSL already initialised";
    return 0;
  }
  std::string crypto;
  if (loadSslLibrary(report) != 0 || loadCryptoLibrary(&crypto) != 0) {
    *report += crypto + "Cannot Initialize OpenSSL";
    return -1;
  }
  *report += crypto;
  // At exit OpenSSL frees what our threads, which run until the very end, still use. Where it was
  // started before us and does so all the same, calls fail from then on. In a forked child the wait
  // may be for a thread that is not there, and so has an end.
  if (auto* start = OPENSSL_init_crypto.Bound()) start(OPENSSL_INIT_NO_ATEXIT, nullptr);
  if (auto* atEnd = g_crypto.load()->Find<int(void (*)())>("OPENSSL_atexit")) {
    atEnd([] {
      ended_ = true;
      initialised_ = false;
      std::unique_lock waitForOthers(inUse, std::chrono::seconds(1));
    });
  }
  initialised_.store(true, std::memory_order_release);
  return 0;
}

int OsslDyn::loadSslLibrary(std::string* report) {
  int err = Load("libssl", OSSL_SSL_LIBRARY, kSslSlots, &g_ssl, report);
  if (err != 0) *report += "Cannot load libssl, file not found in common locations, Exiting...\n";
  return err;
}

int OsslDyn::loadCryptoLibrary(std::string* report) {
  return Load("libcrypto", OSSL_CRYPTO_LIBRARY, kCryptoSlots, &g_crypto, report);
}

void OsslDyn::unloadSslLibrary() {
  initialised_ = false;
  delete g_ssl.exchange(nullptr);
}

void OsslDyn::unloadCryptoLibrary() {
  initialised_ = false;
  delete g_crypto.exchange(nullptr);
}

int OsslDyn::linkSym(OsslSlot* slot, SharedLibrary* library) {
  void* address = Find(library, slot->name);
  slot->address.store(address, std::memory_order_relaxed);
  return address ? 0 : -1;
}

}  // namespace kivo::fs

bool initOssl() {
  std::string report;
  if (kivo::fs::OsslDyn::getInstance()->init(&report) == 0) return true;
  if (!report.empty())
    kivo::fs::PrintError("%s:%d: %s", "fs/common/security/ossl_dynlib", __LINE__, report.c_str());
  return false;
}
