// What the client debug service tells of operations with a callback.
#pragma once

#include <vector>

#include "fs/queues/intrusive_list.h"

namespace kivo::fs {

class PrintServerResponse;

// Appends those in flight whose work areas come from a pool (base/work_areas.h): the pool's name,
// and the line at which each waits.
void FillClientWAInfo(PrintServerResponse* response);

enum ClientWAType {
  GETFILESYS = 1,
  OPEN,
  READ,
  WRITE,
  FILESTAT,
  CLOSE,
  OPENFID,
  CREATEFID,
  SYNCCONFIRM,
  DELETEFID,
  CREATEBUCKET,
  REMOVEBUCKET,
  CONTAINERASSIGN,
  DIVASENDRPC,
};

// Lists a work area of the host's own in the process, from Init to its end.
class ClientWADebugInfo : public ListNode<ClientWADebugInfo> {
 public:
  void Init(ClientWAType type, void* wa);
  ~ClientWADebugInfo();

  ClientWAType waType{};
  void* clWA = nullptr;
};

// The listed work areas of a kind, the oldest first.
std::vector<void*> FetchClientWAInfo(ClientWAType type);

}  // namespace kivo::fs
