// Ciphers whose output is as long as their input, so that data can be encrypted in place of itself.
// They carry no tag: a wrong key or a changed byte gives wrong data, not an error. The caller keeps
// the IV, and uses none twice with one key.
//
// The functions return 0, EINVAL when the output has too little room, or EIO, as in cryptoapi.h.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "fs/common/export.h"
#include "fs/common/security/cryptoapi.h"

namespace kivo::fs {

// The key stream of AES-256-GCM.
[[nodiscard]] int LPEncrypt(std::span<const uint8_t> plain, CryptoKey key, CryptoIv iv,
                            std::span<uint8_t> cipher, size_t* length);
[[nodiscard]] int LPDecrypt(std::span<const uint8_t> cipher, CryptoKey key, CryptoIv iv,
                            std::span<uint8_t> plain, size_t* length);

// AES-256 in counter mode; the IV is the first counter block.
[[nodiscard]] int FPEncrypt(std::span<const uint8_t> plain, CryptoKey key, CryptoIv iv,
                            std::span<uint8_t> cipher, size_t* length);
[[nodiscard]] int FPDecrypt(std::span<const uint8_t> cipher, CryptoKey key, CryptoIv iv,
                            std::span<uint8_t> plain, size_t* length);

// AES-256-XTS over one data unit of at least 16 bytes; the IV is its tweak. `keyT` is the data key
// and `keyC` the tweak key, which must differ.
[[nodiscard]] int XTSEncrypt(std::span<const uint8_t> plain, CryptoKey keyC, CryptoKey keyT,
                             CryptoIv iv, std::span<uint8_t> cipher, size_t* length);
[[nodiscard]] int XTSDecrypt(std::span<const uint8_t> cipher, CryptoKey keyC, CryptoKey keyT,
                             CryptoIv iv, std::span<uint8_t> plain, size_t* length);

// The steps of these modes on single blocks, in the bit order of NIST SP 800-38D.
using CryptoBlock = std::array<uint8_t, 16>;

[[nodiscard]] int AESEncrypt(const CryptoBlock& plain, CryptoKey key, CryptoBlock* cipher);
void shift_right_block(CryptoBlock* v);                                    // by one bit
void gf_mult(const CryptoBlock& x, const CryptoBlock& y, CryptoBlock* z);  // z = x * y in GF(2^128)
void ghash(const CryptoBlock& h, const CryptoBlock& x, CryptoBlock* y);    // y = (y + x) * h
void inc32(CryptoBlock* block);                                            // the last four bytes

// The AES key expansion of FIPS-197. Returns the number of rounds, or -1 for a size of key that AES
// does not have. `rk` holds 4 words for each round and 4 more.
KIVO_EXPORT int rijndaelKeySetupEnc(uint32_t* rk, const uint8_t* cipherKey, int keyBits);

}  // namespace kivo::fs
