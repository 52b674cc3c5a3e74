// The natives of SkarelJniProducer, and its records.
#include "fs/client/skarel/cc/producer/producer.h"

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/skarel/cc/java/host.h"
#include "fs/client/skarel/cc/producer/batch.h"

namespace kivo::fs::java {
namespace {

using ProducerResult = Obj<"com/kivo/fs/jni/SkarelProducerResult">;

// Binds the two Java methods that native code calls back on the producer object: one for the
// answers to records, one for topic metadata.
struct ProducerMethods : Handles<ProducerMethods, Obj<"com/kivo/fs/jni/SkarelJniProducer">> {
  using Handles::Handles;
  // The parameters are, in order, the count, offsets, timestamps, results, partition and error.
  // The tuple built in Answers::Deliver must keep the same order and types.
  Method<void(jint, jlongArray, jlongArray, Array<ProducerResult>, jint, jint)> handleCallbacks{
      this, "handleJniCallbacks"};
  TopicsMethod handleTopicMetadata{this, "handleJniTopicMetadata"};
};

struct ProducerJavaData;

// One record as the producer sees it. It owns no bytes: its strings point into the buffer of its
// ProducerJavaData, so they are good only while that object lives. The index is the record's place
// in the results array that Java passed to Send.
class ProducerRecordJNI final : public ProducerRecordCommon {
 public:
  ProducerRecordJNI(ProducerJavaData* data, jsize index) : data_(data), index_(index) {}

  // Its fields are the topic, the key, the value, and a key and a value for each header.
  void Describe(size_t firstField, int32_t numHeaders, int32_t feedId, int64_t timestamp) {
    firstField_ = firstField;
    numHeaders_ = numHeaders;
    feedId_ = feedId;
    timestamp_ = timestamp;
  }

  StringRef topicFullName() const override { return Field(0); }
  int32_t topicFeedID() const override { return feedId_; }
  int64_t timestamp() const override { return timestamp_; }
  StringRef key() const override { return Field(1); }
  StringRef value() const override { return Field(2); }
  int32_t numHeaders() const override { return numHeaders_; }
  // A record with two headers has seven fields: topic 0, key 1, value 2, then 3 and 4 for the
  // first header, 5 and 6 for the second.
  StringRef headerKey(int32_t i) const override { return Field(3 + size_t{2} * i); }
  StringRef headerVal(int32_t i) const override { return Field(4 + size_t{2} * i); }
  void DoCallbacks(std::span<const BatchResult> results, int partition) override;

  ProducerJavaData& data() const { return *data_; }
  jsize index() const { return index_; }

  // It starts as EINVAL so that records which were never offered, because there was no usable
  // handle, count as refused.
  int refusal = EINVAL;  // 0 once the producer has accepted it. Only for the thread that sends.

 private:
  StringRef Field(size_t field) const;

  ProducerJavaData* data_;
  jsize index_;
  size_t firstField_ = 0;
  int32_t numHeaders_ = 0;
  int32_t feedId_ = -1;
  int64_t timestamp_ = kSkarelNoTimestamp;
};

// One call of Send, which holds it. So does each of its records until it is answered.
struct ProducerJavaData {
  // For three records the count starts at four: one for each record, and one that SendAll drops at
  // its end. The last is what keeps the records in place while the loops there still walk over
  // them, even if other threads have answered them all.
  ProducerJavaData(Env& env, jobject self, jlong producerId, Array<ProducerResult> ctxs,
                   jsize count)
      : producer(env, self), producerId(producerId), results(env, ctxs), refCount(count + 1L) {
    records.reserve(count);
    for (jsize i = 0; i < count; ++i) records.emplace_back(this, i);
  }

  // False unless each record has all its fields, within the bytes.
  bool Unpack(Env& env, jbyteArray packed, jint size, jintArray offsets, jintArray feedids,
              jlongArray jtimestamps, jintArray jnumheaders) {
    if (!packed || size < 0 || size > jni::LengthOf(env, packed)) return false;
    const std::vector<uint32_t> feeds = jni::FromJava(env, feedids);
    const std::vector<uint32_t> headers = jni::FromJava(env, jnumheaders);
    const std::vector<uint64_t> times = jni::FromJava(env, jtimestamps);
    // Longer arrays are accepted and their surplus ignored; shorter ones would be read past their
    // end below.
    if (std::min({feeds.size(), headers.size(), times.size()}) < records.size()) return false;
    ends = jni::FromJava(env, offsets);
    size_t fields = 0;
    for (size_t i = 0; i < records.size(); ++i) {
      records[i].Describe(fields, headers[i], feeds[i], times[i]);
      fields += 3 + size_t{2} * headers[i];  // a negative count is too many
      // Checked after each record, so the sum cannot grow far beyond the array. Two records with
      // one header and none need 5 + 3 = 8 ends.
      if (fields > ends.size()) return false;
    }
    // Field subtracts neighbouring ends, so a descending pair would give a huge length.
    if (!std::is_sorted(ends.begin(), ends.begin() + fields)) return false;
    // As the ends are sorted, the last bounds all the others. A negative offset from Java turns
    // into a very large unsigned number and fails here or in the sort check.
    if (fields > 0 && ends[fields - 1] > static_cast<uint32_t>(size)) return false;
    // The bytes are copied because records may be read by the producer after the native call has
    // returned, when the Java array can no longer be relied on.
    bytes = std::make_unique_for_overwrite<char[]>(size);
    env.Use(&JNIEnv::GetByteArrayRegion, packed, 0, size, reinterpret_cast<jbyte*>(bytes.get()));
    return !env.failed();
  }

