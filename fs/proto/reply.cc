/*
 * Finds the status of a reply from the program and procedure it answers, whether the reply is a
 * parsed message or still bytes. Constant tables, one per program, tie each procedure to its reply
 * type, its readers and its status field. Both StatusOf functions go through Find, which yields a
 * row only if the reader is listed for it; the parsed form then calls the row's typed accessor,
 * while the byte form walks the top-level fields. A new procedure needs a row in its program's
 * table, at the place its number demands.
 */
#include "fs/proto/reply.h"

#include <google/protobuf/io/coded_stream.h>

#include <cerrno>

#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/policyserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

using google::protobuf::MessageLite;

// One procedure whose replies carry a status.
struct Row {
  int procedure;
  int readers;  // ReplyReader bits
  int (*status)(const MessageLite& reply);
  int field;  // the status field's number
  bool (*statusIsOptional)();
};

// Builds the row for one reply type. The lambdas capture nothing, so they turn into plain function
// pointers and the whole table can be a constant.
template <class Reply>
constexpr Row On(int procedure, int readers) {
  // A default instance passes IsInitialized only if the type has no required fields, so
  // statusIsOptional is false for a reply that requires its status. Bytes without one are then an
  // error, not a zero.
  return {procedure, readers,
          [](const MessageLite& reply) {
            auto* typed = dynamic_cast<const Reply*>(&reply);
            return typed ? static_cast<int>(typed->status()) : EPROTO;
          },
          Reply::kStatusFieldNumber, [] { return Reply::default_instance().IsInitialized(); }};
}

// Plain int copies of the reader bits, since a scoped enum has no | of its own to combine them in
// the tables.
constexpr int kClient = static_cast<int>(ReplyReader::kClient);
constexpr int kTiering = static_cast<int>(ReplyReader::kTiering);
constexpr int kRaw = static_cast<int>(ReplyReader::kRaw);

// The tables are sorted by procedure.
constexpr Row kFileServer[] = {
    On<GetattrResponse>(GetattrProc, kClient | kRaw),
    On<SetattrResponse>(SetattrProc, kClient),
    On<PermissionResponse>(PermissionProc, kClient),
    On<GetFidMapResponse>(GetFidMapProc, kClient | kRaw),
    On<ReaddirResponse>(ReaddirProc, kClient | kRaw),
    On<CreateResponse>(CreateProc, kClient),
    On<MkdirResponse>(MkdirProc, kClient | kRaw),
    On<UnlinkResponse>(UnlinkProc, kClient | kRaw),
    On<RmdirResponse>(RmdirProc, kClient),
    On<RenameResponse>(RenameProc, kClient | kRaw),
    On<SymlinkResponse>(SymlinkProc, kClient),
    On<ReadlinkResponse>(ReadlinkProc, kClient),
    On<AllocateFidResponse>(AllocateFidProc, kClient),
    On<PathWalkPlusResponse>(PathWalkPlusProc, kClient),
    On<SyncFileResponse>(SyncFileProc, kClient),
    On<KvStoreMultiopResponse>(KvMultiopProc, kClient),
    On<KvstoreLookupResponse>(KvstoreLookupProc, kClient),
    On<KvstoreScanResponse>(KvstoreScanProc, kClient | kRaw),
    On<CreateDanglingWithTimeoutResponse>(CreateDanglingWithTimeoutProc, kClient),
    On<AllocateFidResponse>(ImportFileChunkProc, kClient),
    On<ContainerStatResponse>(ContainerStatProc, kRaw),
    On<ContainerGetInodesResponse>(ContainerGetInodesProc, kClient),
    On<SyncFileAndConfirmResponse>(SyncFileAndConfirmProc, kClient),
    On<MkdirResponse>(MkdirSUProc, kClient),
    On<SetattrResponse>(SetattrSUProc, kClient),
    On<AdviseFileResponse>(AdviseFileProc, kClient),
    On<ScanFileClustersResponse>(FileClusterScanProc, kClient | kRaw),
    On<CreateDevResponse>(CreateDevProc, kClient),
    On<SetXAttrResponse>(SetXAttrProc, kClient),
    On<GetXAttrResponse>(GetXAttrProc, kClient),
    On<ListXAttrResponse>(ListXAttrProc, kClient),
    On<RemoveXAttrResponse>(RemoveXAttrProc, kClient),
    On<HardLinkResponse>(HardLinkProc, kClient),
    On<CreateStripeletResponse>(CreateStripeletProc, kClient),
    On<DeleteStripeletResponse>(DeleteStripeletProc, kClient),
    On<ExternalAuditResponse>(ExternalAuditProc, kClient),
    On<SetattrResponse>(UpdateAtimeProc, kClient),
    On<MkdirResponse>(S3CreateBucketDirProc, kClient),
    On<S3BucketRenameResponse>(S3BucketRenameProc, kRaw),
    On<S3BucketDeleteFinishResponse>(S3BucketDeleteFinishProc, kRaw),
    On<CreatorContainerMapResponse>(CreatorContainerMapProc, kRaw),
    On<CreatorContainerRevMapResponse>(CreatorContainerRevMapProc, kRaw),
};

