// Extended attributes, by fid.
#include <cstdlib>
#include <cstring>

#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/proto/fileserver.pb.h"

using namespace kivo::fs;

namespace {

// Where a value, or a list of names, goes.
struct Output {
  // Receives a buffer from malloc, which the caller has to free.
  char** bytes;
  // Receives the full length, even if the bytes did not fit or were not asked for.
  int* length;
  // The most bytes the caller will take; 0 asks for the length alone.
  size_t room;

  // The length is always needed, but bytes may be null when room is 0.
  bool IsComplete() const { return length && (bytes || room == 0); }
};

// ENODATA is an ordinary answer and stays out of the log. The error is handed back so that callers
// can return it in one step.
int NotRead(const Op& op, const Fid& fid, int err) {
  if (err != ENODATA) {
    OP_TRACE(op, Err, "rpc error %s(%d) for file %s", STRERROR(err), err, fid.Text().c_str());
  }
  return err;
}

// A value that does not fit is no error: with 10 bytes and room for 4 the result is 0, the length
// 10, and no buffer is given. The caller has to compare the length with its room before it touches
// the bytes.
Task<int> GetValue(Op& op, Fid fid, const char* name, Output result) {
  *result.length = 0;
  GetXAttrResponse response;
  if (int err = co_await ops::GetXAttr(op, fid, name, &response)) {
    co_return NotRead(op, fid, err == ENOENT ? ENODATA : err);
  }
  const std::string& value = response.value();
  if (result.room != 0 && value.size() <= result.room) {
    // An empty value still gets a buffer of one byte, since malloc(0) may give null and would look
    // like ENOMEM.
    auto* copy = static_cast<char*>(malloc(std::max<size_t>(value.size(), 1)));
    if (!copy) co_return ENOMEM;
    value.copy(*result.bytes = copy, value.size());
  }
  *result.length = value.size();
  co_return 0;
}

// Packs the names one after another, each with its final zero, while the length counts all of
// them. Two names of 6 characters need 14 bytes; with room for 10 the first is copied, the second
// is not, and the length is still 14.
Task<int> ListNames(Op& op, Fid fid, Output result) {
  *result.length = 0;
  ListXAttrResponse response;
  const int err = co_await ops::ListXAttr(op, fid, &response);
  if (err != 0 && err != ENOENT) co_return NotRead(op, fid, err);
  // For a blocking call ENOENT is an empty list, and *bytes stays as it was. The callback form
  // goes on with no names and sets *bytes below.
  if (err == ENOENT && op.waits()) co_return 0;
  char* list = nullptr;
  if (result.room != 0 && !(list = static_cast<char*>(malloc(result.room)))) co_return ENOMEM;
  size_t used = 0;
  for (const std::string& name : response.names()) {
    *result.length += name.size() + 1;
    // The >= keeps a byte for the final zero: 6 characters fit into 7 bytes but not into 6. A name
    // that is too long is passed over, so a shorter one after it may still be copied.
    if (used + name.size() >= result.room) continue;
    memcpy(list + used, name.c_str(), name.size() + 1);
    used += name.size() + 1;
  }
  // With room 0 there is no list: the callback form then sets *bytes to null, and the blocking one
  // leaves it alone.
  if (result.bytes && (list || !op.waits())) *result.bytes = list;
  co_return 0;
}

// No coroutine itself, it only picks the task. The name may be null when it lists.
Task<int> Read(Op& op, Fid fid, const char* name, bool lists, Output result) {
  return lists ? ListNames(op, fid, result) : GetValue(op, fid, name, result);
}

// The value is a view and the name a pointer, so the task copies neither, and the caller's memory
// has to last while it runs. The value may contain zeros, as its size is given.
Task<int> Set(Op& op, Fid fid, const char* name, std::string_view value) {
  const int err = co_await ops::SetXAttr(op, fid, name, value);
  if (err != 0) {
    OP_TRACE(op, Err, "setxattr %sfailed: rpc error %s(%d) for file %s", op.waits() ? "" : "async ",
             STRERROR(err), err, fid.Text().c_str());
  }
  co_return err;
}

// ENOENT becomes ENODATA in both forms, but only the callback form logs it.
Task<int> Remove(Op& op, Fid fid, const char* name) {
  int err = co_await ops::RemoveXAttr(op, fid, name);
  if (err == ENOENT && op.waits()) co_return ENODATA;
  if (err == ENOENT) err = ENODATA;
  if (err != 0) {
    OP_TRACE(op, Err, "removexattr failed: rpc error %s(%d) for file %s", STRERROR(err), err,
             fid.Text().c_str());
  }
  co_return err;
}

}  // namespace

extern "C" {

// The task is made only once the checks have passed, because ToFid must not meet a null fid.
KIVO_EXPORT int getxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen,
                            size_t size, bool listxattr) {
  const Output result{val, valLen, size};
  Call call(fs, kCode,
            {{fid && (name || listxattr), "getxattr/listxattr failed for NULL fid/name"},
             result.IsComplete()});
  return call ? call.Wait(Read(call.op(), ToFid(fid), name, listxattr, result)) : call.refusal();
}

// The Output is copied into the task, but what it points to is the caller's and has to stay until
// the callback comes.
KIVO_EXPORT void getxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val,
                                   int* valLen, size_t size, bool listxattr, void* creds,
                                   CallbackFunc cb, void* cbArg, void*) {
  const Output result{val, valLen, size};
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.getXAttrLLWASlab_,
                 {{fs, kNoFs},
                  {fid && (name || listxattr),
                   "getxattr_async_ll/listxattr_async_ll failed for NULL fid/name"},
                  result.IsComplete()});
  if (call) call.Start(ToFid(fid), Read(call.op(), ToFid(fid), name, listxattr, result));
}

KIVO_EXPORT int setxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value,
                            size_t size) {
  // Sizes above INT32_MAX are refused. Size 0 is allowed, but the value must not be null even
  // then.
  Call call(fs, kCode,
            {{fid && name && value, "setxattr failed for NULL fid/name/value"}, size <= INT32_MAX});
  return call ? call.Wait(Set(call.op(), ToFid(fid), name, {value, size})) : call.refusal();
}

// Name and value are not copied here, so the caller keeps both until the callback comes.
KIVO_EXPORT void setxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value,
                                   size_t size, void* creds, CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.setXAttrLLWASlab_,
                 {{fs, kNoFs},
                  {fid && name && value, "setxattr_async_ll failed for NULL fid/name/value"},
                  size <= INT32_MAX});
  if (call) call.Start(ToFid(fid), Set(call.op(), ToFid(fid), name, {value, size}));
}

KIVO_EXPORT int removexattr_ll(hdfsFS fs, FuseFid* fid, const char* name) {
  Call call(fs, kCode, {{fid && name, "removexattr failed for NULL fid/name"}});
  return call ? call.Wait(Remove(call.op(), ToFid(fid), name)) : call.refusal();
}

KIVO_EXPORT void removexattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, void* creds,
                                      CallbackFunc cb, void* cbArg, void*) {
  // A null fs, fid or name falls under one check with one message, where the other twins check fs
  // apart.
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.removeXAttrLLWASlab_,
                 {{fs && fid && name, "removexattr failed for NULL fs/fid/name"}});
  if (call) call.Start(ToFid(fid), Remove(call.op(), ToFid(fid), name));
}

}  // extern "C"
