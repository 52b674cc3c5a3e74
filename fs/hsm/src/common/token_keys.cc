// Finding, making and importing the keys on a token.
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/token.h"

using namespace kivo::fs::hsm;

namespace {

constexpr char kSource[] = "fs/hsm/src/common/p11utils";
// A module may return this code for reasons of its own, so code that would create a key on a miss
// goes by `absent` instead.
constexpr CK_RV kNotFound = CKR_ATTRIBUTE_VALUE_INVALID;

struct KeyName {
  const char* key;
  const char* cluster;

  bool complete() const { return key && *key && cluster && *cluster; }
  // The cluster comes first: key "disk1" in cluster "prod" gives "prod-disk1". Both pointers must
  // be non-null.
  std::string label() const { return std::string(cluster) + "-" + key; }
};

// The caller's buffer for a key's identifier.
struct UuidOut {
  char* text;
  uint32_t* length;
  // Counts the terminating zero.
  size_t room;

  // `*length` is the size of the buffer on entry and the length of the identifier after Put, so a
  // caller must set it again before reusing it. A null pointer gives no room, and usable() refuses
  // it.
  static UuidOut Stated(char* text, uint32_t* length) {
    return {text, length, length ? *length : 0};
  }
  // `*length` is not read here. The caller must simply provide kMaxUuidLength + 1 bytes, which is
  // 256.
  static UuidOut Unstated(char* text, uint32_t* length) {
    return {text, length, kMaxUuidLength + 1};
  }

  bool usable() const { return text && length; }
  // The strict comparison keeps a byte for the zero: 36 characters need a room of 37. The second
  // limit holds however large the buffer is, because getKeyMaterialByUUID refuses longer
  // identifiers.
  bool Fits(size_t size) const { return size < room && size <= kMaxUuidLength; }

