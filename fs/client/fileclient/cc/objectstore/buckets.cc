// Buckets: their names, where they belong, and how they come and go.
#include <random>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/objectstore/steps.h"
#include "fs/common/net/ipaddr.h"
#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

using namespace objectstore;  // NOLINT: this file is a part of it

namespace {

const char* FaultOfName(std::string_view name) {
  if (name.empty() || name.size() > 4095) return "check bucketname length";
  if (name.starts_with("kivo.")) return "pattern reserved for kivo internal volumes";
  if (name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789.-") != name.npos ||
      name == "." || name == "..") {
    return "Allowed chars:[a-z0-9.-]";
  }
  if (ObjectStore::isValidIPAddress(std::string(name).c_str())) return "IPAddress not allowed";
  return nullptr;
}

bool IsBucket(const KivClntFileAttr& attr) {
  return attr.fileType == FTDirectory && attr.filesubType == FSTDirS3Bucket;
}

// Asks the file server, and follows no link.
int LookUpEntry(KivClient& client, const Fid& parent, const std::string& name, Fid* fid,
                KivClntFileAttr* attr = nullptr) {
  return client.LookupFid(name, fid, attr, nullptr,
                          {.start = &parent, .resolveLast = false, .skipCache = true});
}

// One that an earlier try has left will do, but nothing else: removing a bucket empties it.
int MakeDirectory(KivClient& client, const std::string& parentPath, const std::string& name,
                  Fid* parent, Fid* directory, bool* isNew) {
  const MkdirOptions options{.chunkSize = 256 << 20};
  int err = client.TraverseAndCreateDirs(parentPath, "", options, true, parent);
  if (err != 0) return err;
  Fid made;
  err = client.Mkdir(*parent, name, {.chunkSize = options.chunkSize, .isBucketDir = true}, &made);
  if (err != 0 && err != EEXIST) return err;
  const bool isMade = err == 0;
  KivClntFileAttr attr;  // Mkdir is content with a link
  err = LookUpEntry(client, *parent, name, directory, &attr);
  *isNew = isMade && *directory == made;  // else a removal has put another one back
  return err != 0 ? err : IsBucket(attr) ? 0 : EEXIST;
}

// 0 if the bucket of that name is the one in this directory, ENOENT if there is none or another.
int CheckRegistered(KivClient& client, const std::string& domain, const std::string& name,
                    const Fid& directory) {
  S3LookupBucketResponse known;
  if (int err = client.lookupBucket(domain, name, &known)) return err;
  if (known.status() != 0) return known.status();
  return Fid(known.bucketprops().bucketdirfid()) == directory ? 0 : ENOENT;
}

// One removal of a bucket, up to the only step that ends a bucket: the location service forgets it.
// From then on the name may be the next bucket's. So the directory is moved aside before that step,
// and emptied after it.
// - Each removal moves it to a name that was never used. Whoever has moved it last has it: another
//   removal can't put it back, and no request that is late or repeated finds it.
// - A removal that fails puts it back where it was. It does not if a request to forget it has no
//   answer, which may have been carried out, or will be.
// What breaks off before that step leaves a living bucket, which the next removal takes over; what
// breaks off after it, a directory in nobody's way. Where the server refuses to move buckets, the
// directory keeps its name all the time.
class Removal {
 public:
  Removal(KivClient& client, const std::string& domain, const std::string& name,
          const S3BucketProperties& bucket, const Fid& parent)
      : client_(client),
        domain_(domain),
        name_(name),
        account_(bucket.accountname()),
        bucket_(bucket.bucketdirfid()),
        parent_(parent) {}

  // Moves the bucket aside. Another removal that has it gets two seconds to finish. ENOENT if there
  // is no such bucket any more.
  int Take() {
    for (int tries = 0; tries < 50; ++tries) {
      const int err = TryToTake();
      if (err == 0) return 0;
      if (int ended = CheckRegistered(client_, domain_, name_, bucket_)) return ended;
      if (err != EBUSY) return err;
      SleepFor(std::chrono::milliseconds(200));
    }
    return EBUSY;
  }

  // ENOENT if it was forgotten or renamed by others. The service knows buckets by their names, and
  // this one's may be the next bucket's before the request is repeated: so each try begins with a
  // look.
  int Forget() {
    DivaPrecondition isStillIt{[&] { return CheckRegistered(client_, domain_, name_, bucket_); }};
    const int err = client_.sendBucketDeleteToDiva(domain_, account_, name_, &isStillIt);
    if (err == ENOENT && isStillIt.isOpen) return 0;
    if (err != 0 && !isStillIt.isOpen) PutBack();
    return err;
  }