  void DecRefCount() {
    // The thread that drops the last reference must see what the others wrote before it deletes,
    // hence acq_rel. Callers must not touch the object or its records after their own release.
    if (refCount.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  const JavaCallback<ProducerMethods> producer;
  // Only compared, to decide which answers may share a callback; the handle of the native producer
  // is a separate number.
  const jlong producerId;
  // A global reference, since the local one of the native call ends with it, while answers may
  // come later.
  const jni::Global<Array<ProducerResult>> results;
  std::unique_ptr<char[]> bytes;
  std::vector<uint32_t> ends;  // of all fields
  std::vector<ProducerRecordJNI> records;
  std::atomic<int64_t> refCount;
};

StringRef ProducerRecordJNI::Field(size_t field) const {
  field += firstField_;
  // The ends run on over all records. If the first record has one header, the second begins at
  // field 5, and its key is field 6, from ends[5] to ends[6]. An empty field yields a default
  // StringRef, not a pointer into the buffer.
  const uint32_t start = field == 0 ? 0 : data_->ends[field - 1], end = data_->ends[field];
  return start == end ? StringRef() : StringRef(data_->bytes.get() + start, end - start);
}

// Gathers answers, and lets go of their records once Java has them. The records of one callback
// have the same producer and the same code.
class Answers {
 public:
  explicit Answers(int partition) : partition_(partition) {}
  // A copy would deliver the same records and release them a second time.
  Answers(const Answers&) = delete;
  ~Answers() { Deliver(); }

  void Add(const ProducerRecordJNI* record, int err, int64_t offset, int64_t timestamp) {
    // A thousand successes of one producer go out as 400, 400 and 200: the first two when the next
    // record no longer fits, the last from the destructor.
    if (count_ > 0 && (count_ == kMaxRecordPerCB || err != err_ ||
                       record->data().producerId != records_[0]->data().producerId)) {
      Deliver();
    }
    // Set after the delivery above, which still needs the code of the earlier records.
    err_ = err;
    offsets_[count_] = offset;
    timestamps_[count_] = timestamp;
    records_[count_++] = record;
  }

 private:
  static constexpr jsize kMaxRecordPerCB = 400;  // Java's arrays are always so long

  void Deliver() {
    if (count_ == 0) return;
    records_[0]->data().producer.Tell(&ProducerMethods::handleCallbacks, [&](Env& env) {
      // Slots from count_ on stay null; count_ goes along to tell how many are filled.
      const auto results = static_cast<Array<ProducerResult>>(env.Make(
          &JNIEnv::NewObjectArray, kMaxRecordPerCB, jni::ClassOf<ProducerResult>(env), nullptr));
      for (jsize i = 0; i < count_; ++i) {
        const auto result =
            jni::ElementOf(env, records_[i]->data().results.get(), records_[i]->index());
        env.Try(&JNIEnv::SetObjectArrayElement, results, i, result.get());
      }
      return std::tuple(count_, LongsToJava(env, offsets_), LongsToJava(env, timestamps_), results,
                        partition_, err_);
    });
    // Releasing waits until Tell has returned, because its function reads the records. The zeros
    // matter as the whole arrays are passed each time: after 400 answers, a delivery of 200 would
    // otherwise carry old values in its second half.
    for (jsize i = 0; i < count_; ++i) {
      offsets_[i] = timestamps_[i] = 0;
      records_[i]->data().DecRefCount();
    }
    count_ = 0;
  }

  const int partition_;
  int err_ = 0;
  jsize count_ = 0;
  std::array<const ProducerRecordJNI*, kMaxRecordPerCB> records_ = {};
  std::array<int64_t, kMaxRecordPerCB> offsets_ = {}, timestamps_ = {};
};

// This record may be gone after the first callback.
void ProducerRecordJNI::DoCallbacks(std::span<const BatchResult> results, int partition) {
  Answers answers(partition);
  for (const BatchResult& result : results) {
    // With a first offset of 100, three records get 100, 101 and 102. In a failed batch each gets
    // -1.
    uint64_t offset = result.firstOffset;
    for (const RecordCallbackCtx* link : result.batch->records()) {
      const auto* record = static_cast<const ProducerRecordJNI*>(link->record_);
      int64_t time = record->timestamp();
      if (time == kSkarelNoTimestamp) time = result.batch->maxTimestamp();
      // This comes last because the server's time replaces both the record's own and the batch's,
      // unless the batch uses CreateTime.
      if (result.batch->timestampType() != CreateTime) time = result.serverTime;
      answers.Add(record, result.err, result.err == 0 ? offset++ : -1, time);
    }
  }
}

// Those that Java has not closed. A call that finds one keeps it from being freed: after a close by
// another thread it refuses what comes.
using Producers = Holds<std::shared_ptr<SkarelProducer>>;

std::shared_ptr<SkarelProducer> Keep(SkarelProducer* producer) {
  // The pointer shares ownership of the pass, not of the producer: when the last copy goes, the
  // pass is given back and the producer stays.
  return {std::make_shared<Gate::Pass>(producer->flushBuffers()), producer};
}

// Gives those that the producer refuses their code, and tells whether there are any.
bool Offer(jlong clntPtr, std::span<ProducerRecordJNI> records) {
  const auto producer = Producers::Get().Find(clntPtr);
  bool refusedAny = false;
  for (size_t i = 0; i < records.size(); ++i) {
    int err = EINVAL;
    try {
      // Without a producer under this handle the code stays EINVAL. Running out of memory is
      // caught for each record, so that the loop goes on and the rest get their codes too.
      if (producer) err = producer->Send(&records[i], nullptr, nullptr);
    } catch (const std::bad_alloc&) {
      err = ENOMEM;
    }
    records[i].refusal = err;
    if (err == 0) continue;
    refusedAny = true;
    KTRACE(StreamsClient, Err, "----- jni Send:  error on message %zu out of %zu, error %d -----",
           i, records.size(), err);
  }
  return refusedAny;
}

// Whatever happens, each record is answered. Java hears of the refused ones only when the producer
// is no longer needed, for its callback may close the producer.
void SendAll(jlong clntPtr, ProducerJavaData* data) {
  // A zero handle skips the offer, and all records then keep their initial refusal. Accepted ones
  // are left out below, since DoCallbacks answers them.
  if (clntPtr == 0 || Offer(clntPtr, data->records)) {
    Answers refused(-1);
    for (const ProducerRecordJNI& record : data->records) {
      if (record.refusal != 0) refused.Add(&record, record.refusal, -1, record.timestamp());
    }
  }
  // Must follow the block above, whose Answers delivers as it ends and still reads the records.
  data->DecRefCount();
}

}  // namespace

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_SkarelJniProducer_OpenProducer, jobject self,
            jstring clientid, jint rpcTimeoutMs, jboolean hardMount,
            jboolean parallelFlushersPerPartition, jboolean isIdempotent, jlong bufferMaxSize,
            jlong bufferMaxMillis, jlong metadataMaxAgeMillis,
            jstring /*producerDefaultStreamName*/, UserInfo userInfo) {
  return InNative(jniEnv, [&](Env& env) -> jlong {
    SkarelConfig config;
    config.SetClientId(jni::Chars(env, clientid));
    config.SetRpcTimeoutMs(rpcTimeoutMs);
    config.SetHardMount(hardMount);
    config.SetParallelFlushers(parallelFlushersPerPartition);
    config.SetIsIdempotentProducer(isIdempotent);
    config.SetBufferMaxSize(bufferMaxSize);
    config.SetBufferMaxMillis(bufferMaxMillis);
    config.SetMetadataMaxAgeMillis(metadataMaxAgeMillis);

    ProducerOptions options;
    // Shared with the listener, which keeps it beyond this call.
    const auto java = std::make_shared<JavaCallback<ProducerMethods>>(env, self);
    if (!java->isUsable() || !ReadUser(env, userInfo, config, &options.user)) return 0;
    options.listener = [java](std::span<const TopicCount> topics) {
      java->Tell(&ProducerMethods::handleTopicMetadata, [&](Env& told) {
        std::vector<std::string> names;
        std::vector<uint32_t> counts;
        for (const TopicCount& topic : topics) {
          names.emplace_back(topic.topicFullName);
          counts.push_back(topic.numPartitions);
        }
        return TopicsToJava(told, names, &counts);
      });
    };
    SkarelProducer* opened = SkarelProducer::GetProducer(&config, std::move(options));
    // Zero tells Java that there is no producer; Keep must not be given null, as it calls the
    // producer.
    return opened ? Producers::Get().Add(Keep(opened)) : 0;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniProducer_Send, jobject self, jlong clntPtr,
            jlong producerId, jbyteArray topicKeyValueHdrs, jint topicKeyValueHdrsSz,
            jintArray offsets, jintArray feedids, jlongArray jtimestamps, jintArray jnumheaders,
            Array<ProducerResult> ctxs, jint numrecords) {
  // Only traced here: if there are records, they must still be answered with an error.
  if (clntPtr == 0) KTRACE(StreamsClient, Err, "----- jni Send failed: null clntPtr -----");
  if (numrecords <= 0) return clntPtr == 0 ? EINVAL : 0;
  return InNative(jniEnv, [&](Env& env) {
    // If five records come with three results, those three are answered with EINVAL, and the call
    // returns EINVAL as well.
    const jsize count = std::min(numrecords, jni::LengthOf(env, ctxs));
    // Here, for a thread of ours would ask another class loader.
    if (count == 0 || !jni::ClassOf<ProducerResult>(env)) return EINVAL;
    auto data = std::make_unique<ProducerJavaData>(env, self, producerId, ctxs, count);
    const bool isSound =
        count == numrecords && data->Unpack(env, topicKeyValueHdrs, topicKeyValueHdrsSz, offsets,
                                            feedids, jtimestamps, jnumheaders);
    // Here nothing can be told to Java, so the data is simply freed by its unique_ptr.
    if (env.failed() || !data->producer.isUsable()) return EINVAL;
    if (!isSound) KTRACE(StreamsClient, Err, "jni Send failed: its arrays do not fit each other");
    // From here the reference count owns the data, which may be gone on return. Unsound arrays
    // pass zero as the handle, so that no record is offered.
    SendAll(isSound ? clntPtr : 0, data.release());
    // Zero does not mean that all records were accepted; single refusals reach Java only through
    // the callback.
    return isSound && clntPtr != 0 ? 0 : EINVAL;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniProducer_Flush, jobject, jlong clntPtr) {
  if (const auto producer = Producers::Get().Find(clntPtr)) {
    return InNative(jniEnv, [&](Env&) { return producer->Flush(); });
  }
  KTRACE(StreamsClient, Err, "---- jni Flush: null clntPtr -----");
  return EINVAL;
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_SkarelJniProducer_GetDefaultClusterPath, jobject,
            jlong clntPtr) {
  if (clntPtr == 0) {
    KTRACE(StreamsClient, Err, "----- jni GetDefaultClusterPath: null clntPtr -----");
    return nullptr;
  }
  return InNative(jniEnv, [&](Env& env) {
    const std::string prefix(SkarelClient::GetDefaultClusterPrefixInfo());
    const jstring path = prefix.empty() ? nullptr : jni::ToJava(env, prefix);
    if (env.failed()) {
      KTRACE(StreamsClient, Err, "----- jni GetDefaultClusterPath: failed create string %s",
             prefix.c_str());
    }
    return path;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniProducer_GetTopicInfo, jobject, jlong clntPtr,
            jstring streamTopicName) {
  if (clntPtr == 0) {
    KTRACE(StreamsClient, Err, "----- jni GetTopicInfo: null clntPtr -----");
    // Errors are negative here, because results from zero up are partition counts.
    return -EINVAL;
  }
  return InNative(jniEnv, [&](Env& env) {
    const jni::Chars name(env, streamTopicName);
    if (name.isNull()) {
      KTRACE(StreamsClient, Err, "GetTopicInfo, streamTopicName is null");
      return -EINVAL;
    }
    int count = 0;
    const auto producer = Producers::Get().Find(clntPtr);
    const int err = producer ? producer->GetNumPartitions(name, &count) : EINVAL;
    // Whichever sign the error has, it comes out negative: 5 and -5 both give -5.
    return err == 0 ? count : -std::abs(err);
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_SkarelJniProducer_CloseProducer, jobject, jlong clntPtr) {
  if (IsForkedChild()) return;
  // Taking the handle out first makes later calls find nothing. The shared pointer is a temporary
  // that ends with this statement; held any longer, its pass would make Close wait for this very
  // thread.
  SkarelProducer* const producer = Producers::Get().Take(clntPtr).get();  // which Close waits for
  if (!producer) return;
  InNative(jniEnv, [&](Env&) {
    if (const int err = producer->Close()) {
      KTRACE(StreamsClient, Err, "CloseProducer failed with error %d", err);
      // A producer that failed to close returns under its old handle with a new pass, so Java can
      // use the handle again.
      Producers::Get().Add(Keep(producer), clntPtr);
    }
  });
}

}  // namespace kivo::fs::java
