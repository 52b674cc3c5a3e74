// The C interface: what a poll and a listing of groups hand out.
#include "fs/client/skarel/cc/api/checks.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/result_set.h"

using namespace kivo::fs;               // NOLINT: the entry points are outside
using namespace kivo::fs::streams_api;  // NOLINT

namespace {

// A pointer that a call needs, and what is said without it.
struct Output {
  const void* pointer;
  const char* missing;
};
using Outputs = std::initializer_list<Output>;

using Consumed = ListenerResultSetFeed;

// Makes the checks that the record functions share. A failed check does not end the call here, so
// the result may be null; it may be used only after a test or inside the body given to Run.
const Consumed* RecordOf(Checks& check, streams_consumer_record_t cr, Outputs outputs) {
  check.Given(cr, "consumer record is NULL");
  for (const Output& output : outputs) check.Given(output.pointer, output.missing);
  return check.As<Consumed>(cr, SKAREL_CONSUMER_RECORD_MAGIC, "Invalid streams_consumer_record_t");
}

// The body dereferences `record` untested and so relies on Run leaving it out once a check has
// failed.
template <class Read>
int32_t FromRecord(streams_consumer_record_t cr, Outputs outputs, Read read) {
  Checks check;
  const Consumed* record = RecordOf(check, cr, outputs);
  return check.Run([&] { read(*record); });
}

// As FromRecord, with a bound on the index: in a record of 3 messages, 0 to 2 pass and 3 is
// refused.
template <class Read>
int32_t FromMessage(streams_consumer_record_t cr, uint32_t index, Outputs outputs, Read read) {
  Checks check;
  const Consumed* record = RecordOf(check, cr, outputs);
  // Evaluated even when the record was refused above, hence the test of the pointer before its
  // count is asked for.
  check.That(record && index < record->getMessageCount(), "Invalid message index");
  return check.Run([&] { read(*record); });
}

// Hands out the place of the bytes, not a copy, so the pointer is good only while the memory
// behind `found` is. The size must go with it, as a key or value may hold zero bytes.
void Show(StringRef found, void** bytes, uint32_t* size) {
  *bytes = const_cast<char*>(found.data());
  *size = found.size();
}

// One group of a listing. `names` points into the strings of `info`, so an entry must stay where
// it is and its listeners must not change; a copy would point into the entry it came from. This is
// why the list holds entries by pointer.
struct GroupEntry {
  explicit GroupEntry(AssignInfo found) : info(std::move(found)) {
    // Walks the member and not `found`, which has been moved from by now.
    for (std::string& name : info.listeners) names.push_back(name.data());
  }

  AssignInfo info;
  std::vector<char*> names;
};
using GroupList = std::vector<std::unique_ptr<GroupEntry>>;  // null where destroyed

constexpr char kNoList[] = "assign info is NULL";
constexpr char kBadIndex[] = "index is Invalid";

// False for a null list. A destroyed entry still counts: in a list of 3 with entry 1 destroyed,
// index 1 passes, so a reader must test the pointer too.
bool Has(const GroupList* list, int index) {
  return list && index >= 0 && index < std::ssize(*list);
}

// Finds the entry for the getters below. A destroyed entry is refused like an index out of range.
// A missing output is noted in `check` but does not make the result null, so an entry in hand does
// not mean that all checks passed.
GroupEntry* EntryOf(Checks& check, streams_assign_list_t handle, int index, Outputs outputs) {
  const auto* list = static_cast<GroupList*>(handle);
  check.Given(list, kNoList);
  for (const Output& output : outputs) check.Given(output.pointer, output.missing);
  if (!check.That(Has(list, index) && (*list)[index], kBadIndex)) return nullptr;
  return (*list)[index].get();
}

// One body for the stream, topic and group getters; `member` picks the string. The caller gets a
// pointer into the entry, good until the entry or its list is destroyed, and a size without the
// terminating zero.
int32_t GetName(streams_assign_list_t list, int index, std::string AssignInfo::* member,
                const char** name, uint32_t* size, const char* missing) {
  Checks check;
  const GroupEntry* entry = EntryOf(check, list, index, {{name, missing}, {size, "size is NULL"}});
  return check.Run([&] {
    *name = (entry->info.*member).c_str();
    *size = (entry->info.*member).size();
  });
}

}  // namespace

// ---- Polls

