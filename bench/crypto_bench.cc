// What our encryption costs against OpenSSL itself, called directly with a context kept from one
// message to the next. Both run in turns; `ratio` is ours over theirs.
#include <benchmark/benchmark.h>

#include <chrono>

#include "bench/report.h"
#include "fs/common/security/data_encryption.h"
#include "fs/common/security/ossl_dynlib.h"

namespace kivo::fs {
namespace {

constexpr uint8_t kKey[32] = {1, 2, 3};

// Seals and opens a message as the data format has it: IV, cipher text, tag.
class DirectOpenSsl {
 public:
  DirectOpenSsl() {
    encryptInit_(seal_, EVP_aes_256_gcm(), nullptr, nullptr, nullptr);
    decryptInit_(open_, EVP_aes_256_gcm(), nullptr, nullptr, nullptr);
    for (EVP_CIPHER_CTX* context : {seal_, open_})
      ctrl_(context, EVP_CTRL_GCM_SET_IVLEN, 16, nullptr);
  }
  ~DirectOpenSsl() {
    for (EVP_CIPHER_CTX* context : {seal_, open_}) EVP_CIPHER_CTX_free(context);
  }

  bool Encrypt(uint8_t* in, int length, uint8_t* out) {
    int n;
    out[0]++;  // the IV
    return encryptInit_(seal_, nullptr, nullptr, kKey, out) == 1 &&
           EVP_EncryptUpdate.Bound()(seal_, out + 16, &n, in, length) == 1 &&
           EVP_EncryptFinal_ex.Bound()(seal_, out + 16 + length, &n) == 1 &&
           ctrl_(seal_, EVP_CTRL_GCM_GET_TAG, 16, out + 16 + length) == 1;
  }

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

// Lowers `best` to the time that a few rounds take: the best one met no other load.
template <class Work>
void Time(std::chrono::steady_clock::duration* best, Work work) {
  auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 50; i++) work();
  *best = std::min(*best, std::chrono::steady_clock::now() - start);
}

// Encrypts and decrypts one message, cut into `pieces` buffers.
void SealAndOpen(benchmark::State& state) {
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
    Time(&theirs, [&] {
      ok &= direct.Encrypt(plain.data(), length, sealed.data()) &&
            direct.Decrypt(sealed.data(), length, plain.data());
    });
    Time(&ours, [&] {
      int n;
      if (pieces == 1) {
        ok &= DataEncryption::Encrypt(kKey, plain.data(), length, sealed.data(), sealedLength,
                                      &n) == 0;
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

}  // namespace
}  // namespace kivo::fs
