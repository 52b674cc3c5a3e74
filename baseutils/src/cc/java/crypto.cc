// Random numbers, encryption and hashes.
#include <climits>

#include "baseutils/src/cc/java/security_call.h"

namespace kivo::fs::java {
namespace {

using jni::Env;
using jni::FromJava;

// What encryption adds to a text, measured on one byte. The limits below hold as long as the
// addition is the same for each length.
constexpr int kSealSize = Security::GetEncryptedSize(1) - 1;
constexpr int kMaxEncrypted = INT_MAX - kSealSize;        // so that the result fits an array
// Reckons with four characters for three bytes, and divides first so that the product stays within
// int.
constexpr int kMaxEncoded = INT_MAX / 4 * 3 - kSealSize;  // the same

KeyBytes KeyOf(const std::string& key) {
  return {reinterpret_cast<const uint8_t*>(key.data()), key.size()};
}

// Makes bytes of at most `most` others: sizeOf(in) tells how many, or a negative number when they
// are too few, and convert(in, out, &length) makes them.
template <class SizeOf, class Convert>
jbyteArray Converted(Env& env, jbyteArray bytes, int most, MutableErr errobj, SizeOf sizeOf,
                     Convert convert) {
  // The length is compared before the bytes are copied, so an array that is too long costs no
  // memory here.
  if (jni::LengthOf(env, bytes) > most) return BytesOrError(env, E2BIG, {}, errobj);
  const std::string in = FromJava(env, bytes);
  int length = sizeOf(in);
  // A negative length has to stop here: as the size of the string below it would turn into a huge
  // unsigned number.
  if (!bytes || length < 0) return BytesOrError(env, EINVAL, {}, errobj);
  std::string out(length, '\0');
  // length goes in as the size of out and may come back smaller, which is why the result is cut to
  // it. On an error BytesOrError drops the bytes.
  const int err = convert(in, out, &length);
  return BytesOrError(env, err, std::string_view(out).substr(0, length), errobj);
}

void FailWithoutRandomness(Env& env) {
  env.Throw("java/lang/IllegalStateException", "There is no source of random numbers");
}

}  // namespace

KIVO_NATIVE(jlong, Java_com_kivo_security_JNISecurity_GenerateRandomNumber, jclass) {
  Env env(jniEnv);
  jlong number = 0;
  // Throwing only marks the exception as pending and the function runs on; Java then ignores the
  // number returned.
  if (Security::GenerateRandomBlock(&number, sizeof number) != 0) FailWithoutRandomness(env);
  return number;
}

KIVO_NATIVE(void, Java_com_kivo_security_JNISecurity_GenerateRandomBlock, jclass,
            jbyteArray block) {
  Env env(jniEnv);
  std::vector<jbyte> bytes(jni::LengthOf(env, block));
  // An empty block needs no random bytes, so it succeeds without asking for them.
  if (bytes.empty()) return;
  if (Security::GenerateRandomBlock(bytes.data(), bytes.size()) != 0) FailWithoutRandomness(env);
  env.Use(&JNIEnv::SetByteArrayRegion, block, 0, bytes.size(), bytes.data());
}

// A size that has no counterpart gives a negative one.
KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_GetEncryptedSize, jclass, jint plainTextSize) {
  // The same limit as in Encrypt: for a larger text the encrypted size would not fit an int.
  return plainTextSize < 0 || plainTextSize > kMaxEncrypted
             ? -1
             : Security::GetEncryptedSize(plainTextSize);
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_GetDecryptedSize, jclass,
            jint cipherTextSize) {
  return cipherTextSize < 0 ? -1 : Security::GetDecryptedSize(cipherTextSize);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_Encrypt, jclass, jbyteArray key,
            jbyteArray data, MutableErr errobj) {
  Env env(jniEnv);
  return Converted(
      env, data, kMaxEncrypted, errobj,
      [](const std::string& in) { return Security::GetEncryptedSize(in.size()); },
      [&](const std::string& in, std::string& out, int* length) {
        // The key is fetched after the data has passed the checks in Converted. Its temporary
        // string lives until Encrypt has returned, which matters because KeyOf hands over a
        // pointer to its bytes.
        return Security::Encrypt(KeyOf(FromJava(env, key)), in.data(), in.size(), out.data(),
                                 out.size(), length, /*encryptAll=*/true);
      });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_Decrypt, jclass, jbyteArray key,
            jbyteArray data, MutableErr errobj) {
  Env env(jniEnv);
  // INT_MAX refuses nothing, as a Java array cannot be longer; a wrong size shows up as a negative
  // number from the function that tells the decrypted size.
  return Converted(
      env, data, INT_MAX, errobj,
      [](const std::string& in) { return Security::GetDecryptedSize(in.size()); },
      [&](const std::string& in, std::string& out, int* length) {
        return Security::Decrypt(KeyOf(FromJava(env, key)), in.data(), in.size(), out.data(),
                                 out.size(), length);
      });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_EncodeDataForWritingToKeyFile, jclass,
            jbyteArray data, MutableErr errobj) {
  Env env(jniEnv);
  return Converted(
      env, data, kMaxEncoded, errobj,
      [](const std::string& in) { return Security::GetEncodedLengthForKeyFileData(in.size()); },
      [](const std::string& in, std::string& out, int* length) {
        return Security::EncodeDataForWritingToKeyFile(in.data(), in.size(), out.data(), out.size(),
                                                       length);
      });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_DecodeDataFromKeyFile, jclass,
            jbyteArray text, MutableErr errobj) {
  Env env(jniEnv);
  return Converted(
      env, text, INT_MAX, errobj,
      [](const std::string& in) {
        // Unlike the other sizes, this one is worked out from the text itself and not just from
        // its length.
        return Security::GetDecodedLengthForKeyFileData(in.data(), in.size());
      },
      [](const std::string& in, std::string& out, int* length) {
        return Security::DecodeDataFromKeyFile(in.data(), in.size(), out.data(), out.size(),
                                               length);
      });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_GetHash, jclass, jint hashType,
            jbyteArray data) {
  Env env(jniEnv);
  // There is no error object among the parameters, so the code of a failure does not reach Java.
  return Converted(
      env, data, INT_MAX, nullptr,
      [&](const std::string&) { return Security::GetHashLen(hashType); },
      [&](const std::string& in, std::string& out, int*) {
        // The length argument goes unused, so the result keeps the full size that GetHashLen gave
        // for the type.
        return Security::GetHash(hashType, in.data(), in.size(), out.data(), out.size());
      });
}

}  // namespace kivo::fs::java
