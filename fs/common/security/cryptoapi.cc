/*
 * Runs AES-256-GCM over lists of buffers and wraps OpenSSL's hashing, random bytes and Base64. The
 * functions on flat buffers turn them into lists of at most one buffer, so sealing and opening
 * each have a single path: Measure checks the totals, Start gives the thread's kept cipher context
 * the key and an IV, Run moves the text, and the tag comes last. That context outlives the call,
 * so no message may reach Run without Start. The GCM functions check sizes before they touch the
 * cipher, which keeps EINVAL apart from the EIO of a failed step.
 */
#include "fs/common/security/cryptoapi.h"

#include <cerrno>
#include <climits>
#include <cstring>

#include "fs/common/memory/iov.h"
#include "fs/common/security/ossl_dynlib.h"
#include "fs/common/thread_local_store.h"

namespace kivo::fs {
namespace {

// Also the index into a thread's pair of kept contexts, so the values must stay 0 and 1.
enum Direction { kSeal, kOpen };

// Making a cipher context and setting its key cost more than a short message does. So each thread
// keeps a context for either direction, with the key of the last message: the next one often has
// the same.
struct KeptCipher {
  ~KeptCipher() {
    if (context) EVP_CIPHER_CTX_free(context);
  }

  EVP_CIPHER_CTX* context = nullptr;
  // True only when the last start succeeded and the context holds the bytes in `key`. Before the
  // first success `key` is uninitialized and must not be compared.
  bool hasKey = false;
  std::array<uint8_t, kCryptoKeySize> key;
};
using KeptCiphers = ThreadLocalStore<std::array<KeptCipher, 2>>;

// A null cipher or key leaves the one set before.
bool Init(Direction direction, EVP_CIPHER_CTX* context, const EVP_CIPHER* cipher,
          const uint8_t* key, const uint8_t* iv) {
  return 1 == (direction == kSeal ? EVP_EncryptInit_ex(context, cipher, nullptr, key, iv)
                                  : EVP_DecryptInit_ex(context, cipher, nullptr, key, iv));
}

// A new context for AES-256-GCM with our size of IV. Null without OpenSSL.
EVP_CIPHER_CTX* NewContext(Direction direction) {
  std::shared_lock inUse(OsslDyn::inUse);
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  if (!context) return nullptr;
  // The cipher has to be set first, because the IV length is a setting of the cipher. GCM takes 12
  // bytes by default, so the length must be raised to 16 before the first IV is given.
  if (Init(direction, context, EVP_aes_256_gcm(), nullptr, nullptr) &&
      EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_IVLEN, kCryptoIvSize, nullptr) == 1) {
    return context;
  }
  EVP_CIPHER_CTX_free(context);
  return nullptr;
}

// Starts a message on the thread's context.
int Start(Direction direction, CryptoKey key, const uint8_t* iv, EVP_CIPHER_CTX** context) {
  KeptCipher& kept = KeptCiphers::getOrCreateLocalStore()[direction];
  // A context that could not be made is tried again with the thread's next message.
  if (!kept.context) kept.context = NewContext(direction);
  if (!kept.context) return handleErrorsCrypto("Cannot create SSL context", EIO);
  *context = kept.context;
  // A match saves the key setup. The IV is set for every message all the same, and that also
  // clears what an earlier message left behind, even one that stopped halfway.
  bool sameKey = kept.hasKey && memcmp(kept.key.data(), key.data(), key.size()) == 0;
  kept.hasKey = Init(direction, kept.context, nullptr, sameKey ? nullptr : key.data(), iv);
  if (!kept.hasKey)
    return handleErrorsCrypto(direction == kSeal ? "Cannot initialize encryption key and IV"
                                                 : "Cannot initialize decryption key and IV",
                              EIO);
  // Copied only after success. A failed start leaves hasKey false instead, which makes the next
  // message set its key in full.
  if (!sameKey) std::ranges::copy(key, kept.key.begin());
  return 0;
}

// Runs `length` bytes through the cipher, straight from one list to the other, in the pieces that
// both lists are cut into.
int Run(Direction direction, EVP_CIPHER_CTX* context, IOVHandler* in, size_t inOffset,
        IOVHandler* out, size_t outOffset, size_t length) {
  // With an input cut into 10 and 20 bytes, and an output that starts at offset 16 and has a cut
  // at 30, the cipher gets 10, 4 and 16 bytes. The outer callback moves outOffset on by whole
  // input pieces, from 16 to 26, while the inner one moves `from` on within a piece.
  bool done = in->ForEachPiece(inOffset, length, [&](const uint8_t* from, size_t inSize) {
    size_t offset = std::exchange(outOffset, outOffset + inSize);
    return out->ForEachPiece(offset, inSize, [&](uint8_t* to, size_t size) {
      int written;
      // `written` goes unused: GCM works as a stream and gives out as many bytes as it takes, so
      // no piece holds back bytes for the next.
      int result = direction == kSeal ? EVP_EncryptUpdate(context, to, &written, from, size)
                                      : EVP_DecryptUpdate(context, to, &written, from, size);
      from += size;
      return result == 1;
    });
  });
  if (done) return 0;
  return handleErrorsCrypto(direction == kSeal ? "Encryption failed" : "Decryption failed", EIO);
}

// The totals of both lists. The cipher counts in int.
int Measure(std::span<const iovec> in, size_t* inLength, std::span<const iovec> out, size_t* room) {
  // Only the input is held to INT_MAX, since no more than that is fed to the cipher. The output
  // may offer more room than is used.
  if (findTotalLengthIov(in, inLength) == 0 && findTotalLengthIov(out, room) == 0 &&
      *inLength <= INT_MAX) {
    return 0;
  }
  return handleErrorsCrypto("Cannot find out total length of Iovs", EINVAL);
}

// `length` is set before the room is checked, so after a refusal for too little room it tells how
// much is needed.
int Seal(std::span<const iovec> plain, CryptoKey key, CryptoIv iv, std::span<const iovec> sealed,
         size_t* length, bool lengthPreserving) {
  size_t plainLength, room;
  if (int err = Measure(plain, &plainLength, sealed, &room)) return err;
  *length = plainLength;
  if (plainLength == 0) return 0;
  // Three bytes of text become 16 + 3 + 16 = 35, or stay 3 when the length is preserved.
  if (!lengthPreserving) *length = getGCMEncryptedBufLen(plainLength);
  if (room < *length) return handleErrorsCrypto("Ciphertext buffer too small", EINVAL);

  EVP_CIPHER_CTX* context;
  if (int err = Start(kSeal, key, iv.data(), &context)) return err;
  IOVHandler in, out;
  in.Init(plain, plainLength);
  out.Init(sealed, *length);
  // No tag is drawn, so the context stays in the middle of a message, which the next Start clears.
  if (lengthPreserving) return Run(kSeal, context, &in, 0, &out, 0, plainLength);

  // When sealing in place, the plain text already stands at offset 16, so writing the IV before it
  // spoils none of it.
  out.CopyIn(iv.data(), kCryptoIvSize, 0);
  if (int err = Run(kSeal, context, &in, 0, &out, kCryptoIvSize, plainLength)) return err;
  uint8_t tag[kCryptoTagSize];
  int written;
  // GCM has no text left to write here, so `tag` is only an argument that the call needs. The
  // message must be ended before its tag can be asked for.
  if (EVP_EncryptFinal_ex(context, tag, &written) != 1) {
    return handleErrorsCrypto("Encryption cleanup failed", EIO);
  }
  if (EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_GET_TAG, kCryptoTagSize, tag) != 1) {
    return handleErrorsCrypto("Failed to obtain AES GCM tag", EIO);
  }
  out.CopyIn(tag, kCryptoTagSize, kCryptoIvSize + plainLength);
  return 0;
}

