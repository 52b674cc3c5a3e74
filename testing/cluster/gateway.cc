// What the tiering gateways answer.
#include <algorithm>

#include "fs/proto/tirngateway.pb.h"
#include "testing/cluster/tier.h"
#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

using namespace tirngateway;  // NOLINT: this file is about nothing else

bool Serves(const Tier& tier, const Call& call) {
  GatewayInfo serving;
  // Only an enabled tier is asked to describe itself; a disabled one serves no call.
  if (tier.enabled()) tier.Describe(&serving);
  return tier.enabled() && call.server == serving.gatewayid();
}

// Finds the scan that a token stands for. The token alone is not enough: the user and the expiry
// in the request must be those of the scan, and that time must not be past. Null covers every
// failure, and the callers answer it with EACCES.
template <class Request>
const Tier::Scan* FindScan(const Tier& tier, const Request& request) {
  const auto found = tier.scans.find(request.vcdlocationtoken());
  if (found == tier.scans.end()) return nullptr;
  const Tier::Scan& scan = found->second;
  const bool isHis = scan.uid == request.creds().uid() && scan.expiry == request.expirytime();
  return isHis && scan.expiry >= tier.Now() ? &scan : nullptr;
}

// Tells where the vcds of a scan lie, in the scan's order, and hands out the tokens that
// ReadObject takes. These have an expiry of their own, counted from now.
int Locate(Tier& tier, const GetVcdLocationsRequest& request, GetVcdLocationsResponse& reply,
           Call&) {
  const Tier::Scan* scan = FindScan(tier, request);
  if (!scan) return EACCES;
  const uint64_t expiry = tier.Now() + tier.settings.tokenMillis;
  reply.set_accesstokenexpirytime(expiry);
  reply.set_wiresecurityenabled(tier.settings.sealsData);
  std::map<Fid, int> tokens;
  for (const auto& vcd : scan->vcds) {
    VcdLocationInfo* location = reply.add_vcdlocationinfo();
    // A corrupt vcd still gets its entry, so that entries and vcds match by position.
    if (vcd->isCorrupt) {
      location->set_isvcdcorrupted(true);
      continue;
    }
    for (const Vcd::Fragment& fragment : vcd->fragments) {
      // The map's size before the insertion is the next index, so each fid gets one token.
      // Fragments in A, B and A again get the indexes 0, 1 and 0, and two tokens are sent.
      const auto [token, isNew] = tokens.emplace(fragment.fid, tokens.size());
      if (isNew) reply.add_stripeletaccesstokens(tier.AccessToken(fragment.fid, scan->uid, expiry));
      auto* told =
          location->has_firstfrag() ? location->mutable_lastfrag() : location->mutable_firstfrag();
      fragment.fid.Put(told->mutable_fid());
      told->set_offset(fragment.offset);
      told->set_length(fragment.length);
      told->set_tokenidx(token->second);
    }
  }
  return 0;
}

// Looks up no stored token: it computes the one for each copy again, from the fid, the caller's
// uid and the expiry he sent, until one matches.
int ReadObject(Tier& tier, const VcdDataReadRequest& request, std::string* bytes) {
  const uint64_t expiry = request.objtokenexpirytime();
  if (expiry < tier.Now()) return EACCES;
  for (const auto& [fid, copy] : tier.copies) {
    if (request.objtoken() != tier.AccessToken(fid, request.creds().uid(), expiry)) continue;
    *bytes = ReadFile(copy, request.objoffset(), request.objlen());
    // ReadFile stops at the copy's end, so a range that goes beyond it comes out short and is
    // refused.
    return bytes->size() == request.objlen() ? 0 : EINVAL;
  }
  return EACCES;
}

// With its checksums checked the request also names the cluster.
int ReadVcd(Tier& tier, const VcdDataReadRequest& request, std::string* bytes) {
  // The flag serves as a number: one fid and one offset with the check, none without.
  const int named = request.requirecrccheck();
  if (request.lvcdids_size() != 1 || request.vcdoffset_size() != 1 || request.vcdlen_size() != 1 ||
      request.fid_size() != named || request.offset_size() != named) {
    return EINVAL;
  }
  const Tier::Scan* scan = FindScan(tier, request);
  if (!scan) return EACCES;
  // Searches only the vcds of this scan, so its token opens no others.
  const auto vcd = std::ranges::find(scan->vcds, request.lvcdids(0).seqnum(), &Vcd::seqnum);
  if (vcd == scan->vcds.end() || request.lvcdids(0).cycleid() != kVcdCycle) return EACCES;
  // Strings the fragments together before cutting out the range. With fragments of 40000 and 25536
  // bytes, 2000 bytes from offset 39000 are 1000 of each.
  for (const Vcd::Fragment& fragment : (*vcd)->fragments) {
    *bytes += ReadFile(tier.copies.at(fragment.fid), fragment.offset, fragment.length);
  }
  if (request.vcdoffset(0) + request.vcdlen(0) > bytes->size()) return EINVAL;
  *bytes = bytes->substr(request.vcdoffset(0), request.vcdlen(0));
  return 0;
}