constexpr Row kTableServer[] = {
    On<ScanResponse>(ScanProc, kClient),
    On<TabletLookupResponse>(TabletLookupProc, kRaw),
    On<OLTRefreshStatsResponse>(OLTRefreshStatsProc, kRaw),
};

// The first three rows serve kTiering and the rest kClient, so neither reader gets a status for
// the other's procedures. Two of the replies are diva messages: the reply type need not come from
// the program's own package.
constexpr Row kTieringGateway[] = {
    On<tirngateway::GetVcdLocationsResponse>(tirngateway::GetVcdLocationsProc, kTiering),
    On<tirngateway::VcdDataReadResponse>(tirngateway::VcdDataReadProc, kTiering),
    On<tirngateway::IsVcdPresentResponse>(tirngateway::IsVcdPresentProc, kTiering),
    On<diva::GatewayCommandResponse>(tirngateway::SlaveGatewayCommandProc, kClient),
    On<diva::SlaveCidTaskStatusResponse>(tirngateway::SlaveTaskStatusRequestProc, kClient),
    On<tirngateway::AllocVoucherResponse>(tirngateway::AllocVouchersRequestProc, kClient),
    On<tirngateway::FreeVoucherResponse>(tirngateway::FreeVouchersRequestProc, kClient),
    On<tirngateway::CGAllocStripeResponse>(tirngateway::CGAllocStripeProc, kClient),
    On<tirngateway::CGDeleteStripeResponse>(tirngateway::CGDeleteStripeProc, kClient),
    On<tirngateway::RebuildStripeResponse>(tirngateway::RebuildStripeProc, kClient),
    On<tirngateway::RebuildStatusResponse>(tirngateway::RebuildStatusProc, kClient),
};

constexpr Row kDiva[] = {
    On<diva::ContainerAssignResponse>(diva::ContainerAssignProc, kRaw),
    On<diva::ContainerLookupResponse>(diva::ContainerLookupProc, kTiering | kRaw),
    On<diva::VolumeLookupResponse>(diva::VolumeLookupProc, kRaw),
    On<diva::VolumePropertiesLookupResponse>(diva::VolumePropertiesLookupProc, kTiering),
    On<diva::VolumeContainersMapResponse>(diva::VolumeContainersMapProc, kTiering),
    On<diva::FileServerRegisterResponse>(diva::FileServerRegisterProc, kTiering | kRaw),
    On<diva::FileServerHeartbeatResponse>(diva::FileServerHeartbeatProc, kTiering | kRaw),
    On<diva::DIVAConfigResponse>(diva::DIVAConfigProc, kRaw),
    On<diva::AlarmUpdateResponse>(diva::AlarmUpdateProc, kTiering),
    On<diva::TierLookupResponse>(diva::TierLookupProc, kRaw),
    On<diva::UpdateTaskStatusResponse>(diva::UpdateTaskStatusProc, kTiering),
    On<diva::GetTierEncryptionKeyResponse>(diva::GetTierEncryptionKeyProc, kTiering),
    On<diva::GetTierVolumePropsResponse>(diva::GetTierVolumePropertiesProc, kTiering),
    On<diva::CGAssignResponse>(diva::ContainerGroupAssignProc, kTiering),
    On<diva::CGLookupResponse>(diva::ContainerGroupLookupProc, kTiering),
    On<diva::EcGatewayReportResponse>(diva::ECTierGatewayReportProc, kTiering),
    On<diva::VolumeTierGatewayResponse>(diva::VolumeTierGatewayProc, kTiering),
    On<diva::EcClientReportResponse>(diva::EcClientReportProc, kTiering),
    On<diva::SlaveGatewayStatusResponse>(diva::SlaveGatewayStatusProc, kTiering),
    On<diva::TirnGwFcrResponse>(diva::TirnGwFcrProc, kTiering),
    On<diva::CGReportResponse>(diva::CGReportProc, kTiering),
};

constexpr Row kPolicyServer[] = {
    On<GetCompositePolicyIdResponse>(GetCompositePolicyIdProc, kRaw),
};

constexpr Row kObjectStoreServer[] = {
    On<S3LookupBucketResponse>(S3LookupBucketProc, kRaw),
    On<S3AccountModifyResponse>(S3AccountModifyProc, kRaw),
    On<S3AccountInfoResponse>(S3AccountInfoProc, kRaw),
    On<S3AccountListResponse>(S3AccountListProc, kRaw),
    On<S3AddUserResponse>(S3AddUserProc, kRaw),
    On<S3ModifyUserResponse>(S3ModifyUserProc, kRaw),
    On<S3RemoveUserResponse>(S3RemoveUserProc, kRaw),
    On<S3CreateKeyResponse>(S3CreateKeyProc, kRaw),
    On<S3RemoveKeyResponse>(S3RemoveKeyProc, kRaw),
    On<S3GenerateTempKeyResponse>(S3GenerateTempKeyProc, kRaw),
    On<S3SetAccessKeyStatusResponse>(S3SetAccessKeyStatusProc, kRaw),
    On<S3CreatePolicyResponse>(S3CreatePolicyProc, kRaw),
    On<S3ModifyPolicyResponse>(S3ModifyPolicyProc, kRaw),
    On<S3RemovePolicyResponse>(S3RemovePolicyProc, kRaw),
    On<S3AttachPolicyResponse>(S3AttachPolicyProc, kRaw),
    On<S3DetachPolicyResponse>(S3DetachPolicyProc, kRaw),
    On<S3BulkPolicyDetachResponse>(S3BulkPolicyDetachProc, kRaw),
    On<S3AddGroupResponse>(S3AddGroupProc, kRaw),
    On<S3RemoveGroupResponse>(S3RemoveGroupProc, kRaw),
    On<S3AddDefaultGroupResponse>(S3AddDefaultGroupProc, kRaw),
    On<S3GetSsoRolesResponse>(S3GetSsoRolesProc, kRaw),
};

