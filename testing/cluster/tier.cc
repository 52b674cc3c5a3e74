// Offloading, and what the file servers and the location service answer about the tier.
#include "testing/cluster/tier.h"

#include <google/protobuf/arena.h>

#include "fs/common/compress/checksum.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"
#include "testing/cluster/in_arena.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs::standin {
namespace {

// What MayRead answers for a range that touches an offloaded cluster.
constexpr int kTiered = 20023;
constexpr uint64_t kPages = kClusterSize / kPageSize;  // of a cluster
constexpr int kGatewayNumbers = 1000;                  // no file server has these

Page ZeroPage() {
  // Held by a reference to a heap object, so it is never destroyed. All zero pages share this
  // buffer, so whoever changes one has to bring a new buffer, as Put does.
  static const auto& zeros =
      *new std::shared_ptr<const char>(new char[kPageSize](), std::default_delete<const char[]>());
  return {.bytes = zeros, .crc = XorCrc32::Compute(zeros.get(), kPageSize)};
}

// The first cluster from that one on that is no hole.
uint64_t NextCluster(const Node& file, uint64_t cluster) {
  // Pages are keyed by their number in the file. With 8 pages to a cluster, cluster 2 starts at
  // page 16; if the next page present is 21, the result is 21 / 8 = 2.
  const auto page = file.pages.lower_bound(cluster * kPages);
  return page == file.pages.end() ? Tier::kAll : page->first / kPages;
}

// Cuts the bytes at page boundaries, and gives each piece a buffer and checksum of its own. With
// pages of 8192 bytes, 10000 bytes at offset 13 go in as 8179 and 1821.
void Put(Node* file, uint64_t offset, std::string_view bytes) {
  while (!bytes.empty()) {
    const size_t size = std::min(bytes.size(), kPageSize - offset % kPageSize);
    const std::shared_ptr<char[]> copy(new char[size]);
    bytes.copy(copy.get(), size);
    PutBlock(file, offset, size,
             {.bytes = {copy, copy.get()}, .crc = XorCrc32::Compute(copy.get(), size)});
    offset += size;
    bytes.remove_prefix(size);
  }
}

// Lays the pages of a full stripelet side by side, as those of a written file lie, so that it is
// sent as fast. Where the gateway's copy has the same page, it still has.
void Compact(Node* file, Node* copy) {
  // The page count serves as the size and the page number as the index, so the pages must run from
  // 0 without a gap. NewStripelet sees to that by filling the whole depth.
  const std::shared_ptr<char[]> whole(new char[file->pages.size() * kPageSize]);
  for (auto& [number, page] : file->pages) {
    char* place = &whole[number * kPageSize];
    std::copy_n(page.bytes.get(), kPageSize, place);
    Page& twin = copy->pages[number];
    // Compares buffers, not contents, and has to come before the file's own page is replaced. A
    // copy that was changed on its own has another buffer and is left alone.
    if (twin.bytes == page.bytes) twin.bytes = {whole, place};
    page.bytes = {whole, place};
  }
}

std::string Text(const Fid& fid) {
  return std::to_string(fid.cid) + '.' + std::to_string(fid.cinum) + '.' + std::to_string(fid.uniq);
}

void SetId(const Vcd& vcd, LocalVcdidMsg* id) {
  id->set_cycleid(kVcdCycle);
  id->set_seqnum(vcd.seqnum);
}

// The clusters of a file that one of its fids holds. Those of a chunk are counted from `origin`.
struct Span {
  // A negative chunk stands for the file's primary fid, which holds nothing, the first cluster, or
  // everything when the chunk size is below one cluster. With chunks of 4 clusters, chunk 2 has
  // origin 8 and holds 8 to 11; chunk 0 holds 1 to 3 if the primary fid keeps the first cluster,
  // but its indexes still count from 0.
  Span(const Node& file, int64_t chunk) {
    const uint64_t perChunk = file.attr->chunksize() / kClusterSize;
    const bool keepsFirst = file.attr->datainprimaryfid();
    if (chunk < 0) {
      end = !keepsFirst ? 0 : perChunk == 0 ? UINT32_MAX : 1;
      return;
    }
    origin = chunk * perChunk;
    first = chunk == 0 && keepsFirst ? 1 : origin;
    end = perChunk == 0 ? UINT32_MAX : origin + perChunk;
  }
  uint64_t origin = 0, first = 0, end;
};

void ListClusters(Tier& tier, const Node& file, const Span& span,
                  const ScanFileClustersRequest& request, ScanFileClustersResponse& reply) {
  Tier::Scan scan{request.creds().uid(), tier.Now() + tier.settings.tokenMillis, {}};
  const uint64_t start = span.origin + request.idx();
  const uint64_t end = std::min(span.end, start + request.count());
  scan.vcds.reserve(64);
  auto purged = file.purged.lower_bound(std::max(span.first, start));
  // Moves one iterator forward instead of searching anew, which works only because `at` never
  // decreases.
  const auto isPurged = [&](uint64_t at) {
    while (purged != file.purged.end() && purged->first < at) ++purged;
    return purged != file.purged.end() && purged->first == at;
  };
  for (uint64_t at = std::max(span.first, start);; ++at) {
    if (!isPurged(at)) at = NextCluster(file, at);
    if (at >= end) break;
    // Tested only once a further cluster has been found, so hasmore is true only if something is
    // left: with a limit of 2, a file of two clusters does not set it. A limit of 0 means no
    // limit, as the first condition lets the first cluster pass and the count never equals 0
    // afterwards.
    if (reply.clusters_size() != 0 && reply.clusters_size() == tier.settings.scanLimit) {
      reply.set_hasmore(true);
      break;
    }
    ScanFileClustersResponse::Cluster* cluster = reply.add_clusters();
    cluster->set_idx(at - span.origin);
    if (!isPurged(at)) {
      for (uint64_t i = 0; i < kPages; ++i) cluster->add_brep();
      continue;
    }
    // The scan shares ownership of the Vcd, so what the token stands for outlives a Recall of the
    // cluster.
    const Vcd& vcd = *scan.vcds.emplace_back(purged->second);
    cluster->set_purged(true);
    if (vcd.ctype > 1) cluster->set_ctype(static_cast<FileCompressionType>(vcd.ctype));
    SetId(vcd, cluster->mutable_lvcdid());
    for (const Vcd::Block& block : vcd.blocks) {
      auto* told = cluster->add_brep();
      told->set_crc(block.crc);
      if (block.packedSize == 0) continue;
      told->set_compressed(true);
      told->set_clen(block.packedSize);
    }
  }
  if (!request.needvcdlocationtoken()) return;
  reply.set_vcdlocationtoken("scan " + std::to_string(++tier.lastNumber));
  reply.set_vcdtokenexpirytime(scan.expiry);
  // Comes last because it moves the scan away. A token is handed out even when no cluster was
  // offloaded, but then nothing is kept for it.
  if (!scan.vcds.empty()) tier.scans[reply.vcdlocationtoken()] = std::move(scan);
}

void ListOwnedBlocks(Tier& tier, const Node& file, const Span& span,
                     const ScanFileClustersRequest& request, ScanFileClustersResponse& reply) {
  reply.set_hasvcds(tier.enabled());
  const uint64_t start = std::max(span.first, span.origin + request.offset() / kClusterSize);
  for (uint64_t at = NextCluster(file, start); at < span.end; at = NextCluster(file, at + 1)) {
    const auto purged = file.purged.find(at);
    // Lists offloaded clusters for a recall and the others otherwise, so each cluster that has
    // pages belongs to exactly one of the two listings. It also guarantees that `purged` is valid
    // where its id is set below.
    if ((purged != file.purged.end()) != request.forrecall()) continue;
    if (reply.ownedblocks_size() != 0 && reply.ownedblocks_size() == tier.settings.scanLimit) {
      reply.set_hasmore(true);
      break;
    }
    OwnedBlocks* range = reply.add_ownedblocks();
    range->set_offset((at - span.origin) * kClusterSize);
    range->set_len(kClusterSize);
    if (request.forrecall()) SetId(*purged->second, range->add_vcdlist());
  }
}

int Scan(StandInCluster& c, const ScanFileClustersRequest& request, ScanFileClustersResponse& reply,
         Call& call) {
  std::lock_guard lock(c.mutex);
  Node* file;
  int64_t chunk;
  if (const int err = c.Reach(call, request.fid(), kReads, &file, &chunk)) return err;
  // Checked after Reach, so an error about the fid or the access takes precedence. A request with
  // an offset is then answered in byte ranges, one without in cluster indexes.
  if (!request.has_creds() || !request.includeallblocks()) return EINVAL;
  (request.has_offset() ? ListOwnedBlocks : ListClusters)(c.tier(), *file, Span(*file, chunk),
                                                          request, reply);
  return 0;
}

template <class Request, class Reply>
int Accept(StandInCluster&, const Request&, Reply& reply) {
  // Sets a cookie only where the reply type has one, so that one template can acknowledge all
  // these procedures; nothing else is done for them.
  if constexpr (requires { reply.set_cookie(1); }) reply.set_cookie(4711);
  return 0;
}

int LookUpGateway(StandInCluster& c, const diva::VolumeTierGatewayRequest& request,
                  diva::VolumeTierGatewayResponse& reply) {
  if (!c.volumes.contains(request.volumeid())) return ENOENT;
  if (!c.tier().enabled()) return EINVAL;
  reply.set_volumeid(request.volumeid());
  c.tier().Describe(reply.mutable_gatewayinfo());
  if (request.needectierprops() && c.tier().settings.erasureCoded) {
    reply.set_isectier(true);
    // In whole megabytes: a depth of 4 << 20 is told as 4, and less than 1 << 20 as 0.
    reply.set_ecstripedepthmb(c.tier().settings.stripeDepth >> 20);
  }
  return 0;
}

int LookUpTier(StandInCluster&, const diva::TierLookupRequest& request,
               diva::TierLookupResponse& reply) {
  if (request.tierid() != kTierId) return ENOENT;
  reply.mutable_tierproperties()->set_metavolumepath(kMetaVolumePath);
  return 0;
}

}  // namespace