// A buffer as a list of buffers, which is empty when the buffer is.
class AsIovs {
 public:
  // The cast lets one class serve input and output; a list passed as input is only read.
  explicit AsIovs(std::span<const uint8_t> bytes)
      : iov_{const_cast<uint8_t*>(bytes.data()), bytes.size()} {}
  // An empty span may have a null base, which findTotalLengthIov refuses even at length 0, hence
  // the empty list. The list points into this object, which must outlive its use.
  operator std::span<const iovec>() const { return {&iov_, iov_.iov_len > 0 ? size_t{1} : 0}; }

 private:
  iovec iov_;
};

}  // namespace

int gcmEncrypt(std::span<const iovec> plain, CryptoKey key, CryptoIv iv,
               std::span<const iovec> sealed, size_t* length) {
  return Seal(plain, key, iv, sealed, length, false);
}

int gcmEncrypt(std::span<const uint8_t> plain, CryptoKey key, CryptoIv iv,
               std::span<uint8_t> sealed, size_t* length, bool lengthPreserving) {
  return Seal(AsIovs(plain), key, iv, AsIovs(sealed), length, lengthPreserving);
}

int gcmDecrypt(std::span<const iovec> sealed, CryptoKey key, std::span<const iovec> plain,
               size_t* length) {
  size_t sealedLength, room;
  if (int err = Measure(sealed, &sealedLength, plain, &room)) return err;
  *length = 0;
  if (sealedLength == 0) return 0;
  // These 32 bytes are the least a sealed text can have: 35 bytes hold 3 of text, and 31 are
  // refused.
  constexpr size_t kOverhead = getGCMEncryptedBufLen(0);
  if (sealedLength < kOverhead)
    return handleErrorsCrypto("inIov incorrect format, cannot read tag", EINVAL);
  *length = sealedLength - kOverhead;
  if (room < *length) {
    char text[96];
    snprintf(text, sizeof text,
             "Plaintext buffer (length=%zu) too small. Minimum length is %zu bytes", room, *length);
    return handleErrorsCrypto(text, EINVAL);
  }

  IOVHandler in, out;
  in.Init(sealed, sealedLength);
  out.Init(plain, *length);
  uint8_t iv[kCryptoIvSize];
  // Copied out because the IV may be cut across several buffers, while OpenSSL wants it in one
  // piece.
  in.CopyOut(iv, sizeof iv, 0);
  EVP_CIPHER_CTX* context;
  if (int err = Start(kOpen, key, iv, &context)) return err;
  if (int err = Run(kOpen, context, &in, kCryptoIvSize, &out, 0, *length)) return err;
  uint8_t tag[kCryptoTagSize];
  // Still intact after Run when opening in place, since the plain text ends where the tag begins.
  in.CopyOut(tag, sizeof tag, kCryptoIvSize + *length);
  uint8_t rest[kCryptoTagSize];
  int written;
  if (EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_TAG, kCryptoTagSize, tag) != 1) {
    return handleErrorsCrypto("Failed to set AES-GCM tag for decryption", EIO);
  }
  // Here the tag is compared with the one computed over the text. The plain text already stands in
  // the output by then, so only a return of 0 makes it valid.
  if (EVP_DecryptFinal_ex(context, rest, &written) != 1) {
    return handleErrorsCrypto("Failed to finalize AES-GCM decryption", EIO);
  }
  return 0;
}

