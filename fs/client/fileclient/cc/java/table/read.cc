// Java gets and scans rows. They are copied into arrays of its own.
#include "fs/client/fileclient/cc/java/table/requests.h"
#include "fs/client/fileclient/cc/tableops/get.h"
#include "fs/client/fileclient/cc/tableops/scan.h"

namespace kivo::fs::java {
namespace {

constexpr TableRules kGet{"GetRPC", -EINVAL, TraceLevel::Debug, EIO, "Get"};
constexpr TableRules kGetScanner{.name = "GetScanner", .flushFailed = 0};
constexpr TableRules kScanNext{"ScanNext", -EINVAL, TraceLevel::Debug, -EIO, "Scan"};
constexpr TableRules kScannerClose{"ScannerClose", -EINVAL, TraceLevel::Debug};
constexpr jint kMostRowsOfCall = 32768;

// Fills the result objects of one call. A scan's are those given here, one after the other.
class KivoJniResult final : public ApiCommonResult {
 public:
  explicit KivoJniResult(Env& env, std::span<const KivoResult> results = {})
      : env_(env), results_(results), of_(ResultFieldsInfo::GetInfo(env)) {}

  int parseScannedRow(const ScannedRow& srow, ParsedRow&, bool) override {
    Begin(srow.keyLength);
    for (int i = 0; i < srow.families; ++i) AddFamily(srow.fIds[i], srow.fLengths[i]);
    return Store(Next(), srow.data, srow.keyLength, false);
  }

  int extractResult(const char* startRow, const CompressedRow* crow) override {
    Begin(crow->compressedkeylength());
    if (!crow->isdelete()) AddFamilies(crow->families());
    return Store(Next(), startRow, crow->compressedkeylength(), crow->isdelete());
  }

  // Leaves local references to its caller's frame.
  int extractResult(const char* startRowBase, const GetResponse_Row& grow, KivoResult object) {
    Begin(0);
    AddFamilies(grow.values());
    return Store(object, size_ ? startRowBase + grow.offset() : nullptr, {}, false);
  }

  bool wasUsed() const { return filled_ > 0; }

 private:
  KivoResult Next() {
    frames_.Next();
    return results_[filled_++];
  }
  void Begin(size_t keyLength) {
    ids_.clear();
    offsets_.clear();
    size_ = keyLength;
  }
  void AddFamily(uint32_t id, uint32_t length) {
    ids_.push_back(id);
    offsets_.push_back(size_);
    size_ += length;
  }
  void AddFamilies(const google::protobuf::RepeatedPtrField<FamilyValueIndex>& families) {
    for (const FamilyValueIndex& family : families) AddFamily(family.id(), family.length());
  }

  // A reused object often has the number already, and to read it takes a fifth of the time.
  void SetNumber(const jni::Members::Field<jint>& field, KivoResult object, jint value) {
    if (field.Get(env_, object) != value) field.Set(env_, object, value);
  }

  int Store(KivoResult object, const char* bytes, std::optional<size_t> keyLength, bool isDelete) {
    if (!of_ || !object) return env_.failed() ? ENOMEM : EINVAL;
    if (isDelete) {
      of_->isDelete.Set(env_, object, true);
    } else {
      of_->cfIds.Set(env_, object, ToJava(env_, std::span<const uint32_t>(ids_)));
      of_->familyOffsets.Set(env_, object, ToJava(env_, std::span<const uint32_t>(offsets_)));
    }
    of_->bufBytes.Set(env_, object, jni::BytesToJava(env_, {bytes, size_}));
    SetNumber(of_->bufSize, object, size_);
    if (keyLength) SetNumber(of_->keyLength, object, *keyLength);
    return env_.failed() ? ENOMEM : 0;
  }

  Env& env_;
  const std::span<const KivoResult> results_;
  const ResultFieldsInfo* const of_;
  jni::LoopFrames frames_{env_, 4};
  jsize filled_ = 0;
  std::vector<uint32_t> ids_, offsets_;  // of the row at hand
  size_t size_ = 0;
};

// What a get and a scan select.
template <class Base>
class Selection : public Base {
 public:
  ApiCommonRowConstraint* getRowConstraint() override { return &constraint_; }
  const FilterMsg* getFilterMsg() override { return &filter_; }

