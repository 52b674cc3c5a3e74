// The stream server of a stand-in cluster: program 37, and what the table server does with the rows
// of a stream. A stream is a table, so Tables splits, moves and configures it (the clock, the old
// layout, discarded puts), and a table that a client made a stream works like one of AddStream.
//
//   Fid stream = cluster.streams().AddStream("/s", {.partitions = 4});
//   cluster.streams().SetTopic(stream, "t", 4);
//   cluster.streams().Append({stream, "t", 0}, {{.value = "hello"}});
//   cluster.tables().MoveTablet(stream, "");  // the first tablet: topics, cursors, groups
//
// Any thread may call it. A stream that does not exist, or a partition, ends the program.
#pragma once

#include "fs/proto/skarelserver.pb.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/rows/document.h"

namespace kivo::fs::standin {

// Of the topic that has this name now, or had it last.
struct Partition {
  Fid stream;
  std::string topic;
  int id = 0;
};

struct StreamMessage {
  std::string key = {};
  std::string value = {};
  std::vector<std::pair<std::string, std::string>> headers = {};
  int64_t time = -1;  // to Append: -1 for that of the row
  std::string producer = {};

  // Append ignores these.
  int64_t offset = -1;
  bool replyLost = false;  // the producer may never have learnt that it was stored

  bool operator==(const StreamMessage&) const = default;
};

struct StoredCursor {
  int64_t offset = 0;
  int64_t assignment = 0;  // the number under which it was committed
  std::string metadata = {};

  bool operator==(const StoredCursor&) const = default;
};

struct StreamSettings {
  // Not 0: this row of a put, counted from 0, is refused. Runs with a tablet locked.
  std::function<int(const Partition&, int row)> rowStatus;
  uint32_t window = 5;  // that comes with a producer id

  std::chrono::milliseconds longestHold{1000};  // of a notification call
  bool holdEmptyFetches = false;  // also one that asks for partitions, when they have nothing

  std::chrono::milliseconds memberTimeout{5000};
  bool refuseUnknownMembers = false;  // 2 for a first subscription that is no full discovery
  bool emptyUnsubscriptions = false;  // their replies name no topic
};

struct StreamServer;

class Streams {
 public:
  struct Options {
    int partitions = 1;  // of a new topic, each with a tablet; 0 leaves the number unset
    bool autoCreate = true;
    SkarelTimestampType timestampType = CreateTime;
    bool compacted = false;
    bool wireSecure = false;
  };

  explicit Streams(Tables* tables);
  ~Streams();

  // Makes a stream in a directory that exists, in place of what had that name.
  Fid AddStream(const std::string& path, const Options& options);
  Fid AddStream(const std::string& path) { return AddStream(path, Options()); }

  void Configure(const std::function<void(StreamSettings&)>& change);

  // Creates a topic, again if it was deleted, or gives it so many partitions.
  void SetTopic(const Fid& stream, const std::string& topic, int partitions);
  void DeleteTopic(const Fid& stream, const std::string& topic);
  // Any other change, such as a tag. Raises updateseq.
  void ChangeTopic(const Fid& stream, const std::string& topic,
                   const std::function<void(SkarelTopicMetaEntry&)>& change);
  std::optional<SkarelTopicMetaEntry> Topic(const Fid& stream, const std::string& topic);

  // Stores messages, 64 in a row, and returns the offset of the first. Those of one row have the
  // producer of its first.
  int64_t Append(const Partition& partition, const std::vector<StreamMessage>& messages);
  // Stores any bytes as a row that stands for `count` messages.
  int64_t AppendRow(const Partition& partition, const std::string& block, int count);
  // The value of a message that tells a change of a table's row: its key, then its blocks.
  static std::string ChangeRecord(const RawChangeData& change, const std::string& row);

  // Drops the rows that lie wholly below an offset.
  void Expire(const Partition& partition, int64_t below);
  // Drops messages from their rows, which keep their keys.
  void Compact(const Partition& partition, const std::function<bool(int64_t offset)>& keep);

  std::vector<StreamMessage> Messages(const Partition& partition);
  int64_t NextOffset(const Partition& partition);
  // Where the row of an offset would lie, to split or move tablets by. The default is a key of the
  // tablet that takes the puts.
  std::string KeyOf(const Partition& partition, int64_t offset = INT64_MAX);
  uint64_t lostPuts();  // that stored something, and whose reply may have been lost
  void ExpireProducerIds(const Fid& stream);

  std::optional<StoredCursor> Cursor(const Partition& partition, const std::string& group);
  void SetCursor(const Partition& partition, const std::string& group, const StoredCursor& cursor);
  // The listener that has each partition of a topic. One that is changing hands is left out.
  std::map<int, std::string> Owners(const Fid& stream, const std::string& topic,
                                    const std::string& group);
  size_t parked(const Fid& stream);  // partitions, once for each consumer that waits for them

  // Replaces what a row of the first tablet has in a family with a path.
  void SetDocument(const Fid& stream, const std::string& key, const std::string& family,
                   const rows::Field& document);

  void ContainerMoved(uint32_t cid);  // for the cluster

 private:
  const std::unique_ptr<StreamServer> server_;
};

}  // namespace kivo::fs::standin