// Searched from the front by program, so the order of the entries is free; only the rows within
// each table must be sorted.
constexpr struct {
  int program;
  std::span<const Row> rows;
} kPrograms[] = {
    {FileServerProgramId, kFileServer},
    {DBServerProgramId, kTableServer},
    {TIRNGatewayServerProgramId, kTieringGateway},
    {DivaProgramId, kDiva},
    {PolicyServerProgramId, kPolicyServer},
    {DivaS3ServerProgramId, kObjectStoreServer},
};
// Find does a binary search, which can miss rows in an unsorted table, so a row in the wrong place
// stops the build. Equal numbers pass the check, but Find would then see only the first of them.
static_assert(std::ranges::all_of(kPrograms, [](const auto& program) {
  return std::ranges::is_sorted(program.rows, {}, &Row::procedure);
}));

const Row* Find(ReplyReader reader, int program, int procedure) {
  const auto* table =
      std::ranges::find(kPrograms, program, [](const auto& p) { return p.program; });
  if (table == std::end(kPrograms)) return nullptr;
  const auto row = std::ranges::lower_bound(table->rows, procedure, {}, &Row::procedure);
  // lower_bound stops at the first row whose number is not smaller, which may be the end or a
  // later procedure, so both are ruled out.
  if (row == table->rows.end() || row->procedure != procedure) return nullptr;
  // GetattrProc lists kClient | kRaw, 1 | 4 = 5; kTiering is 2, and 5 & 2 is 0, so that reader
  // gets null as if the row were absent.
  return (row->readers & static_cast<int>(reader)) != 0 ? &*row : nullptr;
}

// Steps over the value of a field that nobody asked for.
bool Skip(google::protobuf::io::CodedInputStream& in, uint32_t wireType) {
  uint64_t number;
  uint32_t length;
  switch (wireType) {
    case 0:
      return in.ReadVarint64(&number);
    case 1:
      return in.Skip(8);
    case 2:
      // A length above INT_MAX turns negative in the cast, and the stream refuses to skip a
      // negative count: 0xffffffff becomes -1 and the result is false.
      return in.ReadVarint32(&length) && in.Skip(static_cast<int>(length));
    case 5:
      return in.Skip(4);
    default:
      return false;  // groups: no message of ours has any
  }
}

}  // namespace

std::optional<int> StatusOf(ReplyReader reader, int program, int procedure,
                            const MessageLite& reply) {
  const Row* row = Find(reader, program, procedure);
  if (row == nullptr) return std::nullopt;
  return row->status(reply);
}

std::optional<int> StatusOf(int program, int procedure, std::span<const std::byte> reply) {
  const Row* row = Find(ReplyReader::kRaw, program, procedure);
  if (row == nullptr) return std::nullopt;

  google::protobuf::io::CodedInputStream in(reinterpret_cast<const uint8_t*>(reply.data()),
                                            static_cast<int>(reply.size()));
  std::optional<uint64_t> status;
  // A tag is the field number shifted left by three plus the wire type, and varints have type 0:
  // field 1 gives 8. A status field with another wire type does not match and is skipped like an
  // unknown one.
  const uint32_t statusTag = static_cast<uint32_t>(row->field) << 3;  // a varint
  // ReadTag gives 0 at the end of the data, but also for a broken tag or a zero byte;
  // ConsumedEntireMessage below tells these apart.
  while (const uint32_t tag = in.ReadTag()) {
    if (tag == statusTag) {
      // emplace starts afresh each time, so the last of several statuses wins, as in the protobuf
      // parser.
      if (!in.ReadVarint64(&status.emplace())) return EPROTO;
    } else if (tag < 8 || !Skip(in, tag & 7)) {
      // Tags 1 to 7 would mean field number 0, which is not valid.
      return EPROTO;
    }
  }
  if (!in.ConsumedEntireMessage()) return EPROTO;
  // With the status absent, a type that has required fields is an error, and one without them
  // reads as 0.
  if (!status && !row->statusIsOptional()) return EPROTO;
  // Negative statuses travel as ten-byte varints of 64 bits; the cast keeps the low 32, so 2^64 -
  // 1 comes back as -1.
  return static_cast<int>(status.value_or(0));
}

}  // namespace kivo::fs