  CK_RV Put(const std::string& uuid) const {
    // For an empty string uuid[0] is the terminating zero, so this covers no bytes at all as well
    // as a leading zero byte.
    if (!uuid[0]) return kNotFound;  // a search for it would find any key without an identifier
    if (!Fits(uuid.size())) return CKR_BUFFER_TOO_SMALL;
    memcpy(text, uuid.c_str(), uuid.size() + 1);
    *length = uuid.size();
    return CKR_OK;
  }
};

const char* OrNull(const char* text) { return text ? text : "(null)"; }

// `absent` is set only by searches that have succeeded and found nothing.
CK_RV FindByLabel(Session session, std::string_view label, UuidOut out, bool* absent) {
  constexpr char kFunction[] = "getAESKeyUUIDByName";
  if (!out.usable()) return CKR_ARGUMENTS_BAD;
  // A view need not end in a zero, which the %s in the log lines relies on.
  const std::string name(label);
  const Search search = FindOne(session, CKA_LABEL, label);
  if (search.init != CKR_OK) {
    HSM_LOG_RV(kFunction, LOG_INFO, search.init,
               "Unable to initialize C_FindObjects for key with name %s", name.c_str());
    return search.init;
  }
  if (search.find != CKR_OK) {
    HSM_LOG_RV(kFunction, LOG_INFO, search.find, "Unable to locate AES key with name %s",
               name.c_str());
    return search.find;
  }
  // An error in ending the search counts as a failed search even if an object was found. `absent`
  // stays as it was, so no caller creates a key because of it.
  if (search.final != CKR_OK) {
    HSM_LOG_RV(kFunction, LOG_INFO, search.final,
               "Unable to finalize locate of AES key with name %s", name.c_str());
    return search.final;
  }
  // A label from getAESKeyNameWithCluster carries its zero: "prod-disk1" is first sought with 11
  // bytes, then with 10. Each round drops one zero byte, so the recursion ends, and `absent` is
  // set once the last form has not been found either.
  if (!search.object) {
    // The default module takes a label as a terminated text. Others compare it as it was written.
    if (label.ends_with('\0'))
      return FindByLabel(session, label.substr(0, label.size() - 1), out, absent);
    *absent = true;
    return kNotFound;
  }

  Secret uuid;
  const auto [rv, sized] = ReadAttribute(session, *search.object, CKA_ID, kMaxUuidLength, &uuid);
  if (!sized) {
    HSM_LOG_RV(kFunction, LOG_ERR, rv, "Unable to obtain length of UUID for AES key with name %s",
               name.c_str());
  } else if (rv != CKR_OK) {
    HSM_LOG_RV(kFunction, LOG_ERR, rv, "Failed to retrieve CKA_ID for generated AES key");
  } else if (!out.Fits(uuid.size())) {
    HSM_LOG_RV(kFunction, LOG_ERR, rv,
               "Insufficient buffer space to hold UUID, expected %lu, actual %zu", uuid.size() + 1,
               out.room);
    return CKR_ARGUMENTS_BAD;
  }
  // Put may still return kNotFound, for a key without an identifier. `absent` is not set then, as
  // the label is taken and a new key would double it.
  return rv != CKR_OK ? rv : out.Put(uuid);
}

// Returns the true reason of a failure; `named` tells whether it came to a search.
CK_RV FindByName(Session session, KeyName name, UuidOut out, bool* absent, bool* named = nullptr) {
  constexpr char kFunction[] = "getAESKey";
  // Room for cluster, dash and key of 255 characters together, plus the zero. A longer name fails
  // before any search.
  char label[256];
  CK_ULONG length = sizeof label;
  if (CK_RV rv = getAESKeyNameWithCluster(name.key, name.cluster,
                                          reinterpret_cast<CK_UTF8CHAR_PTR>(label), &length)) {
    HSM_LOG_RV(kFunction, LOG_ERR, rv, "Unable to get AES key name for key %s, cluster %s",
               OrNull(name.key), OrNull(name.cluster));
    return rv;
  }
  // From here on an error comes from the search and not from the name, a difference getAESKey
  // needs.
  if (named) *named = true;
  HSM_LOG_AS(kFunction, LOG_INFO, "Obtained key name %s (length: %lu)", label, length);
  // `length` now counts the terminating zero, so the zero is part of the label sought first.
  const CK_RV rv = FindByLabel(session, {label, length}, out, absent);
  if (rv == CKR_OK) {
    HSM_LOG_AS(kFunction, LOG_INFO, "Key with name %s found on KMIP server", label);
  } else {
    HSM_LOG_AS(kFunction, LOG_INFO, "Key with name %s not found on KMIP server. Error: %s", label,
               get_p11_error_string(rv));
  }
  return rv;
}

// A key to be made: one of a name, with a given value or not, or the successor of another.
struct NewKey {
  // The pointers are borrowed and must stay valid until the key has been made. Without `uuid` the
  // template has no CKA_ID and the identifier is left to the token; `value` must point to kKeySize
  // bytes.
  KeyName name;
  const char* uuid = nullptr;
  const char* rekeyUuid = nullptr;
  const void* value = nullptr;
};

CK_RV Create(const char* function, int level, Session session, const NewKey& key, UuidOut out,
             CK_OBJECT_HANDLE* object) {
  if (!out.usable()) return CKR_ARGUMENTS_BAD;
  // Tested before the key is made, so that a buffer known to be too small does not leave a key on
  // the token that cannot be reported. Without a given identifier at least one character must fit.
  if (!out.Fits(key.uuid ? strlen(key.uuid) : 1)) return CKR_BUFFER_TOO_SMALL;
  // The attributes point into `label` and to `size`, so both must live until C_GenerateKey has
  // returned.
  const std::string label = key.rekeyUuid ? "" : key.name.label();
  CK_ULONG size = kKeySize;
  // CKA_TOKEN makes the key outlast the session.
  std::vector<CK_ATTRIBUTE> attributes = {FlagAttribute(CKA_TOKEN, true)};
  if (key.uuid) attributes.push_back(BytesAttribute(CKA_ID, key.uuid));
  // Not sensitive and extractable together let getKeyMaterialByUUID read CKA_VALUE later; with
  // either one reversed the token would refuse to hand it out.
  attributes.insert(attributes.end(),
                    {
                        key.rekeyUuid ? BytesAttribute(CKA_VENDOR_REKEY_UUID, key.rekeyUuid)
                                      : BytesAttribute(CKA_LABEL, label),
                        {CKA_VALUE_LEN, &size, sizeof size},
                        FlagAttribute(CKA_ENCRYPT, true),
                        FlagAttribute(CKA_DECRYPT, true),
                        FlagAttribute(CKA_SENSITIVE, false),
                        FlagAttribute(CKA_EXTRACTABLE, true),
                        // What is not private lies in a token's files in the clear.
                        FlagAttribute(CKA_PRIVATE, getConfiguredBackend() == "file"),
                    });
  // The value travels in the template of a key generation, which a module need not heed. Import
  // therefore reads the key back and compares.
  if (key.value)
    attributes.push_back(
        BytesAttribute(CKA_VALUE, {static_cast<const char*>(key.value), kKeySize}));

  CK_MECHANISM mechanism{CKM_AES_KEY_GEN, nullptr, 0};
  if (CK_RV rv = session.p11->C_GenerateKey(session.handle, &mechanism, attributes.data(),
                                            attributes.size(), object)) {
    HSM_LOG_RV(function, level, rv, "Failed to generate secret key on token");
    return rv;
  }
  // The identifier is read back from the token even if one was given, so the caller gets the one
  // the key really has.
  Secret uuid;
  auto [rv, sized] = ReadAttribute(session, *object, CKA_ID, kMaxUuidLength, &uuid);
  if (rv == CKR_OK && (rv = out.Put(uuid)) == CKR_OK) return CKR_OK;
  // Leaves an empty text, which getKeyMaterialByUUID treats as no key, instead of a stale
  // identifier.
  out.text[0] = '\0';
  if (!sized) {
    HSM_LOG_AS(function, level,
               "Failed to retrieve CKA_ID size for generated AES key, rv=0x%08lX%c Error: %s", rv,
               key.value ? ',' : '.', get_p11_error_string(rv));
  } else {
    HSM_LOG_RV(function, level, rv, "Failed to retrieve CKA_ID for generated AES key");
    if (!key.value) HSM_LOG_RV(function, level, rv, "Cannot generate AES key");
  }
  return rv;
}

CK_RV Generate(Session session, const NewKey& key, UuidOut out) {
  // There are two valid forms: key and cluster name with an optional identifier, or the identifier
  // of a predecessor with the other three null. Anything else is refused before the token is
  // called.
  const char* refusal = nullptr;
  if (!key.rekeyUuid) {
    if (!key.name.complete()) refusal = "Cannot generate AES key. Empty key name or cluster name";
  } else if (!*key.rekeyUuid) {
    refusal = "Cannot generate AES key. No output buffer for UUID supplied";
  } else if (key.uuid || key.name.key || key.name.cluster) {
    refusal = "Cannot rekey AES key: UUID and key/cluster name must not be specified";
  }
  // Create needs a place for the handle, but here the key is passed on by its identifier alone.
  CK_OBJECT_HANDLE object;
  if (!refusal) return Create("generateAESKey", LOG_INFO, session, key, out, &object);
  HSM_LOG_AS("generateAESKey", LOG_INFO, "%s. Error: CKR_ARGUMENTS_BAD", refusal);
  return CKR_ARGUMENTS_BAD;
}

CK_RV Import(Session session, const NewKey& key, UuidOut out, void* material,
             uint32_t* materialLength) {
  constexpr char kFunction[] = "importAESKeyAndGetKeyMaterial";
  if (!key.name.complete()) {
    HSM_LOG_AS(
        kFunction, LOG_INFO,
        "Cannot import key: key name or cluster name not specified. Error: CKR_ARGUMENTS_BAD");
    return CKR_ARGUMENTS_BAD;
  }
  // Checked before the key is made, as the token would otherwise keep a key whose value could not
  // be returned.
  if (!key.value || !material || !materialLength) return CKR_ARGUMENTS_BAD;
  CK_OBJECT_HANDLE object;
  if (CK_RV rv = Create(kFunction, LOG_ERR, session, key, out, &object)) return rv;
  // The value is read into a local buffer first, so `material` is written only after it has proved
  // equal to the one given.
  Secret stored(kKeySize);
  uint32_t length;
  if (CK_RV rv =
          getKeyMaterialByUUID(session.p11, session.handle, out.text, stored.data(), &length))
    return rv;
  // The length is tested first: a shorter value would leave the rest of `stored` unset by the
  // token, and the comparison covers all kKeySize bytes.
  if (length != kKeySize || memcmp(stored.data(), key.value, kKeySize) != 0) {
    // Left there, it would pass for the imported key at the next try.
    const CK_RV rv = session.p11->C_DestroyObject(session.handle, object);
    HSM_LOG_RV(kFunction, LOG_ERR, rv, "The token did not take the value of key %s. Removing it",
               out.text);
    // The result is the same whether or not the removal worked; only the log tells.
    return CKR_GENERAL_ERROR;
  }
  *materialLength = stored.copy(static_cast<char*>(material), kKeySize);
  return CKR_OK;
}

}  // namespace

