// A small cluster for tests, demos and benchmarks: location service, file servers and
// host-statistics service, each on a loopback port of its own, over one tree of files in memory.
//
//   StandInCluster cluster;
//   KivoHome home({&cluster});          // before the library reads its environment
//   cluster.Inject(FileServerProgramId, FileWriteProc, Fault::Drop());
//
// As Procedures it holds what all its servers answer; faults of one server go to server(i).
#pragma once

#include <optional>

#include "testing/cluster/callers.h"
#include "testing/cluster/file_tree.h"
#include "testing/cluster/habits.h"
#include "testing/scripted_peer.h"

namespace kivo::fs {
class CredentialsMsg;
}

namespace kivo::fs::diva {
class ContainerInfo;
}

namespace kivo::fs::standin {

inline constexpr int kFileServers = 28;  // their program

enum Access { kReads, kChanges };

class Streams;
class Daemons;
class Tables;
class Tier;

class StandInCluster : public Procedures {
 public:
  struct Options {
    std::string name = "standin";
    int servers = 1;    // file servers
    int divas = 1;      // servers of the location service
    int divaPorts = 1;  // of each of these
    int replicas = 1;   // file servers that hold each container
    uint64_t chunkSize = 256 << 20;
    bool dataInPrimaryFid = true;          // the first 64 KiB of a file
    int compressor = 0;                    // what files ask their writers for; 0: no compression
    bool spreadDirectories = false;        // new directories take turns among the containers
    std::vector<std::string> others = {};  // clusters that /kivo links to, beside this one
    std::string serverKey = {};            // makes the cluster a secure one
    bool isOutside = false;  // clients are: the addresses within the cluster's network lead nowhere
    bool rdma = false;       // the file servers have RDMA; call EnterRdmaNetwork first
  };

  StandInCluster() : StandInCluster(Options()) {}
  explicit StandInCluster(Options options);
  ~StandInCluster() override;

  const Options& options() const { return options_; }
  ScriptedPeer& server(int i) { return *servers_[i]; }
  ScriptedPeer& diva(int i, int port = 0) { return *divas_[i * options_.divaPorts + port]; }
  Callers& callers() { return callers_; }
  Tables& tables() { return *tables_; }     // testing/cluster/tables/tables.h
  Daemons& daemons() { return *daemons_; }  // testing/cluster/daemons.h
  Streams& streams() { return *streams_; }  // testing/cluster/streams/streams.h
  Tier& tier() { return *tier_; }           // testing/cluster/tier.h

  // For benchmarks: the process keeps the memory it frees. New pages can cost more than the wire
  // does, so write a file once before measuring how fast it is written.
  static void KeepFreedMemory();

  // A new volume, reached by a volume link at `path`, whose directory exists.
  void AddVolume(const std::string& name, const std::string& path);
  // One that is not mounted. Returns its number.
  int MakeVolume(const std::string& name);

  // A new security policy, and its id. One that is refused can't be given to files.
  uint32_t AddPolicy(const std::string& name, bool isRefused = false);

  // Gives a container to other servers, the first its master. 2049 holds the root directory.
  void MoveContainer(uint32_t cid, std::vector<int> servers);

  // The contents of a file; nothing when there is none. Follows volume links, no symbolic ones.
  std::optional<std::string> Contents(const std::string& path);

  // Puts so many empty files into a directory.
  void Fill(const Fid& directory, int files);

  // The bytes of reads and writes by the way they took, and the reads that a client sent again
  // because it found them damaged.
  struct Traffic {
    std::atomic<uint64_t> byTcp, byRdma, checksumRetries;
  } traffic = {};

  Habits habits;

  // What follows is for the services. The mutex guards it all.
  struct Container {
    uint32_t cid;
    int volume;
    std::vector<int> servers;  // the first is the master
  };
  struct Volume {
    int id;
    std::string name;
    Fid mount;                   // the volume link that leads to it
    std::vector<uint32_t> cids;  // the first holds the root directory
    uint64_t quotaMb = 0;        // 0: none
  };
  struct Policy {
    std::string name;
    bool isRefused;
  };
  struct Snapshot {
    uint32_t cid;  // the first of its volume
    std::string name;
    uint64_t verifier;
    bool inProgress;
  };

