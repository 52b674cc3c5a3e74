/*
 * Moves the bytes of rows between callers and frames, and checks them against the message that
 * describes them. For each try a call runs BeforeTry, which sets where bytes come from or go to,
 * and after a good reply AfterReply, which decides whether they can be used. Outgoing rows are
 * encrypted at most once and then kept for later tries; incoming ones are received in one block,
 * or scattered if plain, and decrypted in place. RowIndex turns a scan's reply into a flat list of
 * numbers, by a short reader for the usual shape and by protobuf for the rest.
 */
#include "fs/client/fileclient/cc/table/row_data.h"

#include "fs/client/fileclient/cc/base/page_pool.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/common/memory/iov.h"
#include "fs/common/security/data_encryption.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {
namespace {

// Seal counts its pages by this, so it has to be the size of those that AllocRegIov hands out.
constexpr size_t kPageSize = 8192;
// Decrypted bytes are placed this far into their block.
constexpr size_t kIvSize = 16;
// What encryption adds to a block, measured on one byte and used for any length.
constexpr size_t kSealing = DataEncryption::GetEncryptedSize(1) - 1;

// Adds in 64 bits, because the lengths come from a reply and their sum may exceed 32.
template <class Row>
uint64_t ValuesLength(const Row& row) {
  uint64_t length = 0;
  for (const FamilyValueIndex& value : row.values()) length += value.length();
  return length;
}

// No rows means no block, so nothing is added to a length of 0 even when there is a key.
uint64_t WireLength(uint64_t plainLength, bool isSealed) {
  return isSealed && plainLength != 0 ? plainLength + kSealing : plainLength;
}

// Reads a field of that tag and a number below 2^28. Returns its end; null if something else is
// there, or `at` is null.
[[gnu::always_inline]] inline const uint8_t* TakeField(const uint8_t* at, const uint8_t* end,
                                                       uint8_t tag, uint32_t* number) {
  // Passing null through lets the caller nest these calls and test the last result alone. Two
  // bytes are the least that a tag and a number take.
  if (!at || end - at < 2 || *at++ != tag) return nullptr;
  *number = *at++;
  // Seven bits to a byte, lowest first, and the top bit says that more follow. 300 comes as 0xAC
  // 0x02: 0xAC less 0x80 is 44, and 2 << 7 adds 256.
  if (*number < 0x80) return at;
  *number -= 0x80;
  // Shifts of 7, 14 and 21 allow four bytes in all, so a number has at most 28 bits and fits an
  // int.
  for (int shift = 7; at < end && shift < 28; shift += 7) {
    *number |= (*at & 0x7fu) << shift;
    if (*at++ < 0x80) return at;
  }
  // Cut off or too long. Which of these it is, protobuf finds out.
  return nullptr;
}

}  // namespace