  // Removes its directory, once that is empty. Another removal may have moved it meanwhile.
  int End() {
    int err = client_.Rmdir(parent_, entry_);
    for (int tries = 0; err == ENOENT && tries < 5; ++tries) {
      if (Find(&entry_) != 0) return 0;
      err = client_.Rmdir(parent_, entry_);
    }
    return err;
  }

 private:
  // EBUSY while another removal has the bucket, or when others were faster.
  int TryToTake() {
    std::string now;
    int err = Find(&now);
    if (err != 0) return err;
    if (now != std::exchange(from_, now)) patience_ = 10;
    if (now.starts_with(prefix_) && patience_-- > 0) return EBUSY;

    entry_ = prefix_ + "." + bucket_.Text() + "." + std::to_string(std::random_device()());
    const int refusal = client_.Rename(parent_, parent_, now, entry_, bucket_);
    err = CheckEntry(entry_);
    if (err == 0) return 0;
    PutBack();  // what has moved is the next bucket
    entry_ = now;
    if (err != ENOENT) return err;
    return refusal != 0 && refusal != ENOENT && CheckEntry(now) == 0 ? 0 : EBUSY;
  }

  void PutBack() {
    if (entry_ != from_) (void)client_.Rename(parent_, parent_, entry_, from_);
  }

  // The name of its directory.
  int Find(std::string* entry) {
    *entry = name_;
    int err = CheckEntry(name_);
    if (err != ENOENT) return err;
    err = client_.GetMountPath(bucket_, entry, {.useCache = false});
    entry->erase(0, entry->rfind('/') + 1);
    return err;
  }

  // 0 if it is the bucket's, ENOENT if it is another's or nobody's.
  int CheckEntry(const std::string& entry) {
    Fid found;
    const int err = LookUpEntry(client_, parent_, entry, &found);
    return err != 0 ? err : found == bucket_ ? 0 : ENOENT;
  }

  KivClient& client_;
  const std::string domain_, name_, account_;
  const Fid bucket_, parent_;
  const std::string& prefix_ = BraskDefaults::default_instance().bucketdeleterenameprefix();
  std::string from_, entry_;  // its name before, and now
  int patience_ = 0;          // with the removal that has moved it to from_
};

}  // namespace

bool ObjectStore::isValidIPAddress(const char* text) {
  return text && IpAddr().parseString(text, /*skipParseHostName=*/true);
}

bool ObjectStore::isBucketNameValid(std::string_view name, std::string* error) {
  const char* fault = FaultOfName(name);
  if (fault) Tell(error, "InvalidName, %s", fault);
  return !fault;
}

int ObjectStore::lookupBucket(const std::string& domain, const std::string& name,
                              S3LookupBucketResponse* reply) {
  S3LookupBucketRequest request;
  request.set_domainname(domain);
  request.set_bucketname(name);
  const int err =
      AskDiva(client(), DivaS3ServerProgramId, S3LookupBucketProc, kAnyDiva, request, reply);
  if (const int code = err != 0 ? err : reply->status()) {
    KTRACE(Client, Err, "S3LookupBucketProc failed for bucket %s, error %s(%d)", name.c_str(),
           STRERROR(code), code);
  }
  return err;
}

int ObjectStore::sendBucketDeleteToDiva(const std::string& domain, const std::string& account,
                                        const std::string& name, DivaPrecondition* condition) {
  S3RemoveBucketRequest request;
  S3RemoveBucketResponse reply;
  request.set_domainname(domain);
  request.set_accountname(account);
  request.set_bucketname(name);
  DivaPolicy policy = PlainDivaPolicy(DivaS3ServerProgramId, S3RemoveBucketProc, kAnyDiva);
  policy.precondition = condition;
  int err = AskDiva(client(), policy, request, &reply);
  if (err == 0) err = reply.status();
  if (err != 0) {
    KTRACE(Client, Err, "S3RemoveBucketProc failed, bucket:%s, err:%s(%d)", name.c_str(),
           STRERROR(err), err);
  }
  return err;
}

