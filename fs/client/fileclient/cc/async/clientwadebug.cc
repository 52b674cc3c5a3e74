/*
 * Tells a debug service which asynchronous operations are under way, from two separate sources.
 * Operations whose work areas come from the pools are read straight from the slabs, while the
 * host's own work areas enter a process-wide list through Init and leave it when their record is
 * destroyed. One lock covers joining, leaving and searching that list.
 */
#include "fs/client/fileclient/cc/async/clientwadebug.h"

#include "fs/client/fileclient/cc/base/work_areas.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

std::mutex listLock;  // guards the list, and the records on it
// Allocated and never deleted, so a record destroyed late in the exit of the process can still
// unlink itself.
auto& g_listed = *new List<ClientWADebugInfo, ClientWADebugInfo>;

}  // namespace

void FillClientWAInfo(PrintServerResponse* response) {
  for (const InFlightWork& work : g_asyncWASlabs.InFlight()) {
    ThreadInfo* info = response->add_threads();
    info->set_threadid(std::string(work.pool));
    info->set_threadwa(reinterpret_cast<uintptr_t>(work.workArea));
    info->set_cbarg(reinterpret_cast<uintptr_t>(work.cbarg));
    const std::string_view file = work.position.file_name();
    // Cuts the path down to the source tree: "/src/fs/client/a.cc" becomes "fs/client/a.cc". A
    // name without "/fs/" is kept whole.
    const size_t inTree = file.rfind("/fs/");
    StackInfo* stack = info->add_stacks();
    stack->set_filename(std::string(file.substr(inTree == file.npos ? 0 : inTree + 1)));
    stack->set_lineno(work.position.line());
  }
}

void ClientWADebugInfo::Init(ClientWAType type, void* wa) {
  std::lock_guard lock(listLock);
  waType = type;
  clWA = wa;
  // A second Init moves the record to the end rather than linking it twice, which keeps the list
  // ordered by the latest Init.
  Unlink();
  g_listed.push_back(this);
}

ClientWADebugInfo::~ClientWADebugInfo() {
  std::lock_guard lock(listLock);
  Unlink();
}

std::vector<void*> FetchClientWAInfo(ClientWAType type) {
  std::vector<void*> found;
  std::lock_guard lock(listLock);
  for (ClientWADebugInfo* info = g_listed.front(); info; info = g_listed.next(info)) {
    if (info->waType == type) found.push_back(info->clWA);
  }
  return found;
}

}  // namespace kivo::fs