KIVO_EXPORT int32_t streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                                          streams_consumer_record_t** rec_array,
                                          uint32_t* records_size) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  check.Given(rec_array, "Record array is NULL");
  check.Given(records_size, "records_size is NULL");
  auto* listener = check.As<ListenerImpl>(consumer, SKAREL_CONSUMER_MAGIC, kBadConsumer);
  return check.Run([&] {
    *rec_array = nullptr;
    *records_size = 0;
    const auto release = [](ListenerResultSet* unused) { unused->Release(); };
    // Owns the set until a record is known to hold it. When there are no records, the early return
    // runs the deleter, and that gives the set back.
    std::unique_ptr<ListenerResultSet, decltype(release)> set(
        OneMessageListenerResultSet::New(listener->config()), release);
    // An error does not end the call, since the records decide: with records the caller gets both,
    // without them only the error, a null array and a size of 0.
    const int err = listener->Poll(set.get(), timeout);
    const std::span<Consumed*> records = set->EncodeCResultSet();
    if (records.empty()) return err;
    (void)set.release();  // its record holds it
    // A record begins with its tag, so its address is its handle.
    *rec_array = reinterpret_cast<streams_consumer_record_t*>(records.data());
    *records_size = records.size();
    return err;
  });
}

KIVO_EXPORT int32_t streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                                streams_topic_partition_t* tp) {
  return FromRecord(cr, {{tp, "topic partition is NULL"}},
                    [&](const Consumed& record) { *tp = HandleOf(record.topicFeed()); });
}

KIVO_EXPORT int32_t streams_consumer_record_get_message_count(streams_consumer_record_t cr,
                                                              uint32_t* num_msgs) {
  return FromRecord(cr, {{num_msgs, "num msg is NULL"}},
                    [&](const Consumed& record) { *num_msgs = record.getMessageCount(); });
}

KIVO_EXPORT int32_t streams_consumer_record_get_error(streams_consumer_record_t cr, int* error) {
  return FromRecord(cr, {{error, "error is NULL"}},
                    [&](const Consumed& record) { *error = record.error(); });
}

// Drops a reference to the set that the record belongs to, instead of deleting the record.
// Pointers from the getters must not be used afterwards, since the set may go with this reference.
KIVO_EXPORT int32_t streams_consumer_record_destroy(streams_consumer_record_t cr) {
  return FromRecord(cr, {},
                    [](const Consumed& record) { record.parentResultSet()->DecRefCount(); });
}

KIVO_EXPORT int32_t streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index,
                                        void** key, uint32_t* key_size) {
  return FromMessage(
      cr, msg_index, {{key, "key is NULL"}, {key_size, "key size is NULL"}},
      [&](const Consumed& record) { Show(record.GetMsgKey(msg_index), key, key_size); });
}

KIVO_EXPORT int32_t streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index,
                                          void** value, uint32_t* value_size) {
  return FromMessage(
      cr, msg_index, {{value, "value is NULL"}, {value_size, "value size is NULL"}},
      [&](const Consumed& record) { Show(record.GetMsgValue(msg_index), value, value_size); });
}

KIVO_EXPORT int32_t streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index,
                                           int64_t* offset) {
  return FromMessage(cr, msg_index, {{offset, "offset is NULL"}},
                     [&](const Consumed& record) { *offset = record.GetMsgOffset(msg_index); });
}

KIVO_EXPORT int32_t streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index,
                                              int64_t* timestamp, int* ts_type) {
  return FromMessage(
      cr, msg_index, {{timestamp, "timestamp is NULL"}},
      [&](const Consumed& record) { *timestamp = record.GetMsgTimestamp(msg_index, ts_type); });
}

KIVO_EXPORT int32_t streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index,
                                             char** producer) {
  return FromMessage(cr, msg_index, {{producer, "producer is NULL"}}, [&](const Consumed& record) {
    *producer = const_cast<char*>(record.GetMsgProducer(msg_index).data());
  });
}

// ---- Groups

KIVO_EXPORT int32_t streams_consumer_list_groups(streams_consumer_t consumer,
                                                 const char* stream_name, const char* group_name,
                                                 int timeout_ms, uint32_t* num_groups,
                                                 uint32_t* assignmentSize,
                                                 streams_assign_list_t* assignVector) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  const auto* listener = check.As<ListenerImpl>(consumer, SKAREL_CONSUMER_MAGIC, kBadConsumer);
  check.That(num_groups && assignmentSize && assignVector, "NULL input variable");
  return check.Run([&] {
    *num_groups = *assignmentSize = 0;
    *assignVector = nullptr;
    uint32_t groups = 0;
    std::vector<AssignInfo> found;
    const int err = listener->GetConsumerGroupListFromStream(stream_name, group_name, timeout_ms,
                                                             &groups, &found);
    // An error is final only when nothing was found; otherwise the caller gets the entries and the
    // error. No error and no entry still makes a list, empty but not null, which
    // streams_assign_info_destroy_all has to free.
    if (err != 0 && found.empty()) return err;
    auto list = std::make_unique<GroupList>();
    for (AssignInfo& info : found) list->push_back(std::make_unique<GroupEntry>(std::move(info)));
    *num_groups = groups;
    *assignmentSize = list->size();
    *assignVector = list.release();
    return err;
  });
}

