// The table server of a stand-in cluster: program 35 on the ports of its file servers, so that
// MoveContainer and Inject work on tables as on files.
//
//   Fid table = cluster.tables().AddTable("/t", {.families = {"f"}, .splits = {"g", "p"}});
//   cluster.tables().Configure([](TableSettings& s) { s.splitBytes = 1 << 20; });
//   cluster.Inject(kTableServers, PutProc, Fault::Drop());
//   cluster.server(1).Inject(kTableServers, MultiTabletGetProc, Fault::Reject(2), kAlways);
//
// The cluster's mutex guards which tables and tablets there are, a tablet's own its rows; the
// cluster's is taken first. Schemas and settings never change once made: a call holds on to those
// that it began with.
#pragma once

#include <random>
#include <set>

#include "fs/proto/dbserver.pb.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {

inline constexpr int kTableServers = 35;  // their programs
inline constexpr int kStreamServers = 37;

// How the server behaves towards all its tables. The functions run on several threads at once, with
// a tablet locked.
struct TableSettings {
  std::function<int(std::string_view key)> rowStatus;  // not 0: the row is not written, like 11
  std::function<int64_t()> clock;                      // milliseconds; the system's when unset
  std::set<std::pair<uint32_t, int>> refused;          // uid and family id that get 13
  uint64_t splitBytes = 0;            // a tablet that was written so many splits unasked; 0: never
  uint64_t getReplyBytes = 16 << 20;  // the rows of a get that would pass them are answered 27
  bool compressedTimes = false;       // cells are sent with a base time
  bool oldFamilyList = false;         // schemas have sflist, and no cfattrlist
  bool newStreamLayout = true;        // dbstreamsv6supportenabled

  // Asked before a file of a bulk load is imported, with its first and last key and no lock that
  // the rest of the cluster takes. Not 0: the answer.
  std::function<int(const std::string& first, const std::string& last, std::string* splitKey)>
      importStatus;

  // For benchmarks: puts and imports are acknowledged unread, messages numbered and dropped; a get,
  // scan or fetch that was asked before gets the same rows again, whatever has changed.
  bool discardPuts = false;
  bool replayReads = false;

  // Answers about what does not really happen here.
  std::vector<TableReplicaStatus> replicaStatuses;  // of a listing of replicas or indexes
  std::map<uint32_t, TableActivity> activity;       // of replication, by container
  TableReplicaAddResponse replicaAdded;             // its dcinfo, cloginfo and siinfo
  TabletBucketReplTimeResponse replicated;
  GatewayLookupResponse gateways;
  std::set<std::string> partitionKeys;  // where partitions start, besides the tablets' starts

  int64_t Now() const;  // by `clock`
};

struct Schema {
  uint64_t version = 1;
  std::string uuid;
  TableAttr attr;
  TableAces aces;
  std::map<int, ColumnFamilyAttr> families;  // by id
  int lastFamily = 0;
  std::vector<TableReplicaDesc> replicas;  // with indexes and change logs
  std::vector<TableUpstreamDesc> upstreams;
  uint32_t lastIndex = 0;  // of both

  int FamilyId(std::string_view name) const;  // 0 when there is none
};

// What a row has of one family: cells in a binary table, a block in a JSON table or stream.
struct StoredFamily {
  using Versions = std::map<int64_t, std::string, std::greater<>>;  // by time, the newest first

  std::map<std::string, Versions, std::less<>> columns;
  std::string block;
};
using StoredRow = std::map<int, StoredFamily>;  // by family id; nothing in it is ever empty
using StoredRows = std::map<std::string, StoredRow, std::less<>>;

struct Table;

struct Tablet {
  Fid fid;
  Table* table;

  // Changed under both mutexes.
  std::string start;
  std::string end;       // empty for the last
  bool retired = false;  // by a merge or move

  std::mutex mutex;  // guards what follows
  StoredRows rows;
  uint64_t written = 0;      // bytes since the last split
  uint32_t changes = 0;      // of documents, which orders those of one millisecond
  uint64_t refreshedTo = 0;  // the schema version that it was last told of

  bool Holds(std::string_view key) const { return key >= start && (end.empty() || key < end); }
};

struct Table : std::enable_shared_from_this<Table> {
  Fid fid;
  std::shared_ptr<const Schema> schema;
  std::map<std::string, std::shared_ptr<Tablet>, std::less<>> tablets;  // by start key
  uint64_t mapVersion = 1;
  uint32_t turn = 0;                         // whose it is among the volume's containers
  std::set<std::pair<int, uint32_t>> users;  // procedure and uid of all requests
};

// One row of a put or a conditional update. It points into the request.
struct Mutation {
  std::string_view key;
  const CompressedRow* row;
  std::string_view blocks;  // those of row->families(), back to back
  int status = 0;
};

// A call's stay at one tablet, which it has locked.
struct Visit {
  std::shared_ptr<const TableSettings> settings;
  std::shared_ptr<Table> table;
  std::shared_ptr<const Schema> schema;
  std::shared_ptr<Tablet> tablet;
  std::unique_lock<std::mutex> lock;
  uint32_t uid = 0;
  bool wireSecure = false;
  int64_t now = 0;
  Call* call = nullptr;  // of a put
};

