/*
 * Answers NFS and MOUNT calls out of one block of memory, which holds a few constants, the files'
 * bytes and the directory's listings, encoded once at the start. A call becomes a heap object that
 * reads the RPC header, gathers its results and hands them over for sending, with spans of that
 * memory behind them. The callback at the end of the sending deletes the object, so nothing may
 * touch it after Reply. A WRITE whose data have not all come first fetches the rest straight into
 * the file, and replies from that callback.
 */
#include "testing/onc/nfs_program.h"

#include <algorithm>

#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_workarea.h"
#include "testing/onc/xdr.h"

namespace kivo::fs::standin {
namespace {

enum : uint32_t { kAccepted = 0, kNoSuchProcedure = 3, kGarbage = 4 };  // how a call was taken
enum : uint32_t { kNfsOk = 0, kNfsNoEntry = 2, kNfsTooBig = 27 };

constexpr std::string_view kRoot = "/";

// The memory begins with the words 0, 0, 1: padding, and the two ways in which a listing ends.
constexpr size_t kConstants = 12;

// A call of either program, from its arrival until its reply has left.
struct Exchange {
  Exchange(RpcBinding* r, RpcCallContext* ctx) : binding(r), context(ctx), in{ctx->message()} {
    xid = in.Word();
    in.Take(20);
    for (int i = 0; i < 2; i++) in.Word(), in.Opaque();  // credentials and verifier
  }
  // Lets End delete a Call through its base, which is what counts it as ended.
  virtual ~Exchange() = default;

  // With the results, and behind them two more pieces.
  void Reply(uint32_t taken, std::span<char> data = {}, std::span<char> tail = {}) {
    // Over TCP a record mark goes first: the last-fragment bit and the length behind it. The 24
    // are the six words of the reply header, so an answer to NULL is marked 0x80000018.
    XdrWriter out;
    if (!context->getRdmaWA())
      out.Word(0x80000000 | (24 + results.bytes.size() + data.size() + tail.size()));
    head = out.Words({xid, 1, 0, 0, 0, taken}).bytes + results.bytes;
    vectors[0] = {head.data(), head.size()};
    // The head goes into the call's own reply buffer if it fits behind the room for the RDMA
    // header. Otherwise it is sent from the string, which lives as long as this object.
    if (context->getRdmaHeaderSize() + head.size() <= context->getReplyBufLen()) {
      vectors[0].iov_base = context->getReplyBuf() + context->getRdmaHeaderSize();
      std::ranges::copy(head, static_cast<char*>(vectors[0].iov_base));
    }
    size_t count = 1;
    for (std::span<char> piece : {data, tail})
      if (!piece.empty()) vectors[count++] = {piece.data(), piece.size()};
    binding->SendONCReply(context, {vectors, count}, End, this, &wa);
  }
  static void End(void* arg, int err) {
    // A success leaves an earlier error in place, so that a failure of GetData is still known
    // after ReleaseResources.
    std::unique_ptr<Exchange> exchange(static_cast<Exchange*>(arg));
    if (err) exchange->error = err;
  }

  RpcBinding* binding;
  RpcCallContext* context;
  XdrReader in;  // the arguments
  uint32_t xid;
  XdrWriter results;
  std::string head;
  iovec vectors[3];
  RpcWorkArea wa;
  int error = 0;
};

}  // namespace

struct NfsProgram::Call final : Exchange {
  Call(NfsProgram* program, RpcBinding* r, RpcCallContext* ctx)
      : Exchange(r, ctx), program(program) {}
  ~Call() override {
    // Set before the count, so whoever sees the call ended sees its error too.
    if (error) program->lastError = error;
    program->ended++;
  }

  void Serve(uint32_t procedure);
  void Read(std::string_view handle);
  void Write(std::span<char> file);
  void List(bool plus);

