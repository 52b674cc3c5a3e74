#include "fs/common/security/lp_ciphers.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <climits>
#include <memory>

#include "fs/common/security/ossl_dynlib.h"

namespace kivo::fs {
namespace {

// The S-box: the inverse in GF(2^8), then an affine map. p runs through all field elements as
// powers of 3, q through their inverses.
constexpr std::array<uint8_t, 256> Te4 = [] {
  std::array<uint8_t, 256> box{};
  uint8_t p = 1, q = 1;
  do {
    p ^= p << 1 ^ (p & 0x80 ? 0x1b : 0);
    q ^= q << 1;
    q ^= q << 2;
    q ^= q << 4;
    if (q & 0x80) q ^= 0x09;
    box[p] = 0x63 ^ q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4);
  } while (p != 1);
  box[0] = 0x63;
  return box;
}();

enum Direction { kEncrypt, kDecrypt };

// Runs one buffer through a cipher whose output is as long as its input.
int Run(Direction direction, const EVP_CIPHER* cipher, const uint8_t* key, CryptoIv iv,
        std::span<const uint8_t> in, std::span<uint8_t> out, size_t* length) {
  const bool encrypts = direction == kEncrypt;
  *length = 0;
  if (in.size() > std::min<size_t>(out.size(), INT_MAX)) {
    return handleErrorsCrypto(
        encrypts ? "Ciphertext buffer too small" : "Plaintext buffer too small", EINVAL);
  }
  if (in.empty()) return 0;
  std::unique_ptr<EVP_CIPHER_CTX, decltype([](auto* c) { EVP_CIPHER_CTX_free(c); })> context(
      EVP_CIPHER_CTX_new());
  if (!context) return handleErrorsCrypto("Cannot create SSL context", EIO);
  auto run = [&](auto& init, auto& update, auto& final) {
    int written, rest;
    if (init(context.get(), cipher, nullptr, key, iv.data()) != 1) {
      return handleErrorsCrypto(
          encrypts ? "Cannot initialize encryption" : "Cannot initialize decryption", EIO);
    }
    if (update(context.get(), out.data(), &written, in.data(), in.size()) != 1) {
      return handleErrorsCrypto(encrypts ? "Encryption failed" : "Decryption failed", EIO);
    }
    if (final(context.get(), out.data() + written, &rest) != 1) {
      return handleErrorsCrypto(
          encrypts ? "Encryption cleanup failed" : "Failed to finalize AES-XTS decryption", EIO);
    }
    *length = written + rest;
    return 0;
  };
  return encrypts ? run(EVP_EncryptInit_ex, EVP_EncryptUpdate, EVP_EncryptFinal_ex)
                  : run(EVP_DecryptInit_ex, EVP_DecryptUpdate, EVP_DecryptFinal_ex);
}

int Xts(Direction direction, CryptoKey keyC, CryptoKey keyT, CryptoIv iv,
        std::span<const uint8_t> in, std::span<uint8_t> out, size_t* length) {
  uint8_t key[2 * kCryptoKeySize];
  std::copy(keyC.begin(), keyC.end(), std::copy(keyT.begin(), keyT.end(), key));
  return Run(direction, EVP_aes_256_xts(), key, iv, in, out, length);
}

}  // namespace

int LPEncrypt(std::span<const uint8_t> plain, CryptoKey key, CryptoIv iv, std::span<uint8_t> cipher,
              size_t* length) {
  return gcmEncrypt(plain, key, iv, cipher, length, true);
}

int LPDecrypt(std::span<const uint8_t> cipher, CryptoKey key, CryptoIv iv, std::span<uint8_t> plain,
              size_t* length) {
  return LPEncrypt(cipher, key, iv, plain, length);  // the same key stream, applied again
}

int FPEncrypt(std::span<const uint8_t> plain, CryptoKey key, CryptoIv iv, std::span<uint8_t> cipher,
              size_t* length) {
  return Run(kEncrypt, EVP_aes_256_ctr(), key.data(), iv, plain, cipher, length);
}

int FPDecrypt(std::span<const uint8_t> cipher, CryptoKey key, CryptoIv iv, std::span<uint8_t> plain,
              size_t* length) {
  return Run(kDecrypt, EVP_aes_256_ctr(), key.data(), iv, cipher, plain, length);
}

int XTSEncrypt(std::span<const uint8_t> plain, CryptoKey keyC, CryptoKey keyT, CryptoIv iv,
               std::span<uint8_t> cipher, size_t* length) {
  return Xts(kEncrypt, keyC, keyT, iv, plain, cipher, length);
}

int XTSDecrypt(std::span<const uint8_t> cipher, CryptoKey keyC, CryptoKey keyT, CryptoIv iv,
               std::span<uint8_t> plain, size_t* length) {
  return Xts(kDecrypt, keyC, keyT, iv, cipher, plain, length);
}

int AESEncrypt(const CryptoBlock& plain, CryptoKey key, CryptoBlock* cipher) {
  AES_KEY schedule;
  if (AES_set_encrypt_key(key.data(), 8 * kCryptoKeySize, &schedule) != 0) {
    return handleErrorsCrypto("Cannot expand the key", EIO);
  }
  AES_encrypt(plain.data(), cipher->data(), &schedule);
  return 0;
}

void shift_right_block(CryptoBlock* v) {
  uint8_t carry = 0;
  for (uint8_t& byte : *v) {
    uint8_t shifted = carry | byte >> 1;
    carry = byte << 7;
    byte = shifted;
  }
}

void gf_mult(const CryptoBlock& x, const CryptoBlock& y, CryptoBlock* z) {
  CryptoBlock product{}, v = y;
  for (int bit = 0; bit < 128; bit++) {
    if (x[bit / 8] & 0x80 >> bit % 8) {
      for (int i = 0; i < 16; i++) product[i] ^= v[i];
    }
    bool reduce = v[15] & 1;
    shift_right_block(&v);
    if (reduce) v[0] ^= 0xe1;
  }
  *z = product;
}

void ghash(const CryptoBlock& h, const CryptoBlock& x, CryptoBlock* y) {
  for (int i = 0; i < 16; i++) (*y)[i] ^= x[i];
  gf_mult(*y, h, y);
}

void inc32(CryptoBlock* block) {
  for (int i = 15; i >= 12 && ++(*block)[i] == 0;) i--;
}

int rijndaelKeySetupEnc(uint32_t* rk, const uint8_t* cipherKey, int keyBits) {
  if (keyBits != 128 && keyBits != 192 && keyBits != 256) return -1;
  const int keyWords = keyBits / 32, rounds = keyWords + 6;
  auto subWord = [](uint32_t w) {
    return uint32_t{Te4[w >> 24]} << 24 | Te4[w >> 16 & 0xff] << 16 | Te4[w >> 8 & 0xff] << 8 |
           Te4[w & 0xff];
  };
  uint8_t rcon = 1;
  for (int i = 0; i < 4 * (rounds + 1); i++) {
    if (i < keyWords) {
      const uint8_t* word = cipherKey + 4 * i;
      rk[i] = uint32_t{word[0]} << 24 | word[1] << 16 | word[2] << 8 | word[3];
      continue;
    }
    uint32_t word = rk[i - 1];
    if (i % keyWords == 0) {
      word = subWord(std::rotl(word, 8)) ^ uint32_t { rcon } << 24;
      rcon = rcon << 1 ^ (rcon & 0x80 ? 0x1b : 0);
    } else if (keyWords == 8 && i % keyWords == 4) {
      word = subWord(word);
    }
    rk[i] = rk[i - keyWords] ^ word;
  }
  return rounds;
}

}  // namespace kivo::fs
