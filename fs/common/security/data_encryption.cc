/*
 * Seals plain bytes into authenticated messages, opens them again, and supplies random bytes and
 * hashes. Both forms of Encrypt end in EncryptMessage, which checks the lengths, takes the calling
 * thread's next IV and hands the buffers to gcmEncrypt; Decrypt over single buffers wraps them as
 * lists for the other Decrypt. The IV is kept per thread, and a process-wide generation number,
 * raised in a forked child, tells when it has to be drawn anew.
 */
#include "fs/common/security/data_encryption.h"

#include <pthread.h>

#include <array>
#include <atomic>
#include <bit>
#include <cerrno>
#include <climits>

#include "fs/common/security/cryptoapi.h"
#include "fs/common/security/lp_ciphers.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

constexpr size_t kMaxPlainLength = 256 << 20;
constexpr size_t kMaxPlainLengthOfAll = INT_MAX - 32;  // the encrypted size still fits an int

std::span<const uint8_t> Bytes(const void* data, int length) {
  return {static_cast<const uint8_t*>(data), static_cast<size_t>(std::max(length, 0))};
}

std::span<uint8_t> Bytes(void* data, int length) {
  return {static_cast<uint8_t*>(data), static_cast<size_t>(std::max(length, 0))};
}

int Report(int err, size_t length, int* out) {
  if (out) *out = static_cast<int>(length);
  return err;
}

// The IV of a thread's next message. Each thread starts from a random one; after a fork, the one
// thread of the child must not go on where its twin in the parent does.
struct ThreadIv {
  std::array<uint8_t, kCryptoIvSize> next;
  unsigned seededIn;  // the generation of the process that it was drawn in, 0 for never
};
constinit thread_local ThreadIv t_iv = {};
std::atomic<unsigned> g_generation = 1;

int SeedThreadIv() {
  // The static registers the handler once. A child inherits both the registration and the counter,
  // so its own children count on from there. A failure is kept and returned by later calls too.
  static int registered = pthread_atfork(nullptr, nullptr, [] { ++g_generation; });
  if (registered != 0) return registered;
  if (int err = generateRandom(t_iv.next)) return err;
  // Set last: when the random source fails, the thread still counts as unseeded and its next
  // message tries again.
  t_iv.seededIn = g_generation.load(std::memory_order_relaxed);
  return 0;
}

// GCM counts the blocks of a message up from a start that it derives from the IV. Each message
// moves the IV on by a power of 256 above its length.
int GetAndUpdateIV(std::array<uint8_t, kCryptoIvSize>* iv, size_t dataLen) {
  if (t_iv.seededIn != g_generation.load(std::memory_order_relaxed)) [[unlikely]] {
    if (int err = SeedThreadIv()) return err;
  }
  *iv = t_iv.next;
  // The whole bytes needed to write the length: 1 for 100, 2 for 300, 3 for 70000. Byte 15 is the
  // lowest of the IV, so a length of 300 starts at byte 13 and adds 65536.
  int bytes = (std::bit_width(dataLen) + 7) / 8;
  // Carries as in a sum by hand: a byte that wraps to 0 passes the 1 on to the next higher byte,
  // and the first that does not wrap ends the loop.
  for (int i = 15 - bytes; i >= 0 && ++t_iv.next[i] == 0;) i--;
  return 0;
}

int EncryptMessage(KeyBytes key, std::span<const iovec> in, std::span<const iovec> out,
                   int* encryptedLen, size_t maxLength) {
  size_t length, room;
  if (!key.data() || findTotalLengthIov(in, &length) != 0) return EINVAL;
  // Stands before the checks of room and key size, so empty data needs no output room, takes no IV
  // and passes even with a key of the wrong length.
  if (length == 0) return Report(0, 0, encryptedLen);
  if (length > maxLength) return E2BIG;
  if (findTotalLengthIov(out, &room) != 0) return EINVAL;
  if (room < getGCMEncryptedBufLen(length)) return ENOSPC;
  // Must precede first<kCryptoKeySize>(), which is undefined on a shorter span. Like the check of
  // the room, it refuses the call before an IV is used up.
  if (key.size() != kCryptoKeySize) return EINVAL;
  std::array<uint8_t, kCryptoIvSize> iv;
  if (int err = GetAndUpdateIV(&iv, length)) return err;
  size_t written = 0;
  int err = gcmEncrypt(in, key.first<kCryptoKeySize>(), iv, out, &written);
  return Report(err, written, encryptedLen);
}

}  // namespace