// Scan takes the cluster's mutex itself. LookUpGateway reads volumes and settings without a lock
// of its own, so it has to stay registered through onLocked.
Tier::Tier(StandInCluster* c) : cluster(*c) {
  ServeInArena(c, FileClusterScanProc, &standin::Scan);
  c->onContainer(ContainerVcdListProc, &ContainerVcdListRequest::cid, kChanges,
                 Accept<ContainerVcdListRequest, ContainerVcdListResponse>);
  c->onContainer(ContainerVcdStatsProc, &ContainerVcdStatsRequest::cid, kReads,
                 Accept<ContainerVcdStatsRequest, ContainerVcdStatsResponse>);
  c->onContainer(ContainerInitiateOffloadProc, &ContainerInitiateOffloadRequest::cid, kChanges,
                 Accept<ContainerInitiateOffloadRequest, ContainerInitiateOffloadResponse>);
  c->onLocked(kFileServers, TieredAuditProc, Accept<TieredAuditRequest, TieredAuditResponse>);
  c->onLocked(kFileServers, TieredDataPurgeProc,
              Accept<TieredDataPurgeRequest, TieredDataPurgeResponse>);
  c->onLocked(DivaProgramId, diva::VolumeTierGatewayProc, LookUpGateway);
  c->onLocked(DivaProgramId, diva::TierLookupProc, LookUpTier);
  ServeGateways(this);
}