int ObjectStore::sendBucketCreateFinish(const NewBucket& bucket, const Fid& parent,
                                        const BucketFids& fids, bool isInlineEC,
                                        S3BucketCreateFinishResponse* reply) {
  S3BucketCreateFinishRequest request;
  request.set_accountname(bucket.account);
  request.set_bucketname(bucket.name);
  parent.Put(request.mutable_parentfid());
  S3BucketProperties& properties = *request.mutable_bucketprops();
  fids.directory.Put(properties.mutable_bucketdirfid());
  fids.olt.Put(properties.mutable_oltfid());
  fids.odt.Put(properties.mutable_odtfid());
  fids.f2o.Put(properties.mutable_f2ofid());
  properties.set_creationtime(static_cast<int64_t>(WallMillis()));
  properties.set_isworm(bucket.worm);
  properties.set_owneruid(bucket.ownerUid);
  properties.set_isinlineec(isInlineEC);
  KTRACE(Client, Info, "sendBucketCreateFinish: Bucket %s - worm=%d, ownerUid=%lu, isInlineEC=%d",
         bucket.name.c_str(), bucket.worm, bucket.ownerUid, isInlineEC);
  // Its time tells it from another's.
  const auto isRegistered = [&] {
    S3LookupBucketResponse known;
    return lookupBucket(bucket.domain, bucket.name, &known) == 0 && known.status() == 0 &&
           HasAllOf(known.bucketprops(), properties);
  };
  const IsOurs isOurs = [&](Op& op, int refusal) -> Task<int> {
    const auto judge = [&] { return isRegistered() ? 0 : refusal; };
    co_return co_await Blocking(op, judge);
  };
  FsCall call{S3BucketCreateFinishProc, "S3BucketCreateFinishProc", parent, true};
  call.isOurs = &isOurs;
  return CallFileServer(client(), call, &request, reply, [&] {
    return DescribeFsCall(call) + " bucketName " + request.bucketname();
  });
}

int ObjectStore::GetParentLocation(const NewBucket& bucket, std::string* parent, bool* isInlineEC,
                                   std::string* error) {
  using Request = diva::GetBucketCreateLocationRequest;
  Request request;
  diva::GetBucketCreateLocationResponse place;
  request.set_domainname(bucket.domain);
  request.set_accountid(bucket.accountId);
  request.set_needsworm(bucket.worm);
  request.set_ecbuckettype(!bucket.isStorageOptimizedEC   ? Request::NOT_SPECIFIED
                           : *bucket.isStorageOptimizedEC ? Request::INLINE_EC
                                                          : Request::NON_INLINE_EC);
  if (int err = AskDiva(client(), DivaProgramId, diva::GetBucketCreateLocationProc, kAnyDiva,
                        request, &place)) {
    KTRACE(Client, Err, "GetBucketCreateLocationProc failed for domain:%s, account %d, error %d",
           bucket.domain.c_str(), bucket.accountId, err);
    return err;
  }
  if (place.status() != 0 && place.has_errmsg()) Tell(error, "%s", place.errmsg().c_str());
  if (place.status() != 0 && place.status() != ENOENT) {
    KTRACE(Client, Err, "GetBucketCreateLocationProc failed, status %d", place.status());
    return place.status();
  }

  const NewVolume volume{.name = place.volumename(),
                         .path = place.volumepath(),
                         .accountId = bucket.accountId,
                         .needsWorm = bucket.worm,
                         .isInlineEc = place.isinlineec()};
  std::string text;
  if (place.status() == ENOENT) {
    if (!place.has_aeproperties()) {
      KTRACE(Client, Err,
             "GetBucketCreateLocationProc: Need Object Store AE properties to create the volume");
      return EINVAL;
    }
    std::string command;
    if (FillCreateCommandRequest(volume, place.aeproperties(), &command) != 0) {
      KTRACE(Client, Err, "Error creating command for volume create for domain:%s, account:%d",
             bucket.domain.c_str(), bucket.accountId);
      return EINVAL;
    }
    if (int err = volumeCreate(command, volume, &text)) {
      KTRACE(Client, Err, "Volume create failed %s %d", text.c_str(), err);
      return err;
    }
  }
  // Also in an older volume: who made it may not have come this far.
  if (int err = volume.isInlineEc ? createQuonEventDB(volume.name, &text) : 0) {
    KTRACE(Client, Err, "Failed to create QUON event table %s %d", text.c_str(), err);
    return err;
  }
  if (volume.path.empty() || volume.path.size() >= PATH_MAX) {
    KTRACE(Client, Err, "Invalid mount path '%s' for a bucket", volume.path.c_str());
    return EINVAL;
  }
  if (CheckAndCreateVolBucketTable(volume.path) != 0) {
    KTRACE(Client, Err, "BucketListTable create failed");
    return EINVAL;
  }
  const std::string& ofAccounts = KivoClusterS3Defaults::default_instance().accountrootvolprefix();
  *parent = volume.path + (volume.name.starts_with(ofAccounts) ? "/buckets" : "");
  *isInlineEC = volume.isInlineEc;
  return 0;
}