// A view into the Key's own string: the Key must outlive it and keep its bytes unchanged
// meanwhile.
KeyBytes::KeyBytes(const Key& key)
    : span(reinterpret_cast<const uint8_t*>(key.key().data()), key.key().size()) {}

int DataEncryption::Encrypt(KeyBytes key, const void* in, int inLen, void* out, int outCapacity,
                            int* encryptedLen, bool encryptAll) {
  if (!in || !out) return EINVAL;
  if (inLen < 0) return E2BIG;
  iovec from{const_cast<void*>(in), static_cast<size_t>(inLen)};
  iovec to{out, static_cast<size_t>(std::max(outCapacity, 0))};
  return EncryptMessage(key, {&from, 1}, {&to, 1}, encryptedLen,
                        encryptAll ? kMaxPlainLengthOfAll : kMaxPlainLength);
}

int DataEncryption::Encrypt(KeyBytes key, std::span<const iovec> in, std::span<const iovec> out,
                            int* encryptedLen) {
  return EncryptMessage(key, in, out, encryptedLen, kMaxPlainLength);
}

int DataEncryption::Decrypt(KeyBytes key, const void* in, int inLen, void* out, int outCapacity,
                            int* decryptedLen) {
  if (inLen < 0) return EINVAL;
  iovec from{const_cast<void*>(in), static_cast<size_t>(inLen)};
  iovec to{out, static_cast<size_t>(std::max(outCapacity, 0))};
  // A length of 0 gives an empty list instead of one buffer, so a null pointer with no bytes
  // behind it is not refused as a bad buffer.
  return Decrypt(key, std::span(&from, inLen > 0), std::span(&to, outCapacity > 0), decryptedLen);
}

int DataEncryption::Decrypt(KeyBytes key, std::span<const iovec> in, std::span<const iovec> out,
                            int* decryptedLen) {
  size_t length;
  if (findTotalLengthIov(in, &length) != 0) return EINVAL;
  if (length == 0) return Report(0, 0, decryptedLen);
  if (key.size() != kCryptoKeySize) return EINVAL;
  int err = gcmDecrypt(in, key.first<kCryptoKeySize>(), out, &length);
  return Report(err, length, decryptedLen);
}

int DataEncryption::LPEncrypt(KeyBytes key, const void* in, int inLen, const uint8_t* iv, void* out,
                              int outCapacity) {
  if (key.size() != kCryptoKeySize || !iv || inLen < 0) return EINVAL;
  size_t written;
  return fs::LPEncrypt(Bytes(in, inLen), key.first<kCryptoKeySize>(), CryptoIv(iv, kCryptoIvSize),
                       Bytes(out, outCapacity), &written);
}

int DataEncryption::LPDecrypt(KeyBytes key, const void* in, int inLen, const uint8_t* iv, void* out,
                              int outCapacity) {
  return LPEncrypt(key, in, inLen, iv, out, outCapacity);  // the same key stream, applied again
}

uint64_t DataEncryption::GenerateRandomNumber() {
  uint64_t number = 0;
  return GenerateRandomBlock(&number, sizeof number) == 0 ? number : 0;
}

int DataEncryption::GenerateRandomBlock(void* block, int length) {
  return length < 0 ? EINVAL : generateRandom(Bytes(block, length));
}

int DataEncryption::GenerateRandomKey(Key* key) {
  key->clear_key();
  std::array<uint8_t, kCryptoKeySize> bytes;
  if (int err = generateRandom(bytes)) return err;
  key->set_key(bytes.data(), bytes.size());
  return 0;
}

int DataEncryption::GetHash(int hashType, const void* in, int inLen, void* out, int outCapacity) {
  // Also guards the first<kSha256Size>() below, which needs at least 32 bytes; a negative capacity
  // ends here as well.
  if (outCapacity < GetHashLen(hashType)) return ENOSPC;
  return inLen < 0 ? EINVAL
                   : sha256(Bytes(in, inLen), Bytes(out, outCapacity).first<kSha256Size>());
}

}  // namespace kivo::fs
