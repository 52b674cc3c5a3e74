// Single sign-on: a user who has logged in holds a token in place of tickets. The location service
// (DIVA) of each cluster gives a ticket for it, over HTTPS.
#pragma once

#include <optional>
#include <string>

namespace kivo::fs {

// Where things are. An empty path stands for none.
struct TokenExchange {
  std::string accessTokenPath = "/tmp/kivoToken";  // the token, replaced by each answer's new one
  std::string refreshTokenPath;
  std::string ticketPath = "/tmp/kivoticket_0";
  std::string clusterConfPath;  // none: the installation's clusters file
  std::string trustStorePath;   // none: the installation's; its certificates vouch for the service
  std::string cluster;          // whose ticket the caller needs, if it needs one most
  std::optional<std::string> userName = {};
  bool verbose = false;  // shows libcurl's doings, also when KIVO_SSO_LIB_DEBUG is set
};

// Gets a ticket from every cluster of the clusters file, the caller's first, and puts each into the
// ticket file at once: the next cluster may be one that is down, for minutes. Returns 0 when there
// is a new one, or another thread has just got it, else -1. A cluster that gave none keeps the
// ticket it had. One exchange runs at a time; the others wait.
[[nodiscard]] int getTicketFromToken(const TokenExchange& exchange);

// Asks one host of a cluster for a ticket, and keeps the new token that comes with it. Returns 0,
// an error of libcurl's, the status that the service gave, or -1 for an answer without a ticket.
// `ip` is an address as a URL has it.
[[nodiscard]] int SendRequestInternal(const TokenExchange& exchange, const std::string& ip,
                                      int port, const std::string& cluster, std::string* ticket);

}  // namespace kivo::fs