 protected:
  template <class Fields>
  bool ReadSelection(TableCall& call, const Fields& of, jobject object) {
    return constraint_.Read(call.env, of.rowConstraint.Get(call.env, object), call.table()) &&
           jniGetFilterMsg(call.env, of.filter.Get(call.env, object), &filter_);
  }

 private:
  KivoJniRowConstraint constraint_;
  FilterMsg filter_;
};

bool jniGetKey(Env& env, jobject object, const jni::Members::Field<jbyteArray>& field,
               std::string* key) {
  const jbyteArray array = field.Get(env, object);
  *key = FromJava(env, array);
  return array != nullptr;
}

// What the gets of a call share.
struct GetBatch {
  Env& env;
  Array<KivoGet> array;
  KivoJniResult results{env};
};

class KivoJniGet final : public Selection<ApiCommonGet> {
 public:
  ~KivoJniGet() override { apiCommonFreeArenas(arenas_); }

  bool Read(TableCall& call, GetBatch* batch, jsize index) {
    batch_ = batch;
    index_ = index;
    Env& env = call.env;
    const LocalFrame frame(env);
    const jni::Local<KivoGet> object = ElementOf(env, batch->array, index);
    const GetFieldsInfo* of = GetFieldsInfo::GetInfo(env, object);
    if (!of) {
      JNI_TRACE(Err, "Mismatch in number of rows in a get request received for table %s fid %s",
                call.table().name().c_str(), call.fidText().c_str());
      return false;
    }
    of->arenaAddr.Set(env, object, 0);
    return jniGetKey(env, object, of->key, &key_) && of->result.Get(env, object) &&
           ReadSelection(call, *of, object);
  }

  StringRef getKey() override { return key_; }
  void setAllocator(Arena* allocator) override { arenas_ = allocator; }
  Arena* getAllocator() override { return arenas_; }

  int setResult(const iovec* iov, const GetResponse_Row& grow, bool isJson, uint64_t,
                Arena*) override {
    Env& env = batch_->env;
    const LocalFrame frame(env);
    const jni::Local<KivoGet> object = ElementOf(env, batch_->array, index_);
    const GetFieldsInfo* of = GetFieldsInfo::GetInfo(env, object);
    if (!of) return env.failed() ? ENOMEM : EINVAL;
    if (!isJson && of->isEncodedResult.Get(env, object)) {
      JNI_TRACE(Err, "Byte buffer cannot be encoded in Java layer for binary tables.");
      return EINVAL;
    }
    return batch_->results.extractResult(static_cast<const char*>(iov->iov_base), grow,
                                         of->result.Get(env, object));
  }

 private:
  GetBatch* batch_ = nullptr;
  jsize index_ = 0;
  std::string key_;
  Arena* arenas_ = nullptr;
};

class KivoJniScan final : public Selection<ApiCommonScan> {
 public:
  bool Read(TableCall& call, KivoScan object) {
    Env& env = call.env;
    const ScanFieldsInfo* of = ScanFieldsInfo::GetInfo(env, object);
    if (!of) return false;
    shouldFlush_ = of->shouldFlush.Get(env, object);
    shouldDecompress_ = of->shouldDecompress.Get(env, object);
    return jniGetKey(env, object, of->startRow, &start_) &&
           jniGetKey(env, object, of->stopRow, &stop_) && ReadSelection(call, *of, object);
  }

  StringRef getStartKey() override { return start_; }
  StringRef getStopKey() override { return stop_; }
  bool getShouldFlush() override { return shouldFlush_; }
  bool getShouldDecompress() override { return shouldDecompress_; }

 private:
  std::string start_, stop_;
  bool shouldFlush_ = false, shouldDecompress_ = false;
};

struct OpenScan {
  // After a failed fetch the scan goes on where it stood. Rows that were taken from the scanner and
  // did not reach Java are lost, so that error stays.
  int Next(Env& env, std::span<const KivoResult> places) {
    if (lostRows != 0) return lostRows;
    KivoJniResult result(env, places);
    const std::vector<ApiCommonResult*> results(places.size(), &result);
    int count = 0;
    const int err = apiCommonScanNext(results, *scanner, &count);
    if (err == 0) return 0;
    if (result.wasUsed() || scanner->fetchererr() == 0) {
      lostRows = err;
    } else {
      scanner->setFetchererr(0);
    }
    return err;
  }