KIVO_EXPORT int32_t streams_assign_info_get_stream(streams_assign_list_t list, int index,
                                                   const char** stream, uint32_t* stream_size) {
  return GetName(list, index, &AssignInfo::stream, stream, stream_size, "stream is NULL");
}

KIVO_EXPORT int32_t streams_assign_info_get_topic(streams_assign_list_t list, int index,
                                                  const char** topic, uint32_t* topic_size) {
  return GetName(list, index, &AssignInfo::topic, topic, topic_size, "topic is NULL");
}

KIVO_EXPORT int32_t streams_assign_info_get_groupid(streams_assign_list_t list, int index,
                                                    const char** group, uint32_t* group_size) {
  return GetName(list, index, &AssignInfo::groupId, group, group_size, "group is NULL");
}

KIVO_EXPORT int32_t streams_assign_info_get_error(streams_assign_list_t list, int index,
                                                  int* error) {
  Checks check;
  // Set before the checks, so a bad index leaves 0 here and not an old value. The condition keeps
  // this from writing through null.
  if (list && error) *error = 0;
  const GroupEntry* entry = EntryOf(check, list, index, {{error, "error is NULL"}});
  return check.Run([&] { *error = entry->info.err; });
}

KIVO_EXPORT int32_t streams_assign_info_list_consumers(streams_assign_list_t list, int index,
                                                       char*** consumers, int* num_consumers) {
  Checks check;
  // Zeroed before the checks, so after a bad index a loop over the count does nothing, though
  // `consumers` is left as it was.
  if (list && consumers && num_consumers) *num_consumers = 0;
  GroupEntry* entry =
      EntryOf(check, list, index,
              {{consumers, "consumers is NULL"}, {num_consumers, "num_consumers is NULL"}});
  return check.Run([&] {
    *consumers = entry->names.data();
    *num_consumers = entry->names.size();
  });
}

KIVO_EXPORT int32_t streams_assign_info_get_num_consumers(streams_assign_list_t list, int index,
                                                          int* num_consumers) {
  // Only there to satisfy the check for a null output; the names are dropped and the count is
  // kept.
  char** consumers;
  return streams_assign_info_list_consumers(list, index, &consumers, num_consumers);
}

KIVO_EXPORT int32_t streams_assign_info_get_assignment(streams_assign_list_t list, int index,
                                                       int consumerIndex, int** assignments,
                                                       int* size) {
  Checks check;
  const GroupEntry* entry =
      EntryOf(check, list, index, {{assignments, "assignments is NULL"}, {size, "size is NULL"}});
  check.That(
      entry && consumerIndex >= 0 && consumerIndex < std::ssize(entry->info.listenerAssignment),
      "consumerIndex is Invalid");
  return check.Run([&] {
    // Unlike the names, the partitions are copied to an array that the list does not own. It
    // outlives the list and is the caller's to free: partitions 4 and 7 give two ints and a size
    // of 2.
    const std::vector<int32_t>& partitions = entry->info.listenerAssignment[consumerIndex];
    *assignments = Allocate<int>(partitions.size()).release();
    std::ranges::copy(partitions, *assignments);
    *size = partitions.size();
  });
}

// Empties the slot without closing the gap, so other indexes keep their meaning: with entry 0 of 3
// gone, 1 and 2 are still found under their numbers. A second call for the same index passes and
// does nothing.
KIVO_EXPORT int32_t streams_assign_info_destroy(streams_assign_list_t list, int index) {
  Checks check;
  auto* entries = static_cast<GroupList*>(list);
  check.Given(entries, kNoList);
  check.That(Has(entries, index), kBadIndex);
  return check.Run([&] { (*entries)[index].reset(); });
}

// Frees the list with the entries left in it, which ends the strings and name arrays they lent
// out. It is needed even after each entry was destroyed alone, since the list itself remains.
KIVO_EXPORT int32_t streams_assign_info_destroy_all(streams_assign_list_t list) {
  Checks check;
  check.Given(list, kNoList);
  return check.Run([&] { delete static_cast<GroupList*>(list); });
}
