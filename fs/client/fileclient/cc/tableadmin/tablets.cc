// Splitting, packing and merging tablets, and telling them of a new schema.
#include "fs/client/fileclient/cc/table/tablet_map.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"

namespace kivo::fs {
namespace {

constexpr TableProc kSplit = AdminProc(TabletSplitProc, "SplitTableRegion");
constexpr TableProc kPack = AdminProc(TabletCompactProc, "PackTableRegion");
constexpr TableProc kMerge = AdminProc(TabletMergeProc, "MergeTableRegion");
constexpr TableProc kRefresh = AdminProc(SchemaRefreshProc, "SchemaRefresh");

int Logged(const TableProc& proc, const Fid& tablet, int err) {
  if (err != 0) {
    KTRACE(Client, Err, "%s failed with error %s(%d) for region %s", proc.name, STRERROR(err), err,
           tablet.Text().c_str());
  }
  return err;
}

struct SchemaRefreshWA {
  KivClient* client;
  Fid tFid;
  uint64_t vn;
  SchemaRefreshRequest req;
};

void SchemaRefreshCB(SchemaRefreshWA* wa) {
  SchemaRefreshResponse response;
  (void)wa->client->SchemaRefresh(wa->tFid, wa->vn, &wa->req,
                                  &response);  // logged; the walk goes on
}

}  // namespace

int TableAdmin::SplitTableRegion(const Fid& tablet, bool ignoreRegionTooSmallError) {
  TabletSplitRequest request;
  tablet.Put(request.mutable_tablet());
  TabletSplitResponse response;
  const int err = CallTableServer(client(), kSplit, tablet, &request, &response);
  if (err == EINVAL && ignoreRegionTooSmallError && response.regiontoosmall()) {
    KTRACE(Client, Debug,
           "SplitTableRegion failed because region is too small for region %s. Ignoring the error "
           "as caller passed flag to ignore region too small error.",
           tablet.Text().c_str());
    return 0;
  }
  return Logged(kSplit, tablet, err);
}

int TableAdmin::PackTableRegion(const Fid& tablet, int comtype) {
  if (!ForcedCompactionType_IsValid(comtype)) return Logged(kPack, tablet, EINVAL);
  TabletCompactRequest request;
  tablet.Put(request.mutable_tablet());
  request.set_type(static_cast<ForcedCompactionType>(comtype));
  TabletCompactResponse response;
  return Logged(kPack, tablet, CallTableServer(client(), kPack, tablet, &request, &response));
}

int TableAdmin::MergeTableRegion(const Fid& tablet) {
  TabletMergeRequest request;
  tablet.Put(request.mutable_tablet());
  TabletMergeResponse response;
  return Logged(kMerge, tablet, CallTableServer(client(), kMerge, tablet, &request, &response));
}

int TableAdmin::SchemaRefresh(const Fid& tablet, uint64_t vn, SchemaRefreshRequest* req,
                              SchemaRefreshResponse* resp) {
  tablet.Put(req->mutable_tablet());
  req->set_vn(vn);
  const int err = CallTableServer(client(), kRefresh, tablet, req, resp);
  return err == 0 ? 0 : Refusal("SchemaRefresh failed", tablet, err, {}, nullptr);
}

// Whatever fails here has been logged, and the change that the tablets are told of stands.
void TableAdmin::RefreshSchemaOnAllTablets(Inode& table, uint64_t vn) {
  SchemaRefreshRequest request;
  if (client().AddCredentials(request.mutable_creds()) != 0) return;
  const auto refresh = [&](const TabletLookupResponse& page) {
    std::vector<SchemaRefreshWA> batch;
    for (const TabletDesc& desc : page.desc())
      batch.push_back({&client(), desc.fid(), vn, request});
    RunOnWriteQueue(batch, SchemaRefreshCB);
    return true;
  };
  (void)ForEachTablet(table, "", refresh, /*emptyPageEnds=*/true);
}

}  // namespace kivo::fs