  std::mutex mutex;
  FileTree tree;
  std::map<uint32_t, Container> containers;
  std::map<int, Volume> volumes;
  std::map<std::string, std::vector<int>> users;  // whom no host knows: the uid, then the groups
  std::map<std::string, std::vector<int>> renumbered;  // users of this host with other ids here
  std::map<std::string, int> groups;                   // the same
  std::map<uint32_t, Policy> policies;
  std::map<uint32_t, std::vector<uint32_t>> composites;  // lists of policies
  std::map<uint32_t, Snapshot> snapshots;                // by id, which is their container's too
  uint32_t lastSnapshot = 256'000'048;
  int snapshotsToStall = 0;  // so many of the next ones never get finished

  // Serves a procedure of the file servers by a function that takes the mutex itself.
  template <class Request, class Reply>
  void onCall(int procedure, int (*function)(StandInCluster&, const Request&, Reply&, Call&)) {
    on<Request, Reply>(kFileServers, procedure,
                       [=, this](const Request& request, Reply& reply, Call& call) {
                         return function(*this, request, reply, call);
                       });
  }

  // The functions of these run with the mutex held. onNode and onContainer are for what file
  // servers answer about the node or the container that a field of the request names; with `chunks`
  // the fid may be that of one of a file's chunks.
  template <class Request, class Reply>
  void onLocked(int program, int procedure,
                int (*function)(StandInCluster&, const Request&, Reply&)) {
    on<Request, Reply>(program, procedure, [=, this](const Request& request, Reply& reply, Call&) {
      std::lock_guard lock(mutex);
      return function(*this, request, reply);
    });
  }
  template <class Request, class Reply>
  void onNode(int procedure, const FidMsg& (Request::*fid)() const, Access access,
              int (*function)(StandInCluster&, Node*, const Request&, Reply&),
              bool chunks = false) {
    on<Request, Reply>(
        kFileServers, procedure, [=, this](const Request& request, Reply& reply, Call& call) {
          std::lock_guard lock(mutex);
          Node* node;
          int64_t chunk;
          const int err = Reach(call, (request.*fid)(), access, &node, chunks ? &chunk : nullptr);
          return err ? err : function(*this, node, request, reply);
        });
  }

  template <class Request, class Reply>
  void onContainer(int procedure, uint32_t (Request::*cid)() const, Access access,
                   int (*function)(StandInCluster&, const Request&, Reply&)) {
    on<Request, Reply>(kFileServers, procedure,
                       [=, this](const Request& request, Reply& reply, Call& call) {
                         std::lock_guard lock(mutex);
                         const int err = Reach(call, (request.*cid)(), access);
                         return err ? err : function(*this, request, reply);
                       });
  }

  uint64_t capacityMb() const;
  // Whether there is room for so many bytes more.
  bool HasRoom(uint64_t bytes) const;

  Node* Walk(const std::string& path);
  // By its number, or else its name. Null when there is none.
  Volume* FindVolume(int id, const std::string& name);
  bool IsClusterRoot(const Volume& volume) const { return volume.id == volumes.begin()->first; }
  bool IsMounted(const Volume& volume) { return IsClusterRoot(volume) || tree.Find(volume.mount); }

  // Whether the server that was asked may answer for a container. Returns 19 when it does not hold
  // it, 3 when it is to change it and is not the master. The second finds a node, too.
  [[nodiscard]] int Reach(const Call& call, uint32_t cid, Access access);
  [[nodiscard]] int Reach(const Call& call, const FidMsg& fid, Access access, Node** node,
                          int64_t* chunk = nullptr);
  void Describe(const Container& container, diva::ContainerInfo* info);

 private:
  int NewVolume(const std::string& name);
  int Judge(const Call& call, const CredentialsMsg* creds) override {
    return callers_.Judge(call, creds);
  }

  const Options options_;
  Callers callers_{options_.serverKey};
  std::unique_ptr<Tables> tables_;
  std::unique_ptr<Daemons> daemons_;
  std::unique_ptr<Streams> streams_;
  std::unique_ptr<Tier> tier_;
  std::vector<std::unique_ptr<ScriptedPeer>> servers_;
  std::vector<std::unique_ptr<ScriptedPeer>> divas_;
};

// Whether the caller may make this entry: 0, or the status that refuses it.
[[nodiscard]] int MayCreate(StandInCluster& c, const Node& parent, const std::string& name,
                            const CredentialsMsg& creds);

// What one part of the cluster answers.
void ServeNamespace(StandInCluster* cluster);
void ServeKvStores(StandInCluster* cluster);
void ServeData(StandInCluster* cluster);
void ServeLocations(StandInCluster* cluster);
void ServeAccess(StandInCluster* cluster);
void ServeSnapshots(StandInCluster* cluster);

}  // namespace kivo::fs::standin