// The buffer must hold kKeySize bytes. The length is purely an output, so a size put there by the
// caller has no effect.
CK_RV getKeyMaterialByUUID(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* UUID,
                           void* keyMaterialBuffer, uint32_t* pKeyMaterialBufferLength) {
  if (!UUID || !keyMaterialBuffer || !pKeyMaterialBufferLength) return CKR_ARGUMENTS_BAD;
  if (strlen(UUID) > kMaxUuidLength) return CKR_BUFFER_TOO_SMALL;
  // An empty identifier is not sought, since it could match a key that has none. The default
  // Search stands for a search that found nothing and leads to kNotFound below.
  const Search search = *UUID ? FindOne({p11, hSession}, CKA_ID, UUID) : Search{};
  if (search.init != CKR_OK) {
    HSM_LOG_RV(__func__, LOG_INFO, search.init, "Cannot initialize C_FindObjects");
    return search.init;
  }
  // Only logged, in contrast to FindByLabel: an object already found can still be read.
  if (search.final != CKR_OK)
    HSM_LOG_RV(__func__, LOG_ERR, search.final, "C_FindObjectsFinal failed");
  if (search.find != CKR_OK) {
    HSM_LOG_RV(__func__, LOG_INFO, search.find, "Find objects failed");
    return search.find;
  }
  if (!search.object) {
    HSM_LOG(LOG_INFO, "Object with UUID %s does not exist. Error: CKR_ATTRIBUTE_VALUE_INVALID",
            UUID);
    return kNotFound;
  }
  Secret key;
  // A value longer than kKeySize ends in CKR_BUFFER_TOO_SMALL. A shorter one is returned with its
  // own length, so callers that need a full key must look at the length.
  const auto [rv, sized] =
      ReadAttribute({p11, hSession}, *search.object, CKA_VALUE, kKeySize, &key);
  if (rv != CKR_OK) {
    HSM_LOG(LOG_INFO, "Failed read key %s token, rv=0x%08lX. Error:%s",
            sized ? "from" : "size off of", rv, get_p11_error_string(rv));
    if (!sized) HSM_LOG_RV(__func__, LOG_ERR, rv, "Key material is NULL");
    return rv;
  }
  *pKeyMaterialBufferLength = key.copy(static_cast<char*>(keyMaterialBuffer), kKeySize);
  return CKR_OK;
}

