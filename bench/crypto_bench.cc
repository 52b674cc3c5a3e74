// What our encryption costs against OpenSSL itself, called directly with a context kept from one
// message to the next. Both run in turns; `ratio` is ours over theirs.
#include <benchmark/benchmark.h>

#include <chrono>

#include "bench/report.h"
#include "fs/common/security/data_encryption.h"
#include "fs/common/security/ossl_dynlib.h"
#include "include/kivo/kivo_hsm.h"
#include "testing/hsm/soft_token.h"

namespace kivo::fs {
namespace {

constexpr uint8_t kKey[32] = {1, 2, 3};

// Seals and opens a message as the data format has it: IV, cipher text, tag.
class DirectOpenSsl {
 public:
  DirectOpenSsl() {
    // Chooses the cipher without key or IV. The length of the IV has to be set before an IV is
    // passed, since GCM expects 12 bytes by default and the format has 16. Each message then
    // passes only key and IV.
    encryptInit_(seal_, EVP_aes_256_gcm(), nullptr, nullptr, nullptr);
    decryptInit_(open_, EVP_aes_256_gcm(), nullptr, nullptr, nullptr);
    for (EVP_CIPHER_CTX* context : {seal_, open_})
      ctrl_(context, EVP_CTRL_GCM_SET_IVLEN, 16, nullptr);
  }
  ~DirectOpenSsl() {
    for (EVP_CIPHER_CTX* context : {seal_, open_}) EVP_CIPHER_CTX_free(context);
  }

  // `out` needs length + 32 bytes: for a message of 64 the IV takes bytes 0 to 15, the cipher text
  // 16 to 79 and the tag 80 to 95. The tag can be fetched only after the final call, which itself
  // writes nothing in GCM.
  bool Encrypt(uint8_t* in, int length, uint8_t* out) {
    int n;
    out[0]++;  // the IV
    return encryptInit_(seal_, nullptr, nullptr, kKey, out) == 1 &&
           EVP_EncryptUpdate.Bound()(seal_, out + 16, &n, in, length) == 1 &&
           EVP_EncryptFinal_ex.Bound()(seal_, out + 16 + length, &n) == 1 &&
           ctrl_(seal_, EVP_CTRL_GCM_GET_TAG, 16, out + 16 + length) == 1;
  }

  // `length` is that of the plain text, without IV and tag. The tag must be set before the final
  // call, which checks it. Plain text is in `out` before that, so only a result of true says that
  // it is authentic.
  bool Decrypt(uint8_t* in, int length, uint8_t* out) {
    int n;
    return decryptInit_(open_, nullptr, nullptr, kKey, in) == 1 &&
           EVP_DecryptUpdate.Bound()(open_, out, &n, in + 16, length) == 1 &&
           ctrl_(open_, EVP_CTRL_GCM_SET_TAG, 16, in + 16 + length) == 1 &&
           EVP_DecryptFinal_ex.Bound()(open_, out, &n) == 1;
  }

