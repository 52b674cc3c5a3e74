// Replication in a caller's hands. One class is the caller's descriptor of a replica, an entry of a
// listing, and the job of each operation.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tableapi/admin.h"
#include "fs/proto/dbserver.pb.h"
#include "include/kivo/pelq_repl.h"

namespace kivo::fs {

enum class PELQ_REPL_OP_TYPE {
  REPLICA_ADD,
  UPSTREAM_ADD,
  REPLICA_REMOVE,
  UPSTREAM_REMOVE,
  REPLICA_PAUSE,
  REPLICA_RESUME,
  REPLICA_EDIT,
  REPLICA_LIST,
  UPSTREAM_LIST,
  SETUP_AUTO,
};

// "/kivo/c1/t" is "/t" of the cluster "c1"; other paths are the default cluster's. -1 when there is
// no cluster, or nothing behind it.
[[nodiscard]] int pelq_set_cluster_table(StringRef rawpath, std::string* cluster,
                                         std::string* path);
// Opens a table of any cluster, for a user and outside of all caches of connections.
[[nodiscard]] int pelq_set_client_inode(const std::string& cluster, const std::string& path,
                                        const UserRef& user, ClientLease* client, InodeRef* inode);

// The compressions that both the interface and the servers know.
inline constexpr std::pair<hb_compression_type_t, FileCompressionType> kReplCompressions[] = {
    {off, FCT_OFF}, {lzf, FCT_LZF}, {lz4, FCT_LZ4}, {zlib, FCT_ZLIB}};

// The paths are the caller's.
struct KivoDBReplParam {
  const char* table = nullptr;
  const char* replica = nullptr;
  const char* newreplica = nullptr;
  std::optional<bool> pause = {};
  std::optional<bool> sync = {};
  std::optional<bool> throttle = {};
  std::optional<bool> encrpt = {};
  std::optional<int32_t> compress = {};  // a hb_compression_type_t, or whatever was given
  bool multimaster = false;
  bool ereplica = false;
  bool refreshnow = false;
  bool allowAllCf = false;
  // Qualifiers by family; a family without any is meant as a whole.
  std::map<std::string, std::set<std::string>> cfmap = {};
};

// The table that was listed, and for whom.
struct ListedTable {
  bool uflag = false;  // its upstreams, and not its replicas
  std::string cluster;
  std::string tbl;
  UserRef user;
};

// What a listing's iterator points at.
struct TableListResponse : ListedTable {
  TableReplicaListResponse rlistResp;
  TableUpstreamListResponse ulistResp;
  int iter = 0;
};

struct FamQual {
  std::string family;
  std::optional<std::string> qualifier;
};

// An entry of a listing, and what the getters have lent of any descriptor.
struct TableDesc : ListedTable {
  TableReplicaDesc desc;
  TableReplicaStatus status;
  TableUpstreamDesc udesc;

  std::vector<FamQual> cfList;
  std::vector<hb_repl_column_t> cfhList;  // ends with a null once it is made
  std::string table;
  char uuid[40] = {};
};

// For one thread at a time: while `isInq`, the pool's.
class KivoDBReplHandle final : public KivoDBHandle {
 public:
  // Calls the caller. The iterator is null unless a listing was asked for.
  using Completion = std::function<void(int err, hb_repl_desc_iter_t iter)>;

  KivoDBReplHandle() : KivoDBHandle(PELQ_HANDLE_TYPE::OP) {}

  // ENOBUFS, or it will run. Unless it is the caller's descriptor, it then deletes itself.
  [[nodiscard]] int Start(KivoDBAdminHandle* admin, PELQ_REPL_OP_TYPE type, Completion cb);
  void doWork() override;

  KivoDBReplParam param;
  std::atomic<bool> isInq = false;
  bool gFlag = false;  // it came from a listing
  TableDesc tdc;

 private:
  KivoDBAdminHandle* pelqAdmin_ = nullptr;
  PELQ_REPL_OP_TYPE replType_ = {};
  Completion cb_;
};

}  // namespace kivo::fs

namespace kivo::db {

KIVO_EXPORT int32_t pelq_repl_set_refreshnow(void* desc, bool refresh);

}  // namespace kivo::db
