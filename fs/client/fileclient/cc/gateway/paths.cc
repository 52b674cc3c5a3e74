// What the host does by name: paths, buckets and accounts.
#include <cstring>

#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/gateway/call.h"
#include "fs/client/fileclient/cc/gateway/entries.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/divas3server.pb.h"

namespace kivo::fs::gateway {
namespace {

uint32_t TypeWord(const KivClntFileAttr& attr) { return attr.fileType << 16 | attr.filesubType; }

Where ByPath(uint64_t fs, const char* path, const CredentialsMsg* creds) {
  return {ClientOf(fs), GetYormCpuQid(std::hash<std::string_view>()(path)), creds,
          /*endOnExecutor=*/true};
}

// Administration takes seconds, and commands on other nodes.
void RunAdministrator(const AsyncTask& task) {
  static auto& administrators = *new LateCrew("Administrator");
  administrators.Run(task, 5);
}

// Runs work(KivClient&, std::string* error).
template <class Work>
void Administer(Slab* slab, uint64_t fs, char** errorText, Completion host, Work work,
                Here here = Here::current()) {
  constexpr size_t kRoom = 512;
  auto text = std::make_unique<char[]>(kRoom);
  if (errorText) *errorText = text.get();
  auto administer = [=, text = std::move(text)] {
    std::string error;
    const int status = work(ClientOf(fs), &error);
    error.copy(text.get(), kRoom - 1);
    return status;
  };
  RunAside(&RunAdministrator, slab, host, std::move(administer), here);
}

}  // namespace

void FileStat(uint64_t fs, const char* path, uint64_t* lblocks, uint64_t* nblocks, uint64_t* mtime,
              uint64_t* size, uint32_t* itype, GniFid* retFid, const GniCreds* given,
              CallbackFunc cb, void* arg) {
  std::shared_ptr<const CredentialsMsg> creds;
  if (!path || CreateCredentials(given, &creds) != 0) return cb(arg, EINVAL);
  if (fs == 0) return cb(arg, ENOENT);
  Start(slabs.fileStatWASlab_, ByPath(fs, path, creds.get()), {cb, arg},
        [=, name = std::string(path)](Op& op) -> Task<int> {
          Fid fid;
          KivClntFileAttr attr;
          std::string trail;
          const int err = co_await ops::LookupFid(op, name, &fid, &attr, &trail);
          if (err != 0) {
            KTRACE(Client, Debug, ">DoFileStatByPath: path %s err %d", name.c_str(), err);
            co_return err;
          }
          *mtime = attr.mtime;
          *lblocks = attr.lblocks;
          *nblocks = attr.nblocks;
          *size = attr.fileSize;
          *itype = TypeWord(attr);
          if (retFid) *retFid = ForHost(fid);
          co_return 0;
        });
}

void PathWalk(uint64_t fs, const char* path, int resolveLast, int isTable, int skipCache,
              int abortAtS3Bucket, GniPathWalkResultWA* result, const GniCreds* given,
              CallbackFunc cb, void* arg) {
  std::shared_ptr<const CredentialsMsg> creds;
  if (!path || CreateCredentials(given, &creds) != 0) return cb(arg, EINVAL);
  const LookupOptions options{.resolveLast = resolveLast != 0,
                              .skipCache = skipCache != 0,
                              .abortAtS3Bucket = abortAtS3Bucket != 0,
                              .isTable = isTable != 0};
  Start(slabs.pathWalkWASlab_, ByPath(fs, path, creds.get()), {cb, arg},
        [=, name = std::string(path), trail = std::string()](Op& op) mutable -> Task<int> {
          Fid fid;
          KivClntFileAttr attr;
          const int err = co_await ops::LookupFid(op, name, &fid, &attr, &trail, options);
          if (!trail.empty()) result->trailpath = trail.data();
          if (fid.cid != 0) result->fid = ForHost(fid);
          result->itype = TypeWord(attr);
          result->lblocks = attr.lblocks;
          result->nblocks = attr.nblocks;
          result->mtime = attr.mtime;
          result->fileSize = attr.fileSize;
          co_return err;
        });
}

void GetPathFromFid(uint64_t fs, const GniFid* fid, GniGetPathFromFidWA* result, CallbackFunc cb,
                    void* arg) {
  if (!fid) return cb(arg, EINVAL);
  Find(slabs.getPathFromFidWASlab_, {cb, arg},
       [=, file = FidOf(*fid), path = std::string()]() mutable {
         const int err = kivo::fs::GetPathFromFid(LeaseOf(ClientOf(fs)), file, &path);
         result->path = err == 0 ? path.data() : nullptr;
         return err;
       });
}

void InvalClntCaches(uint64_t fs, const char* name, int, const char* path, int pathLen,
                     const GniFid* bucketFid, const GniFid* parentFid) {
  if (!name || !path || pathLen < 0 || !bucketFid || !parentFid) return;
  KivClient& client = ClientOf(fs);
  const Fid bucket = FidOf(*bucketFid), parent = FidOf(*parentFid);
  const std::string directory(path, strnlen(path, pathLen));
  const KivoClusterDefaults& names = KivoClusterDefaults::default_instance();
  client.DeletePathFromCache(path);
  client.RemovePathFromDirentCache(name, &parent);
  for (const std::string& table : {names.s3oltname(), names.s3odtname(), names.s3f2oname()}) {
    client.DeletePathFromCache(directory + "/" + table);
    client.RemovePathFromDirentCache(table, &bucket);
  }
}

void CreateS3Bucket(uint64_t fs, const char* parent, const char* name, const char* domain,
                    const char* account, uint32_t accountId, bool worm, uint64_t ownerUid,
                    const bool* isStorageOptimizedEC, char** errorText, CallbackFunc cb,
                    void* arg) {
  if (fs == 0 || !name || !domain || !account) return cb(arg, EINVAL);
  NewBucket bucket{parent ? parent : "",        name, domain,  account,
                   static_cast<int>(accountId), worm, ownerUid};
  if (isStorageOptimizedEC) bucket.isStorageOptimizedEC = *isStorageOptimizedEC;
  Administer(slabs.createBucketWASlab_, fs, errorText, {cb, arg},
             [bucket](KivClient& client, std::string* error) {
               return client.createS3Bucket(bucket, error);
             });
}

void RemoveS3Bucket(uint64_t fs, const char* name, const char* domain, char** errorText,
                    CallbackFunc cb, void* arg) {
  if (fs == 0 || !name || !domain) return cb(arg, EINVAL);
  Administer(slabs.removeBucketWASlab_, fs, errorText, {cb, arg},
             [name = std::string(name), domain = std::string(domain)](KivClient& client,
                                                                      std::string* error) {
               return client.removeS3Bucket(name, domain, error);
             });
}

void CreateS3Account(uint64_t fs, const char* domain, const char* name, const void* bytes,
                     int length, char** errorText, CallbackFunc cb, void* arg) {
  S3AccountProperties properties;
  if (fs == 0 || !domain || !name || !bytes || length < 0 ||
      !properties.ParseFromArray(bytes, length)) {
    return cb(arg, EINVAL);
  }
  Administer(slabs.createAccountWASlab_, fs, errorText, {cb, arg},
             [name = std::string(name), domain = std::string(domain), properties](
                 KivClient& client, std::string* error) {
               return client.createS3Account(domain, name, properties, error);
             });
}

void DeleteS3Account(uint64_t fs, const char* domain, const char* name, char** errorText,
                     CallbackFunc cb, void* arg) {
  if (fs == 0 || !domain || !name) return cb(arg, EINVAL);
  Administer(slabs.deleteAccountWASlab_, fs, errorText, {cb, arg},
             [name = std::string(name), domain = std::string(domain)](KivClient& client,
                                                                      std::string* error) {
               return client.deleteS3Account(domain, name, error);
             });
}

}  // namespace kivo::fs::gateway
