// The tables of buckets, accounts and volumes.
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/objectstore/steps.h"
#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/common/trace/standard_error.h"
#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/divas3server.pb.h"

namespace kivo::fs {

using namespace objectstore;  // NOLINT: this file is a part of it

namespace {

enum class Step { kCreate, kLookUp, kAddFamily };

// Makes a table or takes it over, and gives it its family. *step is the last one tried. With a
// `directory` only the end of the path counts: what is remembered of the rest may lead elsewhere.
int EnsureTable(KivClient& client, const ObjectStore::TableSpec& table, Fid* fid, Step* step,
                const Fid* directory = nullptr) {
  TableAttr attr;
  attr.set_enablesyncput(true);
  if (table.isMeta) attr.set_ismeta(true);
  if (table.isOlt) attr.set_isolt(true);
  const TableAces aces;
  *step = Step::kCreate;
  const std::string name = directory ? table.path.substr(table.path.rfind('/') + 1) : table.path;
  int err = directory ? client.CreateTableRPC(name, *directory, nullptr, 0644, &attr, &aces, fid)
                      : apiCommonCreateTable(client, name, fid, nullptr, 0644, &attr, &aces);
  if (err == EEXIST) {
    *step = Step::kLookUp;
    err = client.LookupFid(
        name, fid, nullptr, nullptr,
        {.start = directory, .resolveLast = false, .skipCache = true, .isTable = true});
  }
  if (err != 0) return err;
  *step = Step::kAddFamily;
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_compression(FCT_OFF);
  err = apiCommonCreateColumnFamily(client, *fid, table.family, family);
  return err == EEXIST ? 0 : err;
}

// The same, with the traces of buckets.
int EnsureTableOf(const std::string& bucket, KivClient& client, const ObjectStore::TableSpec& table,
                  Fid* fid, const Fid* directory = nullptr) {
  Step step;
  const int err = EnsureTable(client, table, fid, &step, directory);
  if (err == 0) return 0;
  if (step == Step::kAddFamily) {
    KTRACE(Client, Err, "createS3Bucket %s AddColumnFamily failed: %s %d", bucket.c_str(),
           STRERROR(err), err);
  } else {
    KTRACE(Client, Err, "createS3Bucket [%s] %s failed err %s %d", bucket.c_str(),
           step == Step::kCreate ? "CreateTableFailed" : "lookup of existing table,", STRERROR(err),
           err);
  }
  return err;
}

const std::string& DefaultFamily() { return S3ServerDefaults::default_instance().defaultcfname(); }

}  // namespace

bool objectstore::HasNoObjects(KivClient& client, const Fid& directory) {
  const KivoClusterDefaults& names = KivoClusterDefaults::default_instance();
  for (const std::string& name : {names.s3oltname(), names.s3odtname(), names.s3f2oname()}) {
    Fid fid;
    const int missing = client.LookupFid(
        name, &fid, nullptr, nullptr,
        {.start = &directory, .resolveLast = false, .skipCache = true, .isTable = true});
    if (missing == ENOENT) continue;
    if (missing != 0) return false;
    InodeRef table;
    Scanner scanner;
    std::span<const ScannedRow> rows;
    if (client.OpenTableWithFid(fid, &table) != 0 ||
        scanner.Init(*table, "", "", {}, {.maxRows = 1}) != 0 || scanner.Next(1, &rows) != 0 ||
        !rows.empty()) {
      return false;
    }
  }
  return true;
}

int ObjectStore::CreateTableForS3Bucket(const std::string& bucket, const TableSpec& table,
                                        Fid* fid) {
  return EnsureTableOf(bucket, client(), table, fid);
}

int ObjectStore::createBucketTables(const std::string& parent, const std::string& bucket,
                                    BucketFids* fids) {
  const KivoClusterDefaults& names = KivoClusterDefaults::default_instance();
  const BraskDefaults& families = BraskDefaults::default_instance();
  const std::string directory = parent + "/" + bucket + "/";
  const struct {
    const char* what;
    TableSpec table;
    Fid* fid;
  } tables[] = {
      {"Olt", {directory + names.s3oltname(), families.defaultoltcfname(), true, true}, &fids->olt},
      {"Odt", {directory + names.s3odtname(), families.defaults3cfname()}, &fids->odt},
      {"F2O", {directory + names.s3f2oname(), families.defaults3cfname(), true}, &fids->f2o},
  };
  for (const auto& [what, table, fid] : tables) {
    if (int err = EnsureTableOf(bucket, client(), table, fid, &fids->directory)) {
      KTRACE(Client, Err, "%sTable create failed %s %d", what, bucket.c_str(), err);
      return err;
    }
  }
  return 0;
}

int ObjectStore::CheckAndCreateVolBucketTable(const std::string& volMountPath) {
  const std::string& name = KivoClusterS3Defaults::default_instance().bucketstable();
  const TableSpec table{volMountPath + "/" + name, DefaultFamily()};
  Fid fid;
  InodeRef found;
  int family;
  if (client().LookupFid(table.path, &fid) == 0 && client().OpenTableWithFid(fid, &found) == 0 &&
      found->GetFamilyId(table.family, &family) == 0) {
    return 0;
  }
  return CreateTableForS3Bucket(name, table, &fid);
}

int ObjectStore::createDBTable(const TableSpec& table, Fid* fid) {
  Step step;
  const int err = EnsureTable(client(), table, fid, &step);
  if (err != 0 && step != Step::kLookUp) {
    KTRACE(Client, Err, "%s, path:%s, err:%d",
           step == Step::kCreate ? "table create failed" : "failure while creating colummn family",
           table.path.c_str(), err);
  }
  return err;
}

int ObjectStore::createAccountDbTables(int accountId, const std::string& metaPath) {
  constexpr struct {
    const char* name;
    const char* heading;
  } kTables[] = {
      {"user", "user table path :"},      {"username_id", "user name table path:"},
      {"policies", "policy table path:"}, {"policyname_id", "policy name table path:"},
      {"groups", "group table path:"},    {"groupname_id", "group bame table path:"},
      {"role", "role table path:"},       {"BucketListTable", "bucket list table:"},
  };
  for (const auto& [name, heading] : kTables) {
    const TableSpec table{metaPath + "/" + name, DefaultFamily(), /*isMeta=*/true};
    Fid fid;
    const int err = createDBTable(table, &fid);
    PrintError("%s%s\n", heading, table.path.c_str());
    if (err != 0) {
      KTRACE(Client, Err, "unable to create db table:%s under account create", table.path.c_str());
      return err;
    }
    KTRACE(Client, Debug, "Account Create: %s table created accId: %d", name, accountId);
  }
  return 0;
}

int ObjectStore::createEventTable(const std::string& path, std::string* error) {
  Fid fid;
  Step step;
  const int err = EnsureTable(
      client(), {path, BraskDefaults::default_instance().fideventdbcfname()}, &fid, &step);
  if (err == 0) {
    KTRACE(Client, Info, "Created QUON event DB at path=%s", path.c_str());
    return 0;
  }
  if (step == Step::kLookUp) {
    return Fail(err, error, "Lookup of existing table %s failed, err %s(%d)", path.c_str(),
                STRERROR(err), err);
  }
  return Fail(err, error, "%s failed for %s, err %s(%d)",
              step == Step::kCreate ? "CreateTable" : "AddColumnFamily", path.c_str(),
              STRERROR(err), err);
}

int ObjectStore::createQuonEventDB(const std::string& volumeName, std::string* error) {
  const diva::VolumeLookupResponse found = getVolumeProperties(volumeName, error);
  if (found.status() != 0) return found.status();
  const diva::VolumeProperties& volume = found.volinfo().volproperties();
  if (!volume.tierprops().has_tierid()) {
    return Fail(EINVAL, error, "Volume %s has no tierId", volumeName.c_str());
  }
  const uint32_t id = volume.volumeid();
  const std::string tier = getTierMetaMountPath(volume.tierprops().tierid(), error);
  if (tier.empty()) {
    KTRACE(Client, Err, "createQuonEventDB: getTierMetaMountPath failed for volumeId=%u: %s", id,
           error->c_str());
    return EINVAL;
  }
  const std::string directory = tier + "/" + std::to_string(id);
  const std::string path = directory + "/" + BraskDefaults::default_instance().fideventdbname();
  if (path.size() >= PATH_MAX) {
    return Fail(EINVAL, error, "createQuonEventDB: path length exceeded for volumeId %u", id);
  }
  Fid fid;
  const int err =
      client().TraverseAndCreateDirs(directory, "", {}, /*createIntermediate=*/true, &fid);
  if (err != 0 && err != EEXIST) {
    return Fail(err, error, "Failed to create directory %s, err %s(%d)", directory.c_str(),
                STRERROR(err), err);
  }
  return createEventTable(path, error);
}

}  // namespace kivo::fs
