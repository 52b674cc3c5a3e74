// The records of a store's configuration; store_file.cc encrypts, writes and reads them.
#include <bit>
#include <cerrno>

#include "fs/hsm/src/common/utils.h"
#include "include/kivo/kivo_hsm_store.h"

using namespace kivo::fs::hsm;

// setNumber also depends on this: the single byte 01, copied to the front of a zeroed number, is 1
// here but would be 16777216 in big-endian order.
static_assert(std::endian::native == std::endian::little, "numbers are copied as they are");

namespace {

using Store = StoreConfiguration;

// In the order of the file.
constexpr uint32_t kRecords[] = {
    Store::DATA_ENABLE,          Store::DATA_CORE_KEK_UUID,       Store::DATA_CORE_KEK_CHECKSUM,
    Store::DATA_COMMON_KEK_UUID, Store::DATA_COMMON_KEK_CHECKSUM, Store::DATA_ENCRYPTED_DIVA_KEY,
    Store::DATA_DIVA_KEY_UUID,   Store::DATA_DIVA_KEY_CHECKSUM,   Store::DATA_ENCRYPTED_DARE_KEY,
    Store::DATA_DARE_KEY_UUID,   Store::DATA_DARE_KEY_CHECKSUM,
};

// *length is the room on entry and the item's size after success; on EINVAL it is unchanged. No
// terminator is added.
int CopyOut(const std::string& item, void* buffer, uint32_t* length) {
  if (!buffer || !length || *length < item.size()) return EINVAL;
  *length = item.copy(static_cast<char*>(buffer), item.size());
  return 0;
}

}  // namespace

// Gives every type in kRecords an entry, which item() needs, as its at() throws for an unknown
// type. The enabled flag starts as a full four-byte zero, not as an empty item.
Store::StoreConfiguration() {
  for (const uint32_t type : kRecords) setItem(type, nullptr, 0);
  setEnabled(0);
}

Store::~StoreConfiguration() {
  Wipe(&_userPin);
  for (auto& [type, bytes] : _items) Wipe(&bytes);
}

const std::string& Store::item(uint32_t type) const { return _items.at(type); }

// An item shorter than four bytes fills the low bytes and leaves the rest zero, so an empty one
// reads as 0.
uint32_t Store::number(uint32_t type) const {
  uint32_t number = 0;
  item(type).copy(reinterpret_cast<char*>(&number), sizeof number);
  return number;
}

// The new bytes are copied before the map is touched, so `bytes` may point into the item being
// replaced. The swap moves the old value into the Secret, which ends with the call. Null gives an
// empty item.
void Store::setItem(uint32_t type, const void* bytes, size_t length) {
  Secret other(bytes ? std::string(static_cast<const char*>(bytes), length) : "");
  _items[type].swap(other);
}

// Text ends at the first zero byte: the seven bytes "id\0rest" are stored as "id". Null or zero
// length leaves the old value in place, unlike setItem, which would clear it.
void Store::setText(uint32_t type, const void* bytes, uint32_t length) {
  if (bytes && length > 0) setItem(type, bytes, strnlen(static_cast<const char*>(bytes), length));
}

// Takes one to four bytes and stores four, so the single byte 01 becomes 01 00 00 00. Other
// lengths are ignored without a report.
void Store::setNumber(uint32_t type, const void* bytes, uint32_t length) {
  uint32_t number = 0;
  if (!bytes || length == 0 || length > sizeof number) return;
  memcpy(&number, bytes, length);
  setItem(type, &number, sizeof number);
}

int Store::recordsLength(std::span<const uint32_t> types) const {
  size_t length = 0;
  for (const uint32_t type : types) length += sizeof(dataHeader) + item(type).size();
  return length;
}

// The buffer must have room for recordsLength(types) bytes from *offset on; nothing here checks
// it.
void Store::writeRecords(std::span<const uint32_t> types, uint8_t* buffer, uint32_t* offset) const {
  for (const uint32_t type : types)
    setSerializedData(buffer, type, item(type).size(), item(type).data(), offset);
}

// The header holds the length first, then the type. An enabled flag of 1 is written as 04 00 00
// 00, 06 10 00 00, 01 00 00 00, and the offset moves by 12. An empty item still gets its header.
void Store::setSerializedData(uint8_t* buffer, int type, uint32_t length, const void* bytes,
                              uint32_t* offset) {
  const dataHeader header{length, static_cast<uint32_t>(type)};
  memcpy(buffer + *offset, &header, sizeof header);
  if (length > 0) memcpy(buffer + *offset + sizeof header, bytes, length);
  *offset += sizeof header + length;
}

int Store::getNumDataHeader() const { return std::size(kRecords); }

// With only the flag filled this is 104: 12 for the serialHeader, 11 record headers of 8, and 4
// for the flag.
int Store::getPlaintextConfigLength() const {
  return sizeof(serialHeader) + recordsLength(kRecords);
}

void Store::setAllSerializedData(uint8_t* buffer, uint32_t* offset) const {
  writeRecords(kRecords, buffer, offset);
}

