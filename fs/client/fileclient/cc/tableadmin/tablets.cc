// Splitting, packing and merging tablets, and telling them of a new schema.
#include "fs/client/fileclient/cc/table/tablet_map.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"

namespace kivo::fs {
namespace {

constexpr TableProc kSplit = AdminProc(TabletSplitProc, "SplitTableRegion");
constexpr TableProc kPack = AdminProc(TabletCompactProc, "PackTableRegion");
constexpr TableProc kMerge = AdminProc(TabletMergeProc, "MergeTableRegion");
constexpr TableProc kRefresh = AdminProc(SchemaRefreshProc, "SchemaRefresh");

// Hands err back unchanged, so a caller can log and return in one expression. An err of 0 logs
// nothing.
int Logged(const TableProc& proc, const Fid& tablet, int err) {
  if (err != 0) {
    KTRACE(Client, Err, "%s failed with error %s(%d) for region %s", proc.name, STRERROR(err), err,
           tablet.Text().c_str());
  }
  return err;
}

// A failure is logged, and the others are told all the same.
Task<int> TellTablet(Op& op, Fid tablet, uint64_t vn) {
  SchemaRefreshRequest request;
  tablet.Put(request.mutable_tablet());
  request.set_vn(vn);
  SchemaRefreshResponse response;
  const int err = co_await CallTableServer(op, kRefresh, tablet, &request, &response);
  (void)Logged(kRefresh, tablet, err);
  // Ends with 0 whatever the server answered, so a tablet that failed looks to AskSideBySide like
  // one that was told.
  co_return 0;
}

}  // namespace

// A tablet too small to split is known by two signs together: EINVAL and the response's flag. With
// ignoreRegionTooSmallError that pair gives 0, although nothing was split. EINVAL without the flag
// is logged and returned like other errors.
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
  // Checked before the cast below, since comtype is a plain int and may name no value of the enum.
  // A bad one gives EINVAL and no request is sent.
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

// Whatever fails here has been logged, and the change that the tablets are told of stands.
void TableAdmin::RefreshSchemaOnAllTablets(Inode& table, uint64_t vn) {
  const auto refresh = [&](const TabletLookupResponse& page) {
    // TellTablet takes the Fid by value, so its coroutine frame has its own copy and does not
    // depend on the page.
    const auto tell = [&](Op& op, size_t i) { return TellTablet(op, page.desc(i).fid(), vn); };
    (void)AskSideBySide(client(), table.primaryFid_, page.desc_size(), tell);
    // Keeps the walk going to the next page, whatever came of this one.
    return true;
  };
  Op op(client());
  (void)op.Wait(ForEachTablet(op, table, "", refresh, /*emptyPageEnds=*/true));
}

}  // namespace kivo::fs
