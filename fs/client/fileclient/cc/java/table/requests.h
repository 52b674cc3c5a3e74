// Java's requests as checked values. Each is read whole before an operation sees it, so Java may
// change or reuse its objects as soon as the native has returned, and no number in them is trusted.
#pragma once

#include <memory_resource>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/table/table_call.h"
#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/tableops/requests.h"
#include "fs/common/rowfmt/row_meta.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs::java {

// The bytes of a ByteBuffer. Those of a direct one stay where they are, as long as Java holds it.
class BufferBytes {
 public:
  // All of a direct buffer; of another what lies from its position to its limit. Null has none.
  // False for a buffer that does not show its bytes, and for a range that it has not.
  [[nodiscard]] bool Read(Env& env, ByteBuffer buffer);
  [[nodiscard]] bool Read(Env& env, ByteBuffer buffer, jint position, jint limit);

  StringRef bytes() const { return isDirect_ ? direct_ : StringRef(copy_); }
  bool isDirect() const { return isDirect_; }

 private:
  bool isDirect_ = false;
  StringRef direct_;
  std::string copy_;
};

// An absent filter is an empty message. False for bytes that make none.
[[nodiscard]] bool jniGetFilterMsg(Env& env, jbyteArray bytes, FilterMsg* filter);

class KivoJniRowConstraint final : public ApiCommonRowConstraint {
 public:
  KivoJniRowConstraint() { setMaxVersions = true; }

  // Once. False for null, for counts that its arrays do not bear out, and for a bad field path.
  [[nodiscard]] bool Read(Env& env, KivoRowConstraint object, const Inode& table);
  int numColumns() const;

  void encodeRowConstraintMsg(RowConstraint* rowConstMsg, bool, bool) override {
    *rowConstMsg = message_;
  }

 private:
  RowConstraint message_;
};

// The cell that is being read. One serves all puts of a call, so that its memory does.
struct KivoJniKeyValue {
  enum class Form { kSlices, kArrays, kEither };  // of `serializedKeyValue`, or of their own

  [[nodiscard]] bool Read(Env& env, KivoKeyValue object, Form form, bool hasValue);
  [[nodiscard]] int readKeyValue(RowColEncoder* enc, DBTimeRange* timeRange, char type) const;
  static void updateValue(Env& env, KivoKeyValue object, const std::string& newValue);

  std::string qualifier;
  std::string value;
  int64_t timestamp = 0;
  bool firstCell = false;
  bool lastCell = false;
  bool deleteColumn = false;
};

class KivoJniPut final : public ApiCommonPut {
 public:
  // One of these, once. EINVAL for a put that makes no row, E2BIG for 2 GiB. The first leaves up to
  // kReferences to its caller's frame.
  static constexpr int kReferences = 12;
  [[nodiscard]] int Read(Env& env, KivoPut object, bool isJson, KivoJniKeyValue* cell);
  [[nodiscard]] int ReadAppend(Env& env, KivoPut object);

  // For a put that goes into a buffer: keeps Java's object if that is to hear of the end.
  void KeepForCallBack(Env& env, KivoPut object);
  // Gives Java the status or the new values that an operation has left, if it has.
  void WriteBack(Env& env, KivoPut object) const;
  // The row points into this put. EINVAL for too many families.
  [[nodiscard]] int Describe(BulkLoadRow* brow) const;

  StringRef getKey() override { return StringRef(bytes_).substr(0, keyLength_); }
  StringRef getTableUuid() override { return tableUuid_; }
  char getType() override { return type_; }
  int getNumCells() override { return numCells_; }
  int getNumFamilies() override { return static_cast<int>(families_.size()); }
  int getRowSize() override { return static_cast<int>(bytes_.size()); }
  int64_t getTimeStamp() override { return timestamp_; }

  int encodeRow(CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* rowEncoder, uint64_t start,
                uint64_t* counter, bool isJson) override;
  int encodeRow(RowColEncoder* rowEncoder, TempBuf* tempBuf, CheckAndPutRequest* cnpReq,
                bool isJson) override;

  void setNext(ApiCommonPut* next) override { next_ = static_cast<KivoJniPut*>(next); }
  void callBack(int status) override;
  bool shouldBeFreedDuringFlush() override { return true; }

  int readKeyValues(RowConstraint* rc, AppendRequest* appendReq, bool isJson) override;
  void processResponse(AppendResponse* appendResp) override { append_->reply.Swap(appendResp); }
  void setStatus(int status) override { status_ = status; }

 private:
  struct Family {
    int id;
    uint32_t length;
    DBTimeRange times;
  };
  struct Append {
    AppendRequest cells;
    AppendResponse reply;
  };

  int ReadHead(Env& env, KivoPut object);
  int ReadCells(Env& env, KivoPut object, KivoJniKeyValue* cell);
  int ReadDocument(Env& env, KivoPut object);
  template <class Sink>
  int ForEachCell(Env& env, KivoPut object, Sink sink);
  int CopyFamilies(RowColEncoder* encoder,
                   google::protobuf::RepeatedPtrField<FamilyValueIndex>* index) const;
  KivoJniPut* LinkChain(Env& env);

  const PutFieldsInfo* fields_ = nullptr;
  char type_ = 0;
  int numCells_ = 0;
  size_t keyLength_ = 0;
  int64_t timestamp_ = 0;
  // A small row lies within its put. The buffers' threads free what callers have allocated, and
  // would wait for each other in the allocator for half of the time if it were several pieces.
  char room_[256];
  std::pmr::monotonic_buffer_resource memory_{room_, sizeof room_};
  std::pmr::string bytes_{&memory_};  // the key, then each family's finished block
  std::pmr::vector<Family> families_{&memory_};
  std::string tableUuid_;
  std::unique_ptr<Append> append_;
  std::optional<int> status_;
  jni::Global<KivoPut> object_;
  KivoJniPut* next_ = nullptr;
};

}  // namespace kivo::fs::java