// Has to agree with processPayloadTypes: the types named here are those it stores through
// setNumber.
bool Store::isNumberRecord(uint32_t type) const { return type == DATA_ENABLE; }

// The caller must have checked that dataLength bytes lie behind `offset`. UUIDs are text and go
// through setText, so an empty record keeps the earlier value; checksums and keys may contain zero
// bytes and are taken whole, even when empty. An unknown type is skipped without an error.
void Store::processPayloadTypes(const uint8_t* buffer, uint32_t offset, dataHeader header) {
  switch (header.dataType) {
    case DATA_ENABLE:
      return setEnabled(buffer + offset, header.dataLength);
    case DATA_CORE_KEK_UUID:
    case DATA_COMMON_KEK_UUID:
    case DATA_DIVA_KEY_UUID:
    case DATA_DARE_KEY_UUID:
      return setText(header.dataType, buffer + offset, header.dataLength);
    case DATA_CORE_KEK_CHECKSUM:
    case DATA_COMMON_KEK_CHECKSUM:
    case DATA_ENCRYPTED_DIVA_KEY:
    case DATA_DIVA_KEY_CHECKSUM:
    case DATA_ENCRYPTED_DARE_KEY:
    case DATA_DARE_KEY_CHECKSUM:
      return setItem(header.dataType, buffer + offset, header.dataLength);
  }
}

// The records play no part: a store with a serial and a PIN is valid even if its items are empty.
bool Store::isValid() const { return !_serial.empty() && !_userPin.empty(); }
std::string Store::getSerial() const { return _serial; }
void Store::setSerial(const std::string& serial) { _serial = serial; }
std::string Store::getUserPin() const { return _userPin; }
// The old PIN moves into the temporary Secret instead of being overwritten in place.
void Store::setUserPin(const std::string& userPin) { Secret(userPin).swap(_userPin); }

bool Store::getEnabled() const { return number(DATA_ENABLE) != 0; }
void Store::setEnabled(int enabled) { setEnabled(&enabled, sizeof enabled); }
void Store::setEnabled(const void* bytes, uint32_t length) {
  setNumber(DATA_ENABLE, bytes, length);
}

// The two setters treat null differently: the one for a C string clears the item, while the one
// with a length goes through setText and keeps it.
#define UUID_ITEM(getter, setter, type)                                                  \
  std::string Store::getter() const { return item(type); }                               \
  void Store::setter(const char* text) { setItem(type, text, text ? strlen(text) : 0); } \
  void Store::setter(const void* bytes, uint32_t length) { setText(type, bytes, length); }

UUID_ITEM(getCoreKekUUID, setCoreKekUUID, DATA_CORE_KEK_UUID)
UUID_ITEM(getCommonKekUUID, setCommonKekUUID, DATA_COMMON_KEK_UUID)
UUID_ITEM(getDIVAKeyUUID, setDivaKeyUUID, DATA_DIVA_KEY_UUID)
UUID_ITEM(getDAREKeyUUID, setDareKeyUUID, DATA_DARE_KEY_UUID)

#define BYTES_ITEM(name, type)                                                                \
  int Store::get##name(void* to, uint32_t* length) const {                                    \
    return CopyOut(item(type), to, length);                                                   \
  }                                                                                           \
  void Store::set##name(const void* bytes, uint32_t length) { setItem(type, bytes, length); } \
  uint32_t Store::get##name##Length() const { return item(type).size(); }

BYTES_ITEM(EncryptedDIVAKey, DATA_ENCRYPTED_DIVA_KEY)
BYTES_ITEM(EncryptedDareKey, DATA_ENCRYPTED_DARE_KEY)
BYTES_ITEM(CoreKekChecksum, DATA_CORE_KEK_CHECKSUM)
BYTES_ITEM(CommonKekChecksum, DATA_COMMON_KEK_CHECKSUM)
BYTES_ITEM(DivaKeyChecksum, DATA_DIVA_KEY_CHECKSUM)
BYTES_ITEM(DareKeyChecksum, DATA_DARE_KEY_CHECKSUM)

FileConfiguration::FileConfiguration() = default;
FileConfiguration::~FileConfiguration() = default;
// The second number of the payload's head, after the length and before the magic number. The tests
// expect a payload with version 2 to be refused.
int FileConfiguration::getCurrentConfigurationVersion() const { return 1; }
std::string FileConfiguration::getConfigFileName() const { return "/conf/tokens/kvohsm-file.conf"; }
// In decimal 584494149, as the tests write it. It tells this payload from that of a KMIP
// configuration, which carries another number.
uint32_t FileConfiguration::getMagicNumber() const { return 0x22D6AC45; }

std::string FileConfiguration::getBeginEncryptedHeader() const {
  return "-----BEGIN ENCRYPTED FILE CONFIGURATION-----";
}

std::string FileConfiguration::getEndEncryptedHeader() const {
  return "-----END ENCRYPTED FILE CONFIGURATION-----";
}