void Tier::StopAndWait() {
  for (const auto& gateway : gateways_) gateway->StopAndWait();
}

void Tier::Enable(TierSettings chosen) {
  const int backend = cluster.MakeVolume("backend");
  std::vector<int> volumes;
  std::unique_lock lock(cluster.mutex);
  settings = std::move(chosen);
  backendCids_ = cluster.volumes[backend].cids;
  // The order matters: settings.gateway is an index into this list, from which Describe derives
  // both number and address.
  for (const char* ip : {"127.0.0.1", "127.0.0.2"}) {
    gateways_.push_back(std::make_unique<ScriptedPeer>(
        ScriptedPeer::Options{.ip = ip,
                              .serverKey = cluster.options().serverKey,
                              .server = kGatewayNumbers + static_cast<int>(gateways_.size()),
                              .others = &cluster}));
  }
  // Without map tables mapTables_ stays empty, and PutRow returns without writing.
  if (!settings.hasMapTable) return;
  const auto addDirectory = [&](Node* parent, const std::string& name) {
    Node* made = cluster.tree.Create(*parent, FTDirectory, parent->fid.cid);
    cluster.tree.Link(parent, name, made);
    return made;
  };
  Node* meta = addDirectory(cluster.Walk("/"), kMetaVolumePath + 1);
  // Includes the backend volume made above. A volume that is added later gets no table, and
  // offloading its files writes no rows.
  for (const auto& [id, volume] : cluster.volumes) {
    addDirectory(meta, std::to_string(id));
    volumes.push_back(id);
  }
  // AddTable needs the directories made above, and changes the set of tables, which this same
  // mutex guards. So the ids were gathered first and the lock is given up here.
  lock.unlock();
  for (const int id : volumes) {
    mapTables_[id] =
        cluster.tables().AddTable(kMetaVolumePath + ('/' + std::to_string(id)) + "/vmap.db");
  }
}