int ObjectStore::createS3Bucket(const NewBucket& bucket, std::string* error) {
  const char* const name = bucket.name.c_str();
  if (!isBucketNameValid(bucket.name, error)) {
    KTRACE(Client, Err, "Invalid BucketName in bucket create %s: %s", name, error->c_str());
    return EINVAL;
  }
  S3LookupBucketResponse known;
  int err = lookupBucket(bucket.domain, bucket.name, &known);
  if (err != 0 || known.status() != ENOENT) {
    Tell(error, "createS3Bucket Failed[%s]: BucketExist", name);
    KTRACE(Client, Err, "BucketCreate failed with EEXIST %s status %d", name, known.status());
    return err != 0 ? err : known.status() != 0 ? known.status() : EEXIST;
  }

  const auto failed = [&](const char* step) {
    KTRACE(Client, Err, "BucketCreate:%s failed with err %d %s", step, err, name);
    return err;
  };
  const auto taken = [&] {
    Tell(error, "createS3Bucket Failed[%s]: BucketExist", name);
    err = EEXIST;
    return failed("TakeOver");
  };
  std::string parentPath = bucket.parent;
  bool isInlineEC = false;
  if (parentPath.empty()) err = GetParentLocation(bucket, &parentPath, &isInlineEC, error);
  if (err != 0) return failed("GetParentLocation");

  Fid parent;
  BucketFids fids;
  bool isNew = false;
  err = MakeDirectory(client(), parentPath, bucket.name, &parent, &fids.directory, &isNew);
  if (err != 0) {
    Tell(error, "createS3Bucket Failed[%s]: TraverseAndCreateDirs failed, error %s(%d)", name,
         STRERROR(err), err);
    return failed("CreateDirs");
  }
  // It may be what a removal has left, or the living bucket of another domain.
  if (!isNew && !HasNoObjects(client(), fids.directory)) return taken();
  err = createBucketTables(parentPath, bucket.name, &fids);
  if (err != 0) return err;

  S3BucketCreateFinishResponse reply;
  err = sendBucketCreateFinish(bucket, parent, fids, isInlineEC, &reply);
  if (err != 0 && err != EEXIST) {
    Tell(error, "createS3Bucket Failed[%s]: sendBucketCreateFinish failed: error:%s(%d) errStr: %s",
         name, STRERROR(err), err, reply.errstring().c_str());
    return failed("Finish");
  }
  // An earlier try has registered it, unless another domain has a bucket there.
  if (err == EEXIST && !bucket.domain.empty() &&
      CheckRegistered(client(), bucket.domain, bucket.name, fids.directory) != 0) {
    return taken();
  }
  KTRACE(Client, Info, "createS3Bucket Successful[%s]: parentFid %s, bucketDirFid %s, oltFid %s",
         name, parent.Text().c_str(), fids.directory.Text().c_str(), fids.olt.Text().c_str());
  return err;
}

int ObjectStore::removeS3Bucket(const std::string& name, const std::string& domain,
                                std::string* error) {
  if (!isBucketNameValid(name, error)) {
    KTRACE(Client, Err, "Invalid BucketName in bucket remove %s: %s", name.c_str(), error->c_str());
    return EINVAL;
  }
  const auto failed = [&](int err, const char* what = "") {
    KTRACE(Client, Err, "remove s3 bucket %sfailed, bucket name:%s, err:%d", what, name.c_str(),
           err);
    return err;
  };
  S3LookupBucketResponse known;
  if (int err = lookupBucket(domain, name, &known)) return failed(err);
  if (known.status() != 0) return failed(known.status());
  const Fid directory = known.bucketprops().bucketdirfid();
  if (directory.cid == 0) return failed(EPROTO);

  KivClntFileAttr attr;
  const int gone = client().GetAttr(directory, &attr);
  if (gone != 0 && gone != ENOENT && gone != ESTALE) return failed(gone);
  if (gone == 0 && !IsBucket(attr)) return failed(EINVAL);
  Fid parent = attr.parentFid;
  if (parent.cid == UINT32_MAX) parent.cid = directory.cid;
  Removal removal(client(), domain, name, known.bucketprops(), parent);
  int err = gone == 0 ? removal.Take() : 0;
  if (err != 0) return failed(err);
  if ((err = removal.Forget())) return err;
  if (gone != 0) return failed(gone);
  if ((err = client().Rmdirs(directory, ""))) return failed(err, "'f20/olt/odt' ");
  if ((err = removal.End())) return failed(err);
  return 0;
}

}  // namespace kivo::fs
