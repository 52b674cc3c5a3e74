// How a process that serves a secure cluster, or speaks for its node, comes by the tickets and the
// server key it needs: from the files of the installation, else from the cluster's location service
// (DIVA).
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "fs/common/callback.h"
#include "fs/common/export.h"

namespace kivo::fs {

class RpcBinding;
enum ServerKeyType : int;

class KIVO_EXPORT SecurityHelper {
 public:
  // The file in which the installation keeps the tickets of its servers.
  static std::string GetServerTicketFileLocation();

  // Reads that file into the ticket store. The first also makes it this process's ticket file.
  [[nodiscard]] static int LoadKivoServerTicketEntries();
  [[nodiscard]] static int AddNewKivoServerTicketEntries();
  [[nodiscard]] static int SetTicketAndKeyWithEncodedString(const char* cluster,
                                                            std::string_view encoded);

  // Makes the ticket with which the node's own utilities call its servers: from the server ticket
  // of the clusters file's first cluster. Returns 0 or -1.
  [[nodiscard]] static int PopulateYormUtilsTicket(
      const std::string& serverTicketFile = GetServerTicketFileLocation());
  [[nodiscard]] static int PopulateYormUtilsTicketForKey(const std::string& serverTicketFile,
                                                         ServerKeyType type);

  // 0 when there is one, 2 when there is none.
  [[nodiscard]] static int CheckTicketPresence(const char* cluster, ServerKeyType type);
  [[nodiscard]] static int CheckKeyPresence(ServerKeyType type);

  // ---- From the location service. The nodes are asked one after the other, in their order, until
  // one answers; one that is about to take the lead is asked again every three seconds. Ends with
  // 0 when the thing is there or the cluster is not secure, 30 when no node answered, 1 when this
  // process may not have it, or another error. The bindings must live as long.

  // The cluster's server key, where it is this node's own cluster, and a server ticket for it.
  // Waits for the end. 35 on the first RPC queue, which does the work.
  [[nodiscard]] static int PopulateKivoServerKeyAwait(std::span<RpcBinding* const> divas,
                                                      const char* cluster);

  // The same without waiting, for threads of a dispatcher: the callback runs on the calling
  // thread's queue, or at once when there is nothing to fetch. Fetches only if the key is missing
  // with `checkKeyPresence`, else if the ticket is.
  static void PopulateKivoServerKey(std::span<RpcBinding* const> divas, const char* cluster,
                                    bool checkKeyPresence, CallbackFunc callback, void* arg);

  // A ticket for another cluster, from the location service of this one.
  static void PopulateKivoServerTicket(std::span<RpcBinding* const> divas, const char* cluster,
                                       const char* targetCluster, ServerKeyType type,
                                       CallbackFunc callback, void* arg);
};

}  // namespace kivo::fs