  std::unique_ptr<Scanner> scanner;
  int lostRows = 0;
};
using HeldScan = OnTable<OpenScan>;

}  // namespace

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_GetRPC, jclass, jlong /*clntPtr*/,
            jlong filePtr, Array<KivoGet> getArray, jboolean shouldFlush, jboolean doMultiGet,
            UserInfo userInfo) {
  TableCall call(jniEnv, kGet, filePtr);
  const jsize count = LengthOf(call.env, getArray);
  call.As(userInfo).Require(count > 0, -EINVAL, "No rows specified in the get request");
  return call.Run([&] {
    GetBatch batch{call.env, getArray};
    std::vector<KivoJniGet> gets(count);
    std::vector<ApiCommonGet*> list(count);
    for (jsize i = 0; i < count; ++i) {
      if (!gets[i].Read(call, &batch, i)) return -EINVAL;
      list[i] = &gets[i];
    }
    call.NameTabletOf(gets[0].getKey());
    return (doMultiGet ? apiCommonMultiTabletGet : apiCommonGet)(list, call.table(),
                                                                 {.shouldFlush = shouldFlush != 0});
  });
}

// A user who is refused gets the code in the place of a handle.
KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoTableTools_GetScanner, jclass, jlong /*clntPtr*/,
            jlong filePtr, KivoScan scanObj, UserInfo userInfo) {
  TableCall call(jniEnv, kGetScanner, filePtr);
  if (call.ok() && call.table().check_and_clear_periodic_flush() != 0) {
    JNI_TRACE(Err,
              "Failing the scanner create operation for table %s because periodic flusher had "
              "errors on %s",
              call.table().name().c_str(), call.fidText().c_str());
    return 0;
  }
  call.Require(scanObj, -EINVAL, "Invalid scan request for table %s. Empty scan object received.");
  if (!call.ok()) return 0;
  jlong handle = 0;
  const int refused = call.As(userInfo).Run([&] {
    KivoJniScan scan;
    if (!scan.Read(call, scanObj)) return 0;
    auto held = std::make_shared<HeldScan>(call.file());
    held->thing.scanner = apiCommonGetScanner(&scan, call.table());
    if (held->thing.scanner) handle = HeldScan::Hold(std::move(held));
    return 0;
  });
  return refused < 0 ? refused : handle;
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_ScanNext, jclass, jlong /*clntPtr*/,
            jlong filePtr, jlong scannerPtr, jint numRows, Array<KivoResult> resultsArray,
            UserInfo userInfo) {
  TableCall call(jniEnv, kScanNext, filePtr);
  const HeldScan::Ref scan = HeldScan::Find(scannerPtr, filePtr);
  call.CheckFlushes().Require(scan.get(), -EINVAL, "Invalid Scanner for table %s");
  return call.As(userInfo).Run([&] {
    Env& env = call.env;
    const jint count = std::clamp(numRows, 0, kMostRowsOfCall);
    // No row is taken before each has a place. An array that is too short throws.
    const LocalFrame frame(env, count + 16);
    std::vector<KivoResult> places(count);
    for (jint i = 0; i < count; ++i) {
      if (resultsArray)
        places[i] =
            static_cast<KivoResult>(env.Use(&JNIEnv::GetObjectArrayElement, resultsArray, i));
      if (places[i]) continue;
      env.Try(&JNIEnv::ExceptionCheck);
      JNI_TRACE(Err, "Mismatch in number of rows in a scan request for table %s",
                call.table().name().c_str());
      return -EINVAL;
    }
    return count == 0 ? 0 : scan->thing.Next(env, places);
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_ScannerClose, jclass, jlong /*clntPtr*/,
            jlong filePtr, jlong scannerPtr) {
  const HeldScan::Ref scan = HeldScan::Find(scannerPtr, filePtr);
  TableCall call(jniEnv, kScannerClose, scan ? scan->file : HeldFile());
  return call.CheckFlushes().Run([&] { return HeldScan::Take(scannerPtr) ? 0 : -EINVAL; });
}

}  // namespace kivo::fs::java