// `*out_key_len` is the size of the buffer on entry and the label's length with its zero on
// return: "prod-disk1" has 10 characters, needs a buffer of 11 and returns 11.
CK_RV getAESKeyNameWithCluster(const char* keyName, const char* clusterName,
                               CK_UTF8CHAR_PTR out_key_name, CK_ULONG_PTR out_key_len) {
  if (!keyName || !clusterName || !out_key_name || !out_key_len) return CKR_ARGUMENTS_BAD;
  const std::string label = KeyName{keyName, clusterName}.label();
  if (*out_key_len <= label.size()) {
    HSM_LOG(LOG_ERR, "Key name too long, max %lu bytes", *out_key_len);
    return CKR_ARGUMENTS_BAD;
  }
  // memset returns the buffer, so the whole of it is cleared and then the label copied in, which
  // also supplies the terminating zero.
  memcpy(memset(out_key_name, 0, *out_key_len), label.data(), label.size());
  *out_key_len = label.size() + 1;
  return CKR_OK;
}

CK_RV getAESKeyUUIDByName(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                          CK_UTF8CHAR_PTR keyName, CK_ULONG keyNameLength, char* outUUID,
                          uint32_t* pOutUUIDLength) {
  if (!keyName) return CKR_ARGUMENTS_BAD;
  // Required by FindByLabel but not read here, as the caller gets the code itself.
  bool absent;
  return FindByLabel({p11, hSession}, {reinterpret_cast<char*>(keyName), keyNameLength},
                     UuidOut::Stated(outUUID, pOutUUIDLength), &absent);
}

