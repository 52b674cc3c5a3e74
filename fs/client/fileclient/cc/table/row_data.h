// The bytes of rows, which follow a request or a reply. The message describes them; where the table
// asks for it they travel as one encrypted block, whose key is in the message.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class GetResponse;
class Inode;
class Key;
class ScanResponse;
struct RpcCallOptions;

// What a scan's reply says of its rows, in one piece of memory: in the message each is three.
struct RowIndex {
  // Returns how many bytes they have.
  uint64_t Assign(const ScanResponse& reply);
  // The same from the reply's bytes, in a fraction of the time that parsing its rows takes. All
  // else goes to `rest`. Nothing if they are no reply.
  std::optional<uint64_t> Parse(std::span<const uint8_t> reply, ScanResponse* rest);

  // For each row: the length of its key, the number of its families, their ids, their lengths.
  std::vector<int> numbers;
  size_t numRows = 0;
  uint64_t lastKeyOffset = 0;
  uint32_t lastKeyLength = 0;

 private:
  uint64_t Append(const ScanResponse& reply, uint64_t length);
};

// Memory for the rows of a scan, kept from one reply to the next.
struct ScanBuffer {
  std::unique_ptr<byte_t[]> memory;
  size_t capacity = 0;
  std::span<byte_t> rows;  // within it
  // If there is one, it takes the place of the reply's rows.
  std::optional<RowIndex> index = {};
};

// How many bytes a reply describes. A get has none if a row would not lie within them.
uint64_t PlainLength(const ScanResponse& reply);
std::optional<uint64_t> PlainLength(const GetResponse& reply);

// The part that bytes have in one call of table_call.h.
class RowData {
 public:
  explicit RowData(Inode* table) : table_(table) {}
  RowData(const RowData&) = delete;
  RowData& operator=(const RowData&) = delete;

  // Null only for a call on a given binding.
  Inode* table() const { return table_; }

  [[nodiscard]] virtual int BeforeTry(RpcCallOptions* options) = 0;
  // For one that reads the reply's bytes itself: whether they were no message.
  virtual bool IsReplyUnreadable() const { return false; }
  // Whether it takes long to do what follows: the reply's bytes are encrypted.
  virtual bool IsReplySealed() const { return false; }
  // After a reply whose status is 0.
  [[nodiscard]] virtual int AfterReply(const char* /*name*/) { return 0; }

 protected:
  ~RowData() = default;

 private:
  Inode* const table_;
};

// Bytes that go out. They are encrypted once, under a key of their own, as soon as a try finds that
// the table asks for it.
class RowsOut : public RowData {
 public:
  RowsOut(Inode& table, std::span<const iovec> rows) : RowData(&table), rows_(rows) {}

  int BeforeTry(RpcCallOptions* options) override;

 protected:
  ~RowsOut();
  // Tells the request that its bytes are encrypted, and returns its place for the key.
  virtual Key* MarkSealed(uint32_t encryptedLength) = 0;

 private:
  [[nodiscard]] int Seal(size_t plainLength);

  std::span<const iovec> rows_;
  std::optional<std::vector<iovec>> sealed_;  // pages of the pool
};

// Bytes that come in. All that the frame announces is received, so a reply that disagrees with
// itself fails its call and not the server.
class RowsIn : public RowData {
 public:
  using RowData::RowData;

  int BeforeTry(RpcCallOptions* options) override;
  bool IsReplySealed() const override { return described_ && described_->key; }
  // Decrypts them where they are. EPROTO when they are not what the message describes.
  int AfterReply(const char* name) override;

  // The plain bytes, after that.
  std::span<byte_t> rows() const { return rows_; }

 protected:
  ~RowsIn() = default;

  // What the reply's message says of them. Asked on an RPC thread, as are the next two.
  struct Described {
    std::optional<uint64_t> plainLength;  // nothing: the message makes no sense
    const Key* key;                       // null: they are plain
  };
  virtual Described Describe() = 0;
  // Memory for them, which need not be cleared.
  virtual byte_t* Allocate(size_t length) = 0;
  // For a read that wants plain bytes in several buffers, in the place of rows().
  virtual std::span<const iovec> Scatter() { return {}; }

 private:
  std::span<const iovec> Receive(uint32_t length);

  std::optional<Described> described_;
  uint64_t received_ = 0;
  iovec block_ = {};
  std::unique_ptr<byte_t[]> discarded_;
  std::span<byte_t> rows_;
};

}  // namespace kivo::fs