 private:
  EVP_CIPHER_CTX* seal_ = EVP_CIPHER_CTX_new();
  EVP_CIPHER_CTX* open_ = EVP_CIPHER_CTX_new();
  decltype(EVP_EncryptInit_ex.Bound()) encryptInit_ = EVP_EncryptInit_ex.Bound();
  decltype(EVP_DecryptInit_ex.Bound()) decryptInit_ = EVP_DecryptInit_ex.Bound();
  decltype(EVP_CIPHER_CTX_ctrl.Bound()) ctrl_ = EVP_CIPHER_CTX_ctrl.Bound();
};

// Encrypts and decrypts one message, cut into `pieces` buffers.
void SealAndOpen(benchmark::State& state) {
  // `pieces` must divide both lengths, or the last bytes would be in no buffer. 8192 in 8 pieces
  // gives buffers of 1024 plain and 1028 sealed bytes; 262144 in 32 gives 8192 and 8193.
  const int length = state.range(0), pieces = state.range(1), sealedLength = length + 32;
  std::vector<uint8_t> plain(length), sealed(sealedLength);
  std::vector<iovec> plainIovs, sealedIovs;
  for (int i = 0; i < pieces; i++) {
    plainIovs.push_back({plain.data() + i * length / pieces, size_t(length / pieces)});
    sealedIovs.push_back(
        {sealed.data() + i * sealedLength / pieces, size_t(sealedLength / pieces)});
  }
  DirectOpenSsl direct;
  bool ok = true;
  auto ours = std::chrono::steady_clock::duration::max(), theirs = ours;
  for (auto _ : state) {
    // The direct calls use one contiguous buffer even when ours get pieces, so the ratio includes
    // what the splitting costs.
    bench::Time(&theirs, [&] {
      ok &= direct.Encrypt(plain.data(), length, sealed.data()) &&
            direct.Decrypt(sealed.data(), length, plain.data());
    });
    bench::Time(&ours, [&] {
      int n;
      if (pieces == 1) {
        ok &= DataEncryption::Encrypt(kKey, plain.data(), length, sealed.data(), sealedLength,
                                      &n) == 0;
        // Takes as input length the `n` that Encrypt has just set, and then overwrites it.
        ok &= DataEncryption::Decrypt(kKey, sealed.data(), n, plain.data(), length, &n) == 0;
      } else {
        ok &= DataEncryption::Encrypt(kKey, plainIovs, sealedIovs, &n) == 0;
        ok &= DataEncryption::Decrypt(kKey, sealedIovs, plainIovs, &n) == 0;
      }
    });
  }
  if (!ok) state.SkipWithError("a message failed");
  bench::Report(state, {.value = std::chrono::duration<double>(ours) / theirs, .name = "time"});
}
BENCHMARK(SealAndOpen)
    ->ArgNames({"bytes", "pieces"})
    ->Args({64, 1})
    ->Args({1024, 1})
    ->Args({8192, 1})
    ->Args({8192, 8})
    ->Args({262144, 32});

// Loads the module, logs in, runs `work` with the session and the token's serial number, and ends.
template <class Work>
bool WithToken(Work work) {
  // Declared first so that it outlives every use of p11, whose functions lie in the loaded module.
  SharedLibrary module;
  CK_FUNCTION_LIST_PTR p11;
  if (module.Open(SOFTHSM_MODULE, RTLD_NOW) != 0) return false;
  module.Find<decltype(C_GetFunctionList)>("C_GetFunctionList")(&p11);
  CK_SLOT_ID slots[2];
  CK_ULONG count = 0;
  CK_TOKEN_INFO token;
  CK_SESSION_HANDLE session;
  std::string pin = testing::SoftToken::kPin;
  // Each call returns 0 for success, and the chain stops at the first failure. The first
  // C_GetSlotList only asks for the number, which must fit `slots` before the second fills it. The
  // serial number is a field of fixed width without a terminating zero, so it is copied by its
  // bounds.
  const bool ok =
      !p11->C_Initialize(nullptr) && !p11->C_GetSlotList(CK_TRUE, nullptr, &count) && count <= 2 &&
      !p11->C_GetSlotList(CK_TRUE, slots, &count) && !p11->C_GetTokenInfo(slots[0], &token) &&
      !p11->C_OpenSession(slots[0], CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr,
                          &session) &&
      !p11->C_Login(session, CKU_USER, reinterpret_cast<CK_UTF8CHAR_PTR>(pin.data()), pin.size()) &&
      work(p11, session, std::string(token.serialNumber, std::end(token.serialNumber))) &&
      !p11->C_Logout(session) && !p11->C_CloseSession(session);
  // C_Finalize stands first in order to run even after a failure. Otherwise the module would
  // remain initialised, and the next C_Initialize would fail.
  return !p11->C_Finalize(nullptr) && ok;
}

// A client's whole life with one key, against the bare calls to the module and two derivations.
void KeyFromToken(benchmark::State& state) {
  static const testing::SoftToken home;  // the library keeps to its first installation
  uint8_t key[32];
  uint32_t length = sizeof key;
  // Static, because the benchmark library may call this function several times while it looks for
  // a number of iterations. The key is made and the configuration written only in the first call.
  static const bool stored = WithToken([&](auto p11, auto session, const std::string& serial) {
    home.Link(SOFTHSM_MODULE, "lib/libKivoPkcs11_kmip.so");
    char uuid[256], sealed[64];
    uint32_t room = sizeof uuid;
    if (generateAESKeyAndGetKeyMaterial(p11, session, "core", "c", "kek", nullptr, uuid, &room, key,
                                        &length) != CKR_OK ||
        gcm_encrypt(kKey, sizeof kKey, key, sealed, &(room = sizeof sealed)) != 0) {
      return false;
    }
    KMIPConfiguration store;
    store.setSerial(serial);
    store.setUserPin(home.kPin);
    store.setEnabled(1);
    store.setCoreKekUUID(uuid);
    store.setEncryptedDIVAKey(sealed, room);
    return store.writeConfigFile() == 0;
  });
  const auto bare = [&](auto p11, auto session, const std::string&) {
    // Two derivations of 10000 rounds each. Their output only fills `key` for the time it takes,
    // and the value read from the token overwrites it.
    for (int i = 0; i < 2; i++)
      PKCS5_PBKDF2_HMAC("password", 8, kKey, 16, 10000, EVP_sha512(), sizeof key, key);
    char uuid[] = "kek";
    // The id is the 3 letters without the terminating zero, as PKCS #11 compares attributes by
    // length and bytes.
    CK_ATTRIBUTE id{CKA_ID, uuid, 3}, material{CKA_VALUE, key, sizeof key};
    CK_OBJECT_HANDLE object;
    CK_ULONG found;
    return !p11->C_FindObjectsInit(session, &id, 1) &&
           !p11->C_FindObjects(session, &object, 1, &found) && !p11->C_FindObjectsFinal(session) &&
           !p11->C_GetAttributeValue(session, object, &material, 1);
  };
  bool ok = stored;
  auto ours = std::chrono::steady_clock::duration::max(), theirs = ours;
  for (auto _ : state) {
    // Loading the module, login and C_Finalize are all within the measured time, just as ours
    // makes a new client in each round.
    bench::Time(&theirs, [&] { ok &= WithToken(bare); }, 1);
    bench::Time(&ours, [&] { ok &= KivoHSMClient().getDivaKey(key, &length, nullptr) == 0; }, 1);
  }
  if (!ok) state.SkipWithError("no key");
  bench::Report(
      state,
      {.value = std::chrono::duration<double>(ours) / theirs, .atMost = 1.25, .name = "time"});
}
BENCHMARK(KeyFromToken);

}  // namespace
}  // namespace kivo::fs