class Tables {
 public:
  struct Options {
    std::vector<std::string> families = {"f"};  // get the ids from 1; "name=a.b" has a JSON path
    std::vector<std::string> splits = {};
    TableAttr attr = {};
    int maxVersions = 3;
    bool wireSecure = false;
  };
  struct Range {
    Fid fid;
    std::string start;
    std::string end;
  };

  explicit Tables(StandInCluster* cluster);

  // For tests. A table is named by its fid, a tablet by a key that it holds.

  // Makes a table in a directory that exists, in place of what had that name.
  Fid AddTable(const std::string& path, const Options& options);
  Fid AddTable(const std::string& path) { return AddTable(path, Options()); }
  Fid Find(const std::string& path);  // all zeros when there is no table

  void Configure(const std::function<void(TableSettings&)>& change);
  void ChangeSchema(const Fid& table, const std::function<void(Schema&)>& change);
  void SetWireSecure(const Fid& table, bool secure);  // counts on a secure cluster only

  // These return false when there is nothing to do. A split leaves the fid with the keys below
  // `key`. A merge takes in the next tablet and retires its fid; a move gives the tablet a new fid
  // in another container.
  bool Split(const Fid& table, const std::string& key);
  bool Merge(const Fid& table, const std::string& key);
  bool MoveTablet(const Fid& table, const std::string& key);
  void Stir(std::mt19937& random);  // one of the three, somewhere

  std::shared_ptr<const Schema> SchemaOf(const Fid& table);
  std::vector<Range> TabletsOf(const Fid& table);
  StoredRows Rows(const Fid& table);  // a copy
  std::optional<std::string> Cell(const Fid& table, std::string_view key, int family,
                                  std::string_view column);  // its newest version
  std::set<std::pair<int, uint32_t>> Users(const Fid& table);

  // What follows is for the services, and for those built on them: streams, imports, the index.

  // To be set before the first call. Who sets one calls what it found there for tables that are not
  // its own.
  struct Hooks {
    // Runs for every row of a put in place of Store, and returns the row's status. A row that is
    // refused already comes with a status, and must not be stored.
    std::function<int(Visit&, const PutRequest&, const Mutation&, PutResponse&)> putRow;
    std::function<void(const Visit&, std::string_view key)> updated;  // by a conditional update
    // Whether a tablet may be cut before this key. This and the next run with the cluster's mutex.
    std::function<bool(const Table&, std::string_view key)> maySplit;
    std::function<void(const Table&)> reshaped;  // after a split, merge or move
  } hooks;

  // Serves a procedure by a function that takes the locks it needs.
  template <class Request, class Reply>
  void on(int program, int procedure, int (*function)(Tables&, const Request&, Reply&, Call&)) {
    cluster.on<Request, Reply>(program, procedure,
                               [=, this](const Request& request, Reply& reply, Call& call) {
                                 return function(*this, request, reply, call);
                               });
  }

  // Finds and locks a tablet for a call. Returns what StandInCluster::Reach does, and 116 for a fid
  // that is retired or whose table is gone. The second is for calls about rows: it also gives 84
  // for a message in the clear to a wire-secure table, and 95 during a bulk load.
  [[nodiscard]] int Enter(const Call& call, const FidMsg& tablet, const CredentialsMsg& creds,
                          Access access, Visit* visit);
  [[nodiscard]] int EnterRows(const Call& call, const FidMsg& tablet, const CredentialsMsg& creds,
                              Access access, Visit* visit);

  std::shared_ptr<const TableSettings> settings();

  // These want the cluster's mutex held, and no tablet's. The first gives 22 for what is no table.
  [[nodiscard]] int Reach(const Call& call, const FidMsg& fid, const CredentialsMsg& creds,
                          Access access, Table** table);
  [[nodiscard]] int Reach(const Call& call, const FidMsg& fid, const CredentialsMsg& creds,
                          Access access, Tablet** tablet);
  Table* NewTable(const Node& parent, const TableAttr& attr, const TableAces& aces);  // nameless
  Tablet* NewTablet(Table* table, const std::string& start, const std::string& end);
  bool Split(Tablet* tablet, std::optional<std::string> key = {});  // no key: at its middle row
  bool Merge(Tablet* tablet);
  Table& At(const Fid& table);
  Tablet* At(const Fid& table, std::string_view key);
  const TableSettings& lockedSettings() const { return *settings_; }

  StandInCluster& cluster;

  std::mutex importMutex;  // one import at a time; before all other locks
  std::set<Fid> imported;  // the files that tablets have taken
  std::atomic<uint64_t> importedRows = 0;

 private:
  Fid NextFid(Table* table);
  void Move(Tablet* tablet);
  void Reshaped(Table* table);
  void ForgetDropped();

  std::shared_ptr<const TableSettings> settings_ = std::make_shared<TableSettings>();
  std::map<Fid, std::shared_ptr<Table>> tables_;
  std::map<Fid, std::shared_ptr<Tablet>> tablets_;
};

// Makes a changed copy of a table's schema the next version, unless `change` returns an error.
// Wants the cluster's mutex held.
[[nodiscard]] int Revise(Table* table, const std::function<int(Schema&)>& change);
[[nodiscard]] int AddFamily(Schema* schema, ColumnFamilyAttr family);
std::string NewUuid();

// What one part of the table server answers.
void ServeRows(Tables* tables);
void ServeImports(Tables* tables);
void ServeTableAdmin(Tables* tables);

}  // namespace kivo::fs::standin