CK_RV getAESKey(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* keyName,
                const char* clusterName, char* outUUID, uint32_t* pOutUUIDLength) {
  bool absent, named = false;
  const CK_RV rv = FindByName({p11, hSession}, {keyName, clusterName},
                              UuidOut::Stated(outUUID, pOutUUIDLength), &absent, &named);
  // Once the name is built, any failure becomes kNotFound, so a caller cannot tell a broken search
  // from a missing key. Functions that create keys must use FindByName for that reason.
  return rv != CKR_OK && named ? kNotFound : rv;
}

CK_RV generateAESKey(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* keyName,
                     const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                     char* outUUID, uint32_t* pOutUUIDLength) {
  // The size of outUUID is not asked for: it must hold 256 bytes, whatever `*pOutUUIDLength` says
  // on entry.
  return Generate({p11, hSession}, {{keyName, clusterName}, inUUID, inRekeyUUID},
                  UuidOut::Unstated(outUUID, pOutUUIDLength));
}

CK_RV importAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                                    const char* keyName, const char* clusterName,
                                    const void* inKeyBuffer, const char* inUUID, char* outUUID,
                                    uint32_t* pOutUUIDLength, void* keyMaterialBuffer,
                                    uint32_t* pKeyMaterialBufferLength) {
  // Here too outUUID must hold 256 bytes. The null stands for the predecessor, because an imported
  // key is made under a name.
  return Import({p11, hSession}, {{keyName, clusterName}, inUUID, nullptr, inKeyBuffer},
                UuidOut::Unstated(outUUID, pOutUUIDLength), keyMaterialBuffer,
                pKeyMaterialBufferLength);
}

CK_RV generateAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                                      const char* keyName, const char* clusterName,
                                      const char* inUUID, const char* inRekeyUUID, char* outUUID,
                                      uint32_t* outUUIDLength, void* keyMaterialBuffer,
                                      uint32_t* pKeyMaterialBufferLength) {
  const UuidOut out = UuidOut::Stated(outUUID, outUUIDLength);
  if (!out.usable() || !keyMaterialBuffer || !pKeyMaterialBufferLength) return CKR_ARGUMENTS_BAD;
  // Clears as many bytes as the caller has stated, so `*outUUIDLength` must be the true size on
  // entry. The test above comes first because this already writes to the buffer.
  memset(outUUID, 0, out.room);
  HSM_LOG(LOG_INFO, "UUID of key to be re-keyed is %s\n", OrNull(inRekeyUUID));
  if (CK_RV rv = Generate({p11, hSession}, {{keyName, clusterName}, inUUID, inRekeyUUID}, out)) {
    HSM_LOG_RV(__func__, LOG_ERR, rv, "Unable to generate AES key");
    return rv;
  }
  HSM_LOG(LOG_INFO, "Successfully generated AES key, UUID %s", outUUID);
  memset(keyMaterialBuffer, 0, kKeySize);
  // If this fails, the key exists all the same and outUUID names it, so the value can be asked for
  // again without making another key.
  const CK_RV rv =
      getKeyMaterialByUUID(p11, hSession, outUUID, keyMaterialBuffer, pKeyMaterialBufferLength);
  if (rv != CKR_OK)
    HSM_LOG_RV(__func__, LOG_ERR, rv, "Unable to retrieve key material for UUID %s", outUUID);
  return rv;
}

