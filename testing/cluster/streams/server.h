// What the stream server knows beside the rows of its tables. One mutex guards it all; it is taken
// after the cluster's and a tablet's, so a put and a fetch of one partition never overlap.
#pragma once

#include "testing/cluster/streams/layout.h"

namespace kivo::fs::standin {

using SteadyTime = std::chrono::steady_clock::time_point;

// A consumer, as one server knows it.
struct Listener {
  int life = 0;  // of that server
  bool greeted = false;
  std::set<std::pair<Fid, std::string>> notices;  // table and prefix of partitions with news
  uint64_t notificationCalls = 0;
  std::function<void()> release;  // of the last one, if it was held
};

// A partition of one topic uniq. It comes to be with its first row.
struct Feed {
  struct Receipt {
    int64_t offset;
    int64_t time;
  };

  int64_t next = 0;
  std::map<std::pair<int64_t, int64_t>, Receipt> receipts;  // by producer id and its number
  std::set<int64_t> lost;                                   // the rows whose reply may be lost
};

struct TopicState {
  SkarelTopicMetaEntry entry;  // as its row has it
  bool changed = false;        // since its creation
  std::set<uint64_t> told;     // the producers that know
};

// The members that read topics together, and who has which partition.
struct Group {
  struct Interest {
    std::optional<int64_t> acknowledged;
    bool sawItMissing = false;
  };
  struct Member {
    std::string clientId;
    SteadyTime seen;
    std::map<std::string, Interest> topics;
  };
  struct Deal {
    int uniq = 0;
    int64_t updateSeq = 0;  // of the topic row that was dealt; 0 while there is none
    int64_t number = 0;
    std::vector<std::string> members;
    std::map<int, std::string> owners;
    std::map<int, std::string> planned;  // the owners once all losers have let go
    std::set<std::string> losers;
  };

  std::map<std::string, Member> members;  // by listener id
  std::map<std::string, Deal> deals;      // by topic
};

// A group whose leader deals the work.
struct JoinedGroup {
  struct Member {
    JoinGroupDesc desc;
    SteadyTime seen;
    bool joined = false;  // since the rebalance began
  };

  std::map<std::string, Member> members;
  bool rebalancing = false;
  JoinGroupInfo elected;
};

struct Stream {
  struct Parking {
    Fid tablet;
    std::string start;
    std::string end;
    std::set<std::shared_ptr<Listener>> listeners;
  };

  std::weak_ptr<Table> table;  // known once somebody has joined
  std::map<std::string, TopicState> topics;
  std::map<std::string, Feed> feeds;      // by prefix
  std::map<std::string, Parking> parked;  // by prefix
  int64_t lastProducerId = 0;
  std::set<int64_t> producerIds;  // that live

  std::pair<int, int> coordinator;  // the server that answered for the groups last, and its life
  std::map<std::string, Group> groups;
  std::map<std::string, JoinedGroup> joinedGroups;

  const SkarelTopicMetaEntry* LivingTopic(const std::string& name) const;  // or null
  int64_t NextOffset(const std::string& prefix, const TableSettings& settings) const;
};

struct StreamServer {
  explicit StreamServer(Tables* tables) : tables(*tables) {}

  template <class Request, class Reply>
  void on(int procedure, int (*function)(StreamServer&, const Request&, Reply&, Call&)) {
    tables.cluster.on<Request, Reply>(kStreamServers, procedure,
                                      [=, this](const Request& request, Reply& reply, Call& call) {
                                        return function(*this, request, reply, call);
                                      });
  }

  // Enters the first tablet of a stream at its master: 34 for another tablet, 22 for a table.
  // Groups do not outlive a restart of the server that keeps them.
  [[nodiscard]] int EnterFirst(const Call& call, const FidMsg& tablet, const CredentialsMsg& creds,
                               Visit* visit);

  // Takes note of a row of the first tablet that was written.
  void Updated(const Visit& visit, std::string_view key);

  // These want the mutex held. The first gives a row the next numbers of its partition.
  int64_t AddRow(const Visit& visit, const std::string& prefix, std::string block, int count);
  void Wake(const Fid& stream, const std::string& prefix);
  void WakeIf(const Fid& stream, const std::function<bool(const Stream::Parking&)>& affected);

  Tables& tables;

  std::mutex mutex;
  std::shared_ptr<const StreamSettings> settings = std::make_shared<StreamSettings>();
  std::map<Fid, Stream> streams;
  std::map<std::pair<int, std::string>, std::shared_ptr<Listener>> listeners;  // by server and id
  std::map<std::string, std::pair<ScanResponse, Payload>> replays;             // by request
  uint64_t lostPuts = 0;
  int lastMemberId = 0;
};

// What one part of the stream server answers.
void ServeMessages(StreamServer* server);
void ServeFetches(StreamServer* server);
void ServeGroups(StreamServer* server);
int Join(StreamServer& server, const JoinGroupRequest& request, JoinGroupResponse& reply,
         Call& call);
int JoinHeartbeat(StreamServer& server, const HeartbeatRequest& request, HeartbeatResponse& reply,
                  Call& call);

}  // namespace kivo::fs::standin