// Rows of one family, with all their fields in order, are read here; from the first other one on,
// protobuf takes over.
std::optional<uint64_t> RowIndex::Parse(std::span<const uint8_t> reply, ScanResponse* rest) {
  // Protobuf tags: the field's number shifted left by three, plus 0 for a number or 2 for a nested
  // message.
  constexpr uint8_t kNumber1 = 0x08, kNumber2 = 0x10, kMessage2 = 0x12;
  // Five fields of at least two bytes each: the row, its key's length, the family, its id and its
  // value's length.
  constexpr size_t kShortestRow = 10;
  const uint8_t* const end = reply.data() + reply.size();
  uint32_t status = 0;
  const uint8_t* next = TakeField(reply.data(), end, kNumber1, &status);
  const bool hasStatus = next;
  // No status in front, so the rows are looked for from the first byte.
  if (!hasStatus) next = reply.data();

  // Room for as many rows as the bytes could hold, so the loop can write without checking.
  numbers.resize(4 * (reply.size() / kShortestRow));
  int* out = numbers.data();
  uint64_t length = 0;
  for (uint32_t ofRow = 0, ofKey = 0, ofFamily = 0, id = 0, ofValue = 0;;) {
    const uint8_t* const row = TakeField(next, end, kMessage2, &ofRow);
    const uint8_t* const family =
        TakeField(TakeField(row, end, kNumber1, &ofKey), end, kMessage2, &ofFamily);
    const uint8_t* const behind =
        TakeField(TakeField(family, end, kNumber1, &id), end, kNumber2, &ofValue);
    // The nested lengths must end exactly where the fields did. A second family or an unknown
    // field makes the row longer than that, and the loop stops with `next` still at the row's
    // start, so that protobuf reads it whole.
    if (!behind || behind - row != ofRow || behind - family != ofFamily) break;
    next = behind;
    *out++ = static_cast<int>(ofKey);
    *out++ = 1;
    *out++ = static_cast<int>(id);
    *out++ = static_cast<int>(ofValue);
    // The key starts where the rows before it end. After a row of 3 + 10 bytes, one of 4 + 20 has
    // its key at 13 and brings the length to 37.
    lastKeyOffset = std::exchange(length, length + ofKey + ofValue);
    lastKeyLength = ofKey;
  }
  numbers.resize(out - numbers.data());
  numRows = numbers.size() / 4;

  if (!rest->ParseFromArray(next, static_cast<int>(end - next))) return std::nullopt;
  // A field that occurs twice counts with its last value, so a status further back wins over the
  // one read here.
  if (hasStatus && !rest->has_status()) rest->set_status(status);
  // Rows that protobuf has read go behind those of the loop, and are then dropped from `rest`, as
  // the index stands for them.
  length = Append(*rest, length);
  rest->clear_rows();
  return length;
}

uint64_t RowIndex::Assign(const ScanResponse& reply) {
  numRows = 0;
  numbers.clear();
  return Append(reply, 0);
}

uint64_t RowIndex::Append(const ScanResponse& reply, uint64_t length) {
  size_t used = numbers.size();
  numRows += reply.rows_size();
  numbers.resize(used + 4 * reply.rows_size());  // enough for one family each
  for (const ScanRow& row : reply.rows()) {
    const int families = row.values_size();
    const size_t at = std::exchange(used, used + 2 + 2 * families);
    // Four numbers a row are too few once rows have several families. Doubling keeps the number of
    // moves small, and `out` is taken afterwards because a move would leave it dangling.
    if (used > numbers.size()) numbers.resize(2 * used);
    int* out = &numbers[at];
    lastKeyOffset = length;
    lastKeyLength = row.keylength();
    length += row.keylength();
    *out++ = static_cast<int>(row.keylength());
    *out++ = families;
    for (const FamilyValueIndex& value : row.values()) {
      length += value.length();
      // `out` steps through the ids, and the lengths lie `families` places further on. A key of
      // 350 bytes with families 1 and 2 of 5 and 6 bytes gives 350, 2, 1, 2, 5, 6.
      out[families] = static_cast<int>(value.length());
      *out++ = value.id();
    }
  }
  numbers.resize(used);
  return length;
}

uint64_t PlainLength(const ScanResponse& reply) {
  uint64_t length = 0;
  for (const ScanRow& row : reply.rows()) length += row.keylength() + ValuesLength(row);
  return length;
}

std::optional<uint64_t> PlainLength(const GetResponse& reply) {
  uint64_t length = 0;
  uint64_t furthest = 0;
  for (const GetResponse::Row& row : reply.rows()) {
    // A row with an error has no bytes, whatever else it says.
    if (row.row_status() != 0) continue;
    const uint64_t ofRow = ValuesLength(row);
    length += ofRow;
    // Rows of 10 and 5 bytes at offsets 0 and 10 reach to 15, which is their sum. With the second
    // at 11 they would reach to 16, and the reply is rejected. The offset of a row without values
    // is not looked at.
    if (!row.values().empty()) furthest = std::max(furthest, row.offset() + ofRow);
  }
  if (furthest > length) return std::nullopt;
  return length;
}

// ---- Out

RowsOut::~RowsOut() {
  if (sealed_) FreeRegIov(*sealed_);
}