CK_RV generateOrGetAESKey(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* keyName,
                          const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                          char* outUUID, uint32_t* pOutUUIDLength) {
  const NewKey key{{keyName, clusterName}, inUUID, inRekeyUUID};
  // Copies the stated size now, so that Generate still sees the buffer's room whatever the lookup
  // does to `*pOutUUIDLength`.
  const UuidOut out = UuidOut::Stated(outUUID, pOutUUIDLength);
  if (key.name.complete()) {  // a successor has no name
    bool absent = false;
    // Returns both a key that was found and a search that failed. Only a proven absence goes on to
    // Generate; otherwise a passing error would give a second key of the same name.
    if (CK_RV rv = FindByName({p11, hSession}, key.name, out, &absent); !absent) return rv;
  }
  return Generate({p11, hSession}, key, out);
}

CK_RV generateOrGetAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                                           const char* keyName, const char* clusterName,
                                           const char* inUUID, const char* inRekeyUUID,
                                           char* outUUID, uint32_t* pOutUUIDLength,
                                           void* keyMaterialBuffer,
                                           uint32_t* pKeyMaterialBufferLength) {
  // The identifier in outUUID, found or new, is what links the two steps.
  if (CK_RV rv = generateOrGetAESKey(p11, hSession, keyName, clusterName, inUUID, inRekeyUUID,
                                     outUUID, pOutUUIDLength))
    return rv;
  return getKeyMaterialByUUID(p11, hSession, outUUID, keyMaterialBuffer, pKeyMaterialBufferLength);
}

CK_RV generateOrImportOrGetAESKeyAndGetKeyMaterial(
    CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, bool isDare, const char* keyName,
    const char* clusterName, const char* inUUID, const void* existingKeyBuf, char* outUUID,
    uint32_t* pOutUUIDLength, void* keyMaterialBuffer, uint32_t* pKeyMaterialBufferLength) {
  // isDare changes only the wording of the log; both kinds take the same path.
  const char* kind = isDare ? "DARE" : "DIVA";
  HSM_LOG(LOG_INFO, "Generating or importing %s key, name %s, cluster %s", kind, OrNull(keyName),
          OrNull(clusterName));
  const Session session{p11, hSession};
  const NewKey key{{keyName, clusterName}, inUUID, nullptr, existingKeyBuf};
  const UuidOut out = UuidOut::Stated(outUUID, pOutUUIDLength);
  if (!out.usable()) return CKR_ARGUMENTS_BAD;
  memset(outUUID, 0, out.room);
  bool absent = false;
  // An existing key wins over existingKeyBuf: its stored value is returned and the given one is
  // not looked at. Null names fail here and leave `absent` false, so nothing is created.
  CK_RV rv = FindByName(session, key.name, out, &absent);
  if (absent && existingKeyBuf)
    return Import(session, key, out, keyMaterialBuffer, pKeyMaterialBufferLength);
  // On success rv turns from kNotFound into CKR_OK, which lets the return below go on to read the
  // value. If the search failed, nothing is generated and its error is returned.
  if (absent && (rv = Generate(session, key, out)) != CKR_OK)
    HSM_LOG_RV(__func__, LOG_ERR, rv, "Failed to generate %s key", kind);
  return rv != CKR_OK ? rv
                      : getKeyMaterialByUUID(p11, hSession, outUUID, keyMaterialBuffer,
                                             pKeyMaterialBufferLength);
}