  NfsProgram* program;
  char padding[4];
};

NfsProgram::NfsProgram(const std::map<std::string, size_t>& sizes) : RpcProgram(kId) {
  size_t total = kConstants;
  // For a name of n bytes, padded by at most 3, the two entries take 24 + 120 bytes and three
  // names: at most 144 + 3n + 9. For "file" that is 156 of the 172 set aside. The memory must not
  // be resized later, as spans point into it.
  for (const auto& [name, size] : sizes) total += size + 160 + 3 * name.size();  // with its entries
  memory_.resize(total);
  memory_[kConstants - 1] = 1;
  char* next = memory_.data() + kConstants;
  for (const auto& [name, size] : sizes) {
    files_.emplace(name, File{files_.size() + 2, {next, size}});
    next += size;
  }
  for (bool plus : {false, true}) {
    // With n files, starts gets n + 1 offsets: entry i lies from starts[i] to starts[i + 1]. When
    // the first entry is written there is one offset, so its cookie is 1.
    Listing& listing = listings_[plus] = {next, {0}};
    XdrWriter out;
    for (const auto& [name, file] : files_) {
      out.Word(1).Hyper(file.id).Opaque(name).Hyper(listing.starts.size());
      if (plus) out.Word(1).Raw(Attributes(name)).Word(1).Opaque(name);
      listing.starts.push_back(out.bytes.size());
    }
    next = std::ranges::copy(out.bytes, next).out;
  }
}

const NfsProgram::File& NfsProgram::Find(std::string_view handle) const {
  // An unknown handle falls back to the first file in name order, so there must be at least one.
  const auto found = files_.find(handle);
  return (found == files_.end() ? files_.begin() : found)->second;
}

std::string NfsProgram::Attributes(std::string_view handle) const {
  const bool isRoot = handle == kRoot;
  const uint64_t size = isRoot ? 4096 : Find(handle).bytes.size();
  XdrWriter out;
  out.Words({isRoot ? 2u : 1u, 0777, 1, 0, 0}).Hyper(size).Hyper(size);  // type, mode, links, owner
  out.Hyper(0).Hyper(1).Hyper(isRoot ? 1 : Find(handle).id);             // device, file system
  return out.Words({1, 0, 1, 0, 1, 0}).bytes;                            // times
}

void NfsProgram::RequestArrived(RpcBinding* r, RpcCallContext* ctx) {
  calls++;
  (new Call(this, r, ctx))->Serve(ctx->getProcedureId());
}

// A 0 behind a status leaves out attributes that a reply may carry.
void NfsProgram::Call::Serve(uint32_t procedure) {
  const std::string_view handle = in.Opaque();
  switch (procedure) {
    case kNull:
      break;
    case kGetAttr:
      results.Word(kNfsOk).Raw(program->Attributes(handle));
      break;
    case kLookup:
      if (const std::string_view name = in.Opaque(); program->files_.contains(name)) {
        results.Word(kNfsOk).Opaque(name).Word(1).Raw(program->Attributes(name)).Word(0);
      } else {
        results.Words({kNfsNoEntry, 0});
      }
      break;
    case kAccess:
      results.Words({kNfsOk, 0, in.Word()});
      break;
    case kRead:
      return Read(handle);
    case kWrite:
      return Write(program->file(handle));
    case kReadDir:
    case kReadDirPlus:
      return List(procedure == kReadDirPlus);
    case kFsInfo:
      results.Words({kNfsOk, 0, kMaxTransfer, kMaxTransfer, 1, kMaxTransfer, kMaxTransfer, 1});
      results.Word(kMaxTransfer).Hyper(INT64_MAX).Words({1, 0, 8});
      break;
    case kPathConf:
      results.Words({kNfsOk, 0, 1, 64, 1, 1, 0, 1});
      break;
    default:
      return Reply(kNoSuchProcedure);
  }
  Reply(kAccepted);
}

void NfsProgram::Call::Read(std::string_view handle) {
  const std::span<char> file = program->file(handle);
  // An offset past the end leaves nothing to read. Of 1000 bytes asked for at 1048000 in a file of
  // 1048576, 576 are given, with the end flag set.
  const std::span<char> rest = file.subspan(std::min<uint64_t>(in.Hyper(), file.size()));
  const uint32_t count = std::min<size_t>(in.Word(), rest.size());
  if (!in.ok) return Reply(kGarbage);
  // A directory is for the kernel to mount, and Linux 6.1.176 misreads one byte without attributes.
  const bool hasAttributes = program->files_.size() > 1;
  results.Words({kNfsOk, hasAttributes}).Raw(hasAttributes ? program->Attributes(handle) : "");
  results.Words({count, count == rest.size(), count});
  // The padding is taken from the zeros that the memory begins with, so it is registered whenever
  // the data are.
  Reply(kAccepted, rest.first(count), program->memory().first(XdrPadding(count)));
}

void NfsProgram::Call::Write(std::span<char> file) {
  const uint64_t offset = in.Hyper();
  in.Take(8);  // the count once more, and how stable
  const uint32_t count = in.Word();
  const std::string_view here = in.rest.substr(0, count);
  const bool byRdma = context->getRdmaWA();
  const size_t sent = in.rest.size() + RpcBinding::GetGetdataLen(context);
  if (!in.ok || (!byRdma && sent != count + XdrPadding(count))) return Reply(kGarbage);
  // The offset is checked first, so that the subtraction cannot wrap.
  if (offset > file.size() || count > file.size() - offset) {
    results.Words({kNfsTooBig, 0, 0});
    return Reply(kAccepted);
  }
  results.Words({kNfsOk, 0, 0, count, 2}).Hyper(1);
  char* const place = file.data() + offset;
  std::ranges::copy(here, place);
  if (here.size() == count) return Reply(kAccepted);

  vectors[0] = {place + here.size(), count - here.size()};
  // By TCP the padding is in the stream and has to be taken out of it; by RDMA only the data are
  // fetched.
  vectors[1] = {padding, XdrPadding(count)};
  auto arrived = [](void* arg, int err) {
    auto* call = static_cast<Exchange*>(arg);
    call->error = err;
    if (err) return call->binding->ReleaseResources(call->context, End, call, &call->wa);
    call->Reply(kAccepted);
  };
  binding->GetData(context, {vectors, byRdma ? 1u : 2u}, {}, arrived, static_cast<Exchange*>(this),
                   &wa);
}

void NfsProgram::Call::List(bool plus) {
  const auto& [entries, starts] = program->listings_[plus];
  const size_t all = starts.size() - 1, first = std::min<uint64_t>(in.Hyper(), all);
  in.Take(plus ? 12 : 8);  // the cookie's verifier, and a limit for the names alone
  const uint32_t most = in.Word();
  if (!in.ok) return Reply(kGarbage);
  results.Words({kNfsOk, 0}).Hyper(0);
  // 16 bytes of results and 8 for the end surround the entries. With a limit of 52 one entry of 28
  // bytes fits, with 51 none.
  size_t end = first;
  while (end < all && results.bytes.size() + starts[end + 1] - starts[first] + 8 <= most) end++;
  // The tail is the words 0, 0 if more entries are left, or 0, 1 from the fourth byte on if this
  // was the last.
  Reply(kAccepted, {entries + starts[first], entries + starts[end]},
        program->memory().subspan(end == all ? 4 : 0, 8));
}

void MountProgram::RequestArrived(RpcBinding* r, RpcCallContext* ctx) {
  auto* call = new Exchange(r, ctx);
  const uint32_t procedure = ctx->getProcedureId();
  if (procedure == kMnt) call->results.Word(0).Opaque(kRoot).Words({1, 1});  // AUTH_SYS alone
  call->Reply(procedure == kNull || procedure == kMnt || procedure == kUmnt ? kAccepted
                                                                            : kNoSuchProcedure);
}

}  // namespace kivo::fs::standin