int gcmDecrypt(std::span<const uint8_t> sealed, CryptoKey key, std::span<uint8_t> plain,
               size_t* length) {
  return gcmDecrypt(AsIovs(sealed), key, AsIovs(plain), length);
}

int findTotalLengthIov(std::span<const iovec> iovs, size_t* length) {
  *length = 0;
  for (const iovec& iov : iovs) {
    // A sum that overflows is refused like a null base. After EINVAL `length` holds a partial or
    // wrapped sum.
    if (!iov.iov_base || __builtin_add_overflow(*length, iov.iov_len, length)) return EINVAL;
  }
  return 0;
}

int generateRandom(std::span<uint8_t> out) {
  std::shared_lock inUse(OsslDyn::inUse);
  // An empty buffer succeeds without a call to OpenSSL.
  if (out.empty() || RAND_bytes(out.data(), out.size()) == 1) return 0;
  return handleErrorsCrypto("Failed generateRandom", EIO);
}

int sha256(std::span<const uint8_t> in, std::span<uint8_t, kSha256Size> digest) {
  SHA256_CTX context;
  if (SHA256_Init(&context) != 1) return handleErrorsCrypto("Cannot init SHA256", EIO);
  if (SHA256_Update(&context, in.data(), in.size()) != 1) {
    return handleErrorsCrypto("Cannot update SHA256", EIO);
  }
  return SHA256_Final(digest.data(), &context) == 1 ? 0
                                                    : handleErrorsCrypto("Cannot do SHA256", EIO);
}