int Read(Tier& tier, const VcdDataReadRequest& request, VcdDataReadResponse& reply, Call& call) {
  std::string bytes;
  if (const int err = (request.has_objtoken() ? ReadObject : ReadVcd)(tier, request, &bytes))
    return err;
  // A read-ahead gets the same checks and errors as a read, but no data.
  if (request.isreadahead()) return 0;
  if (tier.settings.sealsData) {
    reply.set_isdataencrypted(true);
    // Each sealed reply gets a fresh key, which travels in it. The total length is set after
    // sealing and so counts the sealed bytes.
    reply.mutable_encryptionkey()->set_key(RandomBytes(kKeySize));
    bytes = Seal(reply.encryptionkey().key(), bytes);
  }
  reply.set_totaldatalen(bytes.size());
  call.reply.data = Payload(bytes);
  return 0;
}

int IsPresent(Tier&, const IsVcdPresentRequest& request, IsVcdPresentResponse& reply, Call&) {
  // One answer for each id asked about, all of them false.
  reply.mutable_ispresent()->Resize(request.lvcdids_size(), false);
  return 0;
}

// A job is done when it has been asked about twice.
FileTransferStatus Advance(Tier& tier, Node* file, const FileTransferRequest& request,
                           FileTransferResponse& reply) {
  // A new job takes the place of one the file already had, under a new number.
  if (request.opcode() == OFFLOAD || request.opcode() == RECALL) {
    const uint64_t id = ++tier.lastNumber;
    tier.jobs[file->fid] = {id, request.opcode()};
    reply.mutable_ftid()->set_uniq(id);
    return FILE_QUEUED;
  }
  const auto found = tier.jobs.find(file->fid);
  // Without an ftid the request means whatever job the file has.
  if (found == tier.jobs.end() ||
      (request.has_ftid() && request.ftid().uniq() != found->second.id)) {
    return FILE_JOB_NOT_AVAILABLE;
  }
  // A copy, because the entry is erased before the opcode is last used. Its steps are those from
  // before this request.
  const Tier::Job job = found->second;
  reply.set_opcode(static_cast<FidTransferOp>(job.opcode));
  reply.mutable_stats()->set_totalfids(2);
  reply.mutable_stats()->set_completedfids(job.steps + 1);
  // Only STATUS counts a step. The first raises it to 1 and returns here, the second to 2 and goes
  // on to finish the job. ABORT goes on at once, and its job is dropped without any effect on the
  // file.
  if (request.opcode() == STATUS && ++found->second.steps < 2) return FILE_TRANSFER_IN_PROGRESS;
  tier.jobs.erase(found);
  if (request.opcode() == ABORT) return FILE_TRANSFER_ABORTED;
  if (job.opcode == OFFLOAD) {
    tier.Offload(file, 0, Tier::kAll);
  } else {
    // The pages stayed in the node, so forgetting the clusters is enough to have them served
    // again.
    file->purged.clear();
  }
  return FILE_TRANSFER_SUCCESS;
}

// A wrong gateway or an unknown file is told in the transfer status of a call that itself
// succeeds. A volume other than the file's fails the call.
int Transfer(Tier& tier, const FileTransferRequest& request, FileTransferResponse& reply,
             Call& call) {
  Node* file = tier.cluster.tree.Find(request.primaryfid());
  if (!Serves(tier, call)) {
    reply.set_transferstatus(FILE_VOL_NOT_ASSIGNED);
  } else if (!file) {
    reply.set_transferstatus(FILE_NOT_FOUND);
  } else if (static_cast<int>(request.volid()) !=
             tier.cluster.containers.at(file->fid.cid).volume) {
    return EINVAL;
  } else {
    reply.set_transferstatus(Advance(tier, file, request, reply));
  }
  return 0;
}

// Registers a procedure behind the checks that all of them share. The lock is held until the
// function returns, as the file tree has none of its own. The handler keeps the pointer, so the
// tier must outlive it.
template <class Request, class Reply>
void On(Tier* tier, int procedure, int (*function)(Tier&, const Request&, Reply&, Call&)) {
  tier->cluster.on<Request, Reply>(kGateways, procedure,
                                   [=](const Request& request, Reply& reply, Call& call) {
                                     std::lock_guard lock(tier->cluster.mutex);
                                     if (!request.has_creds()) return EPERM;
                                     // Transfer makes this check itself, to answer with a status
                                     // instead of an error.
                                     if (procedure != FileTransferProc && !Serves(*tier, call))
                                       return ENODEV;
                                     return function(*tier, request, reply, call);
                                   });
}

}  // namespace

void ServeGateways(Tier* tier) {
  On(tier, GetVcdLocationsProc, Locate);
  On(tier, VcdDataReadProc, Read);
  On(tier, IsVcdPresentProc, IsPresent);
  On(tier, FileTransferProc, Transfer);
}

}  // namespace kivo::fs::standin
