// What all handles of the table interface have in common, and how its calls check their arguments.
#pragma once

#include <cerrno>
#include <cstdint>
#include <initializer_list>
#include <string>

#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/common/errors.h"
#include "fs/common/guarded.h"
#include "fs/common/memory/string_ref.h"
#include "fs/common/trace/trace.h"
#include "include/kivo/pelq.h"

namespace kivo::fs {

enum class PELQ_HANDLE_TYPE {
  INVAL_HANDLE,
  CONNECTION,
  CLIENT,
  ADMIN,
  COLDESC,
  RESULT,
  TABLE,
  OP,
  INODE_FLUSHER,
};

// A caller's untyped handle points at the class of its kind, never at this base.
class KivoDBHandle : public ClientAsyncHandle {
 public:
  explicit KivoDBHandle(PELQ_HANDLE_TYPE type) : handleType(type) {}
  KivoDBHandle(const KivoDBHandle&) = delete;
  KivoDBHandle& operator=(const KivoDBHandle&) = delete;
  virtual ~KivoDBHandle() = default;

  void doWork() override {}

  const PELQ_HANDLE_TYPE handleType;
};

inline constexpr char kInProgress[] = "An asynchronous operation is already in progress.";
inline constexpr char kNegativeTime[] = "timestamp cannot be negative";
inline constexpr char kTimeTooLarge[] = "timestamp is too large";

struct Refusal {
  bool applies;
  const char* text;  // a literal without a percent sign
};
using RefusalList = std::initializer_list<Refusal>;

// EINVAL, after logging it, for the first that applies; ENOTCONN in a forked child.
[[nodiscard]] int Refuse(RefusalList refusals);

// The whole of a call that returns its outcome.
template <class Work>
[[nodiscard]] int32_t Checked(RefusalList refusals, Work work) noexcept {
  const int err = Refuse(refusals);
  return err != 0 ? err : Guarded(work);
}

// The whole of a call that has a callback. `start` returns an error unless the callback will come;
// `refused` then calls it.
template <class Start, class Refused>
[[nodiscard]] int32_t Started(bool hasCallback, RefusalList refusals, Start start,
                              Refused refused) {
  if (!hasCallback) return Refuse({{true, "callback is NULL"}});
  if (const int err = Checked(refusals, start)) refused(err);
  return 0;
}

inline StringRef Bytes(const void* bytes, size_t length) {
  return bytes ? StringRef(static_cast<const char*>(bytes), length) : StringRef();
}

// For a log line.
inline std::string NameText(StringRef name) { return std::string(name.data() ? name : "(nil)"); }

// Writes out what the log holds back, before a program that is done with a handle may end.
void FlushTraceOutput();

}  // namespace kivo::fs

// Exports a function of the same source file under a second name.
#define KIVO_ALIAS(name, target) KIVO_EXPORT decltype(target) name __attribute__((alias(#target)))