int RowsOut::BeforeTry(RpcCallOptions* options) {
  const size_t length = SizeOf(rows_);
  // Room for the encryption is kept even for plain rows, since a later try may have to seal them.
  if (length > FramePrefix::kMaxData - kSealing) return E2BIG;
  const Inode& of = *table();
  // Asked before each try, as the table's answer may have changed since the last. Once sealed, the
  // rows stay so, under the same key.
  if (!sealed_ && of.client().securityEnabled_ &&
      (of.IsWireSecurityEnabled() || of.getWireEncryptionFromPolicies())) {
    if (int err = Seal(length)) {
      KTRACE(Client, Err, "Encryption failed with return code %d", err);
      return err;
    }
  }
  options->requestData = sealed_ ? *sealed_ : rows_;
  return 0;
}

int RowsOut::Seal(size_t plainLength) {
  const size_t length = WireLength(plainLength, true);
  Key* key = MarkSealed(length);
  if (int err = DataEncryption::GenerateRandomKey(key)) return err;
  // Rounded up: 20,000 bytes take three pages, of which the last holds 20,000 - 16,384 = 3,616.
  // Kept in the member at once, so that the destructor frees the pages even if encryption fails.
  std::vector<iovec>& pages = sealed_.emplace((length + kPageSize - 1) / kPageSize);
  if (pages.empty()) return 0;
  AllocRegIov(pages);
  pages.back().iov_len = length - (pages.size() - 1) * kPageSize;
  return DataEncryption::Encrypt(*key, rows_, pages, nullptr);
}

// ---- In

int RowsIn::BeforeTry(RpcCallOptions* options) {
  // A retry must not be judged by what the try before it received.
  described_.reset();
  received_ = 0;
  block_ = {};
  // The hook is a plain function, so the object comes along as its argument and has to stay in
  // place until the call is over.
  options->iovSetup = [](void* self, uint32_t length, bool) {
    return static_cast<RowsIn*>(self)->Receive(length);
  };
  options->iovSetupArg = this;
  return 0;
}

std::span<const iovec> RowsIn::Receive(uint32_t length) {
  if (length == 0) return {};
  received_ = length;
  // Kept for AfterReply, which then need not add up the lengths again.
  const auto [plainLength, key] = described_.emplace(Describe());
  if (!plainLength || WireLength(*plainLength, key) != length) {
    // The bytes are taken in though nobody wants them, and AfterReply fails the call. Not finding
    // the memory is no exception here but an empty answer.
    discarded_.reset(new (std::nothrow) byte_t[length]);
    if (!discarded_) return {};
    block_ = {discarded_.get(), length};
  } else if (const auto scattered = key ? std::span<const iovec>() : Scatter(); scattered.empty()) {
    block_ = {Allocate(length), length};
  } else {
    return scattered;
  }
  return {&block_, 1};
}

int RowsIn::AfterReply(const char* name) {
  // Without bytes Receive has described nothing, so it is done here. A reply that promises rows
  // and brings none is caught this way.
  const auto [plainLength, key] = described_ ? *described_ : Describe();
  if (!plainLength || WireLength(*plainLength, key) != received_) {
    if (plainLength && key) {
      KTRACE(Client, Err, "%s: Decryption returned unexpected length; expected %lu, received %ld",
             name, *plainLength, received_ - kSealing);
    } else {
      KTRACE(Client, Err, "%s: the reply does not describe the %lu bytes that came with it", name,
             received_);
    }
    return EPROTO;
  }
  // Null if the bytes were scattered; rows() is then empty.
  auto* block = static_cast<byte_t*>(block_.iov_base);
  rows_ = {block, block_.iov_len};
  if (!key || received_ == 0) return 0;

  // The plain bytes overwrite the encrypted ones, starting 16 bytes into the block, so no second
  // buffer is needed.
  rows_ = {block + kIvSize, *plainLength};
  int length = 0;
  const int err =
      DataEncryption::Decrypt(*key, block, received_, rows_.data(), rows_.size(), &length);
  if (err != 0) {
    KTRACE(Client, Err,
           "%s: Decryption failed with error %d; iovec length %lu, buffer length %zu, returned "
           "length %d",
           name, err, received_, rows_.size(), length);
  }
  return err;
}

}  // namespace kivo::fs