void Tier::Configure(const std::function<void(TierSettings&)>& change) {
  std::lock_guard lock(cluster.mutex);
  change(settings);
}

uint64_t Tier::Now() const {
  if (settings.clock) return settings.clock();
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

void Tier::Describe(GatewayInfo* info) const {
  info->set_gatewayid(kGatewayNumbers + settings.gateway);
  IPAddress* address = info->add_serveraddresses();
  address->set_host(0x7f000001 + settings.gateway);
  address->set_port(gateways_[settings.gateway]->port());
}

// ---- Offloading

Node* Tier::NewStripelet() {
  // Takes the backend's containers in turn, as each stripelet adds an entry to `copies`: with
  // three containers, the fourth stripelet is in the first again.
  const uint32_t cid = backendCids_[copies.size() % backendCids_.size()];
  Node* file =
      cluster.tree.Create(*cluster.tree.Find(FileTree::Root(backendCids_[0])), FTRegular, cid);
  // With no chunks and the data in the primary fid, one fid is enough to name any fragment.
  file->attr->set_chunksize(0);
  file->attr->set_datainprimaryfid(true);
  for (uint64_t at = 0; at < settings.stripeDepth; at += kPageSize)
    PutBlock(file, at, kPageSize, ZeroPage());
  // Also creates the gateway's copy, which has its full size at once but gets its pages only as
  // Append fills them.
  copies[file->fid].attr->set_size(settings.stripeDepth);
  return file;
}

void Tier::Append(std::string_view bytes, Vcd* vcd) {
  while (!bytes.empty()) {
    if (!stripelet_ || filled_ == settings.stripeDepth) {
      // Has to look at stripelet_ before the next line replaces it: only the very first stripelet
      // starts at 13, later ones at 0.
      filled_ = stripelet_ ? 0 : 13;  // so that no block begins with a page
      stripelet_ = NewStripelet();
    }
    // What does not fit goes on in the next stripelet as another fragment. With a depth of 1048576
    // and 1048000 filled, 1000 bytes become 576 at the end of this one and 424 at offset 0 of the
    // next.
    const uint32_t length = std::min(bytes.size(), settings.stripeDepth - filled_);
    Put(stripelet_, filled_, bytes.substr(0, length));
    // Shares again each page that the piece touched, the first included, since it may have been
    // shared when it was only partly filled.
    for (uint64_t page = filled_ / kPageSize; page * kPageSize < filled_ + length; ++page) {
      copies[stripelet_->fid].pages[page] = stripelet_->pages[page];
    }
    vcd->fragments.push_back({stripelet_->fid, filled_, length});
    filled_ += length;
    // Only now do both sides have the last pages, so that they end up sharing the new buffer.
    if (filled_ == settings.stripeDepth) Compact(stripelet_, &copies[stripelet_->fid]);
    bytes.remove_prefix(length);
  }
}

// An object is named by the files that hold it, see testing/cloud_library.
void Tier::PutRow(const Node& file, const Vcd& vcd, const std::string& cloudId) {
  const auto table = mapTables_.find(cluster.containers.at(file.fid.cid).volume);
  if (table == mapTables_.end()) return;
  tirngateway::ClVcdMapEntryVal value;
  // A corrupt cluster is told by an object id of 0; offset and length stay as they were. The
  // offset is that of the first fragment, the length the sum of all.
  value.mutable_objectid()->set_id(vcd.isCorrupt ? 0 : vcd.seqnum);
  value.mutable_objectid()->set_cloudid(!cloudId.empty() ? cloudId
                                                         : Text(vcd.fragments.front().fid) + ' ' +
                                                               Text(vcd.fragments.back().fid));
  value.set_offset(vcd.fragments[0].offset);
  for (const Vcd::Fragment& fragment : vcd.fragments) value.set_len(value.len() + fragment.length);
  // Big-endian, so that the table's byte order is the order of the numbers: 255 ends in 00 ff and
  // sorts before 256, which ends in 01 00.
  const uint64_t numbers[] = {htobe64(kVcdCycle), htobe64(vcd.seqnum)};
  const std::string key(reinterpret_cast<const char*>(numbers), sizeof numbers);
  Tablet* tablet = cluster.tables().At(table->second, key);
  // The tablet's mutex is taken second: callers already hold the cluster's, which At wants too.
  std::lock_guard lock(tablet->mutex);
  // The time is 1 on each call, so a row written again by MarkCorrupt or SetCloudId replaces its
  // value instead of adding a version.
  tablet->rows[key][1].columns["v"][1] = value.SerializeAsString();
}

void Tier::Offload(Node* file, uint64_t first, uint64_t count) {
  // kAll is handled apart because adding `first` to it could wrap around and end the loop at once.
  const uint64_t end = count == kAll ? kAll : first + count;
  for (uint64_t at = NextCluster(*file, first); at < end; at = NextCluster(*file, at + 1)) {
    if (file->purged.contains(at)) continue;
    const auto vcd = std::make_shared<Vcd>();
    vcd->seqnum = ++lastNumber;
    std::string bytes;
    size_t written = 0;
    for (uint64_t i = 0; i < kPages; ++i) {
      const auto found = file->pages.find(at * kPages + i);
      const Page page = found == file->pages.end() ? ZeroPage() : found->second;
      // A cluster has one compressor, that of its first packed page. If three pages were packed by
      // 2, 3 and 2, the first and last are stored packed and the middle one as plain bytes.
      if (page.packed && (vcd->ctype == 0 || vcd->ctype == page.compressor)) {
        vcd->ctype = page.compressor;
        vcd->blocks[i] = {XorCrc32::Compute(page.packed.get(), page.packedSize), page.packedSize};
        bytes.append(page.packed.get(), page.packedSize);
      } else {
        vcd->blocks[i].crc = page.crc;
        bytes.append(page.bytes.get(), kPageSize);
      }
      // Marks the end of the last page that exists, so holes behind it are not stored, while those
      // before it are stored as zeros. NextCluster returned a cluster with at least one page, so
      // there is something to append and PutRow finds a first fragment.
      if (found != file->pages.end()) written = bytes.size();
    }
    Append(std::string_view(bytes).substr(0, written), vcd.get());
    // Only marks the cluster: its pages stay in the file, and it is MayRead that turns readers
    // away. That is why Recall need only erase the mark.
    file->purged[at] = vcd;
    PutRow(*file, *vcd, "");
  }
}

void Tier::Offload(const std::string& path, uint64_t first, uint64_t count) {
  std::lock_guard lock(cluster.mutex);
  if (Node* file = cluster.Walk(path)) Offload(file, first, count);
}

void Tier::Recall(const std::string& path, uint64_t first, uint64_t count) {
  std::lock_guard lock(cluster.mutex);
  Node* const file = cluster.Walk(path);
  if (!file) return;
  std::erase_if(file->purged, [=](const auto& purged) {
    // Subtracts rather than adding first and count, so a count of kAll cannot overflow. Stripelets
    // and map rows are left as they are.
    return purged.first >= first && purged.first - first < count;
  });
}

size_t Tier::CountPurged(const std::string& path) {
  std::lock_guard lock(cluster.mutex);
  return cluster.Walk(path)->purged.size();
}

// ---- Faults

void Tier::FlipBit(const std::string& path, uint64_t number, Copy copy) {
  std::lock_guard lock(cluster.mutex);
  const Vcd::Fragment& fragment = cluster.Walk(path)->purged.at(number)->fragments[0];
  Node* file = copy == kBackend ? cluster.tree.Find(fragment.fid) : &copies.at(fragment.fid);
  const uint64_t at = fragment.offset + fragment.length / 2;
  // Goes through Put rather than changing the byte in place, because the backend and the gateway's
  // copy may share the page's buffer and only one of them is to change. The checksums in the Vcd
  // stay those of the original bytes.
  std::string byte = ReadFile(*file, at, 1);
  byte[0] ^= 4;
  Put(file, at, byte);
}

void Tier::MarkCorrupt(const std::string& path, uint64_t number) {
  std::lock_guard lock(cluster.mutex);
  const Node& file = *cluster.Walk(path);
  file.purged.at(number)->isCorrupt = true;
  // The empty id selects the name made from the fragments, so an id given by SetCloudId before is
  // lost.
  PutRow(file, *file.purged.at(number), "");
}

void Tier::SetCloudId(const std::string& path, uint64_t number, const std::string& cloudId) {
  std::lock_guard lock(cluster.mutex);
  const Node& file = *cluster.Walk(path);
  PutRow(file, *file.purged.at(number), cloudId);
}

// ---- Tokens

void Tier::RevokeTokens() {
  std::lock_guard lock(cluster.mutex);
  // The number is part of what AccessToken hashes, so tokens made before no longer match. Location
  // tokens are looked up in `scans` instead and have to be removed there.
  ++secret_;
  scans.clear();
}

// All end alike.
std::string Tier::AccessToken(const Fid& fid, uint32_t uid, uint64_t expiry) const {
  // Nothing is stored for a token: MayRead computes it again from the request and compares.
  // Another file, user, expiry or secret gives another text to hash.
  const std::string grant = Text(fid) + ' ' + std::to_string(uid) + ' ' + std::to_string(expiry) +
                            ' ' + std::to_string(secret_);
  return std::to_string(std::hash<std::string>()(grant)) + " token";
}

int Tier::MayRead(const Node& file, const ReadFileRequest& request, uint64_t start,
                  uint64_t end) const {
  if (copies.contains(file.fid)) {
    const std::string& token = request.tieredaccesstoken();
    // With map tables, a token that is present but empty is accepted; one that is absent still
    // goes through the check below.
    if (settings.hasMapTable && request.has_tieredaccesstoken() && token.empty()) return 0;
    const uint64_t expiry = request.tieredtokenexpirytime();
    // The expiry comes from the request, but it is hashed into the token, so changing it makes the
    // comparison fail.
    return expiry >= Now() && token == AccessToken(file.fid, request.creds().uid(), expiry)
               ? 0
               : EACCES;
  }
  // Finds the first offloaded cluster at or after the one that holds `start`. With clusters of
  // 65536 bytes and cluster 2 offloaded, a read from 100000 to 131072 passes, while one that ends
  // a byte later gets kTiered. An empty range passes.
  const auto purged = file.purged.lower_bound(start / kClusterSize);
  return start < end && purged != file.purged.end() && purged->first * kClusterSize < end ? kTiered
                                                                                          : 0;
}

}  // namespace kivo::fs::standin