int encodeBase64(std::span<const uint8_t> in, std::span<char> text, size_t* length) {
  // Four characters for each group of three bytes, the last one rounded up: 4 bytes give (4 + 2) /
  // 3 = 2 groups, so 8 characters.
  size_t needed = (in.size() + 2) / 3 * 4;
  if (needed > std::min<size_t>(text.size(), INT_MAX)) {
    return handleErrorsCrypto("outBuf too small for encoding base 64", EINVAL);
  }
  *length = needed;
  if (in.empty()) return 0;
  // The encoder appends a zero, for which the text may have no room.
  std::vector<uint8_t> scratch(needed + 1);
  // The returned count leaves out the terminating zero, so it must equal `needed`.
  if (EVP_EncodeBlock(scratch.data(), in.data(), in.size()) != static_cast<int>(needed)) {
    return handleErrorsCrypto("Failed to encodeBase64", EIO);
  }
  std::copy_n(scratch.begin(), needed, text.begin());
  return 0;
}

size_t getDecodedLength(std::span<const char> text) {
  // Fewer than four characters count as 0, which also keeps the look at the last but one inside
  // the text. "Zg==" gives 3 - 2 = 1 and "Zm8=" gives 3 - 1 = 2.
  size_t length = text.size() / 4 * 3;
  if (length == 0 || text.back() != '=') return length;
  return length - (text[text.size() - 2] == '=' ? 2 : 1);
}

int decodeBase64(std::span<const char> text, std::span<uint8_t> out, size_t* length) {
  // White space counts in the estimate, so more room can be asked for than is filled:
  // "Zm9v\nYg==\n" asks for 10 / 4 * 3 = 6 bytes and yields 4.
  if (getDecodedLength(text) > out.size() || text.size() > INT_MAX) {
    return handleErrorsCrypto("outBuf too small for decoding base 64", EINVAL);
  }
  // OpenSSL's decoding context, which only newer releases can allocate: 96 bytes.
  alignas(int) uint8_t storage[96] = {};
  auto* context = reinterpret_cast<EVP_ENCODE_CTX*>(storage);
  // The decoder writes whole groups of three bytes, also for the padded end of the text.
  std::vector<uint8_t> scratch(text.size() + 3);
  int decoded = 0, rest = 0;
  EVP_DecodeInit(context);
  // Only -1 is a failure: 0 means that the end of the data was seen, 1 that more could follow.
  if (EVP_DecodeUpdate(context, scratch.data(), &decoded,
                       reinterpret_cast<const uint8_t*>(text.data()), text.size()) == -1) {
    return handleErrorsCrypto(
        "Failed to decodeBase64 update: illegal base 64 char encountered or \"=\" in middle of "
        "data",
        EIO);
  }
  // A last group that was cut short, as in "Zm9", shows up only here.
  if (EVP_DecodeFinal(context, scratch.data() + decoded, &rest) == -1) {
    return handleErrorsCrypto(
        "Failed to decodeBase64 final: bad decoding or input data not multiple of 4", EIO);
  }
  *length = decoded + rest;
  // The decoder stops at a hyphen, and what follows it misled the estimate.
  if (*length > out.size()) return handleErrorsCrypto("No base 64", EINVAL);
  std::copy_n(scratch.begin(), *length, out.begin());
  return 0;
}

}  // namespace kivo::fs
