// Accounts and buckets of the object store.
//
// An account is a root volume with eight tables, a bucket a directory with three. All of this
// waits for the cluster, and nothing is undone after a failure: repeating a creation, or the
// deletion of an account, finishes it. Results are error numbers or an ExecCmdStatus. `error` gets
// a text of up to 199 characters for most failures, and else stays as it is.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/fid.h"

namespace kivo::fs {

class S3AccountProperties;
class S3BucketCreateFinishRequest;
class S3BucketCreateFinishResponse;
class S3LookupBucketResponse;
struct DivaPrecondition;
namespace diva {
class AeObjectStoreProperties;
class TierLookupResponse;
class VolumeLookupResponse;
}  // namespace diva

struct NewBucket {
  std::string parent;  // its directory's; empty: the location service chooses
  std::string name;
  std::string domain;
  std::string account;
  int accountId = 0;
  bool worm = false;  // objects are written once
  uint64_t ownerUid = 0;
  std::optional<bool> isStorageOptimizedEC = {};  // erasure-coded as it is written, or later
};

struct BucketFids {
  Fid directory;
  Fid olt;  // where its objects are,
  Fid odt;  // their data,
  Fid f2o;  // and which of them a file belongs to
};

struct NewVolume {
  std::string name;
  std::string path;
  int accountId = 0;
  bool isAccountRoot = false;
  bool needsWorm = false;
  bool isInlineEc = false;
};

class ObjectStore : public Capability<ObjectStore> {
 public:
  // ---- Buckets (buckets.cc)

  static bool isBucketNameValid(std::string_view name, std::string* error);
  static bool isValidIPAddress(const char* text);  // a numeric one

  // EEXIST for a bucket that exists, and for a name that something else in the parent has.
  [[nodiscard]] int createS3Bucket(const NewBucket& bucket, std::string* error);
  // With all that is in it. The cluster forgets it first, so what a failure leaves, stays.
  [[nodiscard]] int removeS3Bucket(const std::string& name, const std::string& domain,
                                   std::string* error);

  // Where a bucket belongs. Makes the volume, if the location service wants a new one.
  [[nodiscard]] int GetParentLocation(const NewBucket& bucket, std::string* parent,
                                      bool* isInlineEC, std::string* error);
  // 0 when there is a reply, whatever its status.
  [[nodiscard]] int lookupBucket(const std::string& domain, const std::string& name,
                                 S3LookupBucketResponse* reply);
  // `condition` sees to it that the name is still that of the bucket which is meant.
  [[nodiscard]] int sendBucketDeleteToDiva(const std::string& domain, const std::string& account,
                                           const std::string& name, DivaPrecondition* condition);
  // Has the parent's file server register the bucket.
  [[nodiscard]] int sendBucketCreateFinish(const NewBucket& bucket, const Fid& parent,
                                           const BucketFids& fids, bool isInlineEC,
                                           S3BucketCreateFinishResponse* reply);

  // ---- Accounts (accounts.cc)

  [[nodiscard]] int createS3Account(const std::string& domain, const std::string& name,
                                    const S3AccountProperties& properties, std::string* error);
  // With all its volumes, the root volume last.
  [[nodiscard]] int deleteS3Account(const std::string& domain, const std::string& name,
                                    std::string* error);

  [[nodiscard]] int createAccountMetaInfrastructure(const std::string& domain,
                                                    const std::string& name, int accountId,
                                                    const diva::AeObjectStoreProperties& volumes);
  [[nodiscard]] int confirmS3AccountCreate(const std::string& domain, const std::string& name);

  // ---- Tables (tables.cc). What is there already is taken over, and gets what it lacks.

  [[nodiscard]] int createBucketTables(const std::string& parent, const std::string& bucket,
                                       BucketFids* fids);
  [[nodiscard]] int CheckAndCreateVolBucketTable(const std::string& volMountPath);
  [[nodiscard]] int createAccountDbTables(int accountId, const std::string& metaPath);
  // Of an erasure-coded volume. It lies in the meta volume of that volume's tier.
  [[nodiscard]] int createQuonEventDB(const std::string& volumeName, std::string* error);

  struct TableSpec {
    std::string path;
    std::string family;  // its only one
    bool isMeta = false;
    bool isOlt = false;
  };
  [[nodiscard]] int CreateTableForS3Bucket(const std::string& bucket, const TableSpec& table,
                                           Fid* fid);
  [[nodiscard]] int createDBTable(const TableSpec& table, Fid* fid);
  [[nodiscard]] int createEventTable(const std::string& path, std::string* error);

  // ---- Volumes (volume_commands.cc), which a node makes and removes on command. EINVAL for a
  // name or property that could change what the command does.

  [[nodiscard]] static int FillCreateCommandRequest(const NewVolume& volume,
                                                    const diva::AeObjectStoreProperties& properties,
                                                    std::string* args);
  // Sees to it that the volume exists and is mounted at its path.
  [[nodiscard]] int volumeCreate(const std::string& args, const NewVolume& volume,
                                 std::string* error);
  [[nodiscard]] int removeVolume(const std::string& name, std::string* error);

  // The status of these replies is also that of a request that failed.
  diva::VolumeLookupResponse getVolumeProperties(const std::string& volumeName, std::string* error);
  diva::TierLookupResponse getTierProperties(uint32_t tierId, std::string* error);
  // Empty when it is not known.
  std::string getTierMetaMountPath(uint32_t tierId, std::string* error);
};

}  // namespace kivo::fs
