/*
 * Trades an access token, and a refresh token if there is one, for tickets, and files these in the
 * ticket file. getTicketFromToken checks the files, takes a lock for the whole process and goes
 * through the configured clusters, the preferred one first. For each it tries one address after
 * another until an HTTPS request brings a ticket, which is written out before the next cluster is
 * asked. The tokens are read anew for each request, so an access token renewed by one answer is
 * used in the next.
 */
#include "fs/common/security/token_exchange.h"

#include <curl/curl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>
#include <mutex>

#include "fs/common/cluster/clusterconf.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/files.h"
#include "fs/common/local_time.h"
#include "fs/common/security/cryptoapi.h"
#include "fs/common/security/key_file.h"
#include "fs/common/security/leave_no_trace.h"
#include "fs/common/security/ticket_file.h"
#include "fs/common/security/ticket_store.h"
#include "fs/common/trace/security_log.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

constexpr int kPort = 7443;
// Both limits hold for a single address. Silent addresses add up, 10 seconds each, while other
// threads wait for the lock in getTicketFromToken.
constexpr long kConnectSeconds = 10;
constexpr long kTotalSeconds = 60;
constexpr size_t kMaxResponse = 1 << 20;

// Such as 2024-03-02 09:05:03,004.
std::string GetLogTime() {
  timeval now;
  gettimeofday(&now, nullptr);
  std::string text = LogTime(now);
  text.pop_back();  // thousandths do here
  return text;
}

bool IsReadableAndWritable(const std::string& path) {
  // access() judges by the real uid, not the effective one, and leaves its reason in errno for the
  // callers' messages.
  return access(path.c_str(), R_OK | W_OK) == 0;
}

// Tokens may be cut into lines. An empty text when there is no such file.
std::string ReadToken(const std::string& path) {
  std::string token;
  // A file that cannot be read looks the same as a missing one: the request then goes out with an
  // empty token.
  if (ReadFile(path, &token) != 0) return {};
  // This also takes off the newline that UpdateTokens puts at the end.
  std::erase_if(token, [](char c) { return c == '\n' || c == '\r'; });
  return token;
}

std::string ToBase64(const std::string& bytes) {
  // Four characters for each three bytes begun: 10 bytes need (10 + 2) / 3 * 4 = 16.
  std::string text((bytes.size() + 2) / 3 * 4, 0);
  size_t length = 0;
  int err =
      encodeBase64({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, text, &length);
  text.resize(err == 0 ? length : 0);
  return text;
}

bool ParseResponse(const std::string& text, GetJwtTicketResponse* response) {
  std::vector<uint8_t> bytes(getDecodedLength(text));
  size_t length = 0;
  // Base64 comes in groups of four characters, so other lengths are refused before decoding.
  // Parsing covers the bytes really written, which padding can make fewer than the buffer holds.
  return text.size() % 4 == 0 && decodeBase64(text, bytes, &length) == 0 &&
         response->ParseFromArray(bytes.data(), static_cast<int>(length));
}

size_t WriteMemoryCallback(const char* contents, size_t size, size_t count, void* arg) {
  auto response = static_cast<std::string*>(arg);
  // Taking fewer bytes than offered makes libcurl break off the transfer, so an endless answer
  // cannot fill the memory.
  if (response->size() + size * count > kMaxResponse) return 0;
  response->append(contents, size * count);
  return size * count;
}

// When the file was written last; zero when there is none.
int ModifiedTime(const std::string& path, timespec* time) {
  struct stat status = {};
  // A missing file is no error: the zeroed status then gives time 0, which getTicketFromToken
  // takes to mean that there is no file.
  if (stat(path.c_str(), &status) != 0 && errno != ENOENT) {
    SecurityLog(0, "unable to stat %s errno %d\n", path.c_str(), errno);
    return -1;
  }
  *time = status.st_mtim;
  return 0;
}

// The text without the lines that are no tickets: readers stop there, and miss what follows.
std::string WithoutDamage(std::string_view text) {
  std::string good;
  std::string_view cluster, ticket;
  // `text` still begins where the entry began, while `rest` is already past it. The difference is
  // what NextEntry consumed: with 100 bytes before and 60 after, the first 40 are copied
  // unchanged.
  for (std::string_view rest = text; NextEntry(&rest, &cluster, &ticket); text = rest) {
    // A throwaway store does the checking, so a line counts as good by the same rules that readers
    // of the file apply.
    if (TicketAndKeyStore().SetTicketAndKeyWithEncodedString("", ticket) == 0)
      good += text.substr(0, text.size() - rest.size());
  }
  return good;
}

int UpdateTokens(const GetJwtTicketResponse& response, const std::string& accessTokenPath) {
  // Also the result when the answer simply brings no new token; the caller logs it and goes on.
  if (response.accesstoken().empty()) return -1;
  return ReplaceFile(accessTokenPath, response.accesstoken() + "\n") == 0 ? 0 : -1;
}

// Asks the hosts of a cluster, one address after the other, until one gives a ticket.
bool GetTicketOf(const ClusterConfEntry& cluster, const TokenExchange& exchange,
                 std::string* ticket) {
  for (const DIVAHost& host : cluster.GetDIVAHosts()) {
    for (const IpAddr& ip : host.GetIPs()) {
      // An IPv6 address needs brackets in a URL, else its colons run into the one before the port:
      // [fd00::1]:7443.
      std::string address = ip.has_ipv6() ? "[" + ip.toString() + "]" : ip.toString();
      // Whatever went wrong, be it the connection, the status or the ticket, the next address gets
      // its turn. None is tried twice.
      if (SendRequestInternal(exchange, address, kPort, cluster.GetClusterName(), ticket) == 0) {
        return true;
      }
    }
  }
  return false;
}

}  // namespace

// The result can be a CURLcode, the status from the answer or -1, and these ranges overlap, so
// callers can rely only on 0 meaning success.
int SendRequestInternal(const TokenExchange& exchange, const std::string& ip, int port,
                        const std::string& cluster, std::string* ticket) {
  GetJwtTicketRequest request;
  if (exchange.userName) request.set_username(*exchange.userName);
  request.set_authtoken(ReadToken(exchange.accessTokenPath));
  if (!exchange.refreshTokenPath.empty()) {
    request.set_refreshtoken(ReadToken(exchange.refreshTokenPath));
  }
  std::string body = ToBase64(request.SerializeAsString()), received;
  std::string url = "https://" + ip + ":" + std::to_string(port) + "/login/token";
  std::string trustStore = exchange.trustStorePath.empty() ? InstallPath("/conf/ssl_truststore.pem")
                                                           : exchange.trustStorePath;

  // Must be declared ahead of the handle: locals are destroyed in reverse order, so the cleanup of
  // curl still runs under it.
  LeaveNoTrace leaveNoTrace;  // until the connection is closed
  // Runs once for the process, even when several threads arrive together, and the result is kept:
  // after a failure each later call fails as well.
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_ALL);
  std::unique_ptr<CURL, void (*)(CURL*)> curl(curl_easy_init(), curl_easy_cleanup);
  if (ready != CURLE_OK || !curl) return CURLE_FAILED_INIT;
  // curl_easy_setopt takes its value through varargs and cannot convert it, so numbers have to be
  // passed as long. libcurl does not copy the POST body either; `body` must outlive the transfer.
  auto set = [&](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
  set(CURLOPT_URL, url.c_str());
  set(CURLOPT_POST, 1L);
  set(CURLOPT_POSTFIELDSIZE, static_cast<long>(body.size()));
  set(CURLOPT_POSTFIELDS, body.c_str());
  set(CURLOPT_CAINFO, trustStore.c_str());
  set(CURLOPT_CAPATH, nullptr);  // else the host's public authorities count as well
  set(CURLOPT_SSL_VERIFYPEER, 1L);
  set(CURLOPT_SSL_VERIFYHOST, 0L);  // hosts are dialled by address, which no certificate names
  set(CURLOPT_FAILONERROR, 1L);
  set(CURLOPT_NOPROXY, "*");
  set(CURLOPT_NOSIGNAL, 1L);  // the host program's handlers stay as they are
  set(CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  set(CURLOPT_TIMEOUT, kTotalSeconds);
  set(CURLOPT_VERBOSE, exchange.verbose || getenv("KIVO_SSO_LIB_DEBUG") ? 1L : 0L);
  set(CURLOPT_WRITEFUNCTION, WriteMemoryCallback);
  set(CURLOPT_WRITEDATA, &received);
  set(CURLOPT_USERAGENT, "libcurl-agent/1.0");
  // With CURLOPT_FAILONERROR an HTTP status of 400 or above ends here too, as does an answer
  // larger than kMaxResponse.
  if (CURLcode code = curl_easy_perform(curl.get()); code != CURLE_OK) {
    SecurityLog(0, "HTTP(s) Request failed with DIVA %s\n", curl_easy_strerror(code));
    return code;
  }

  GetJwtTicketResponse response;
  if (!ParseResponse(received, &response)) {
    SecurityLog(0, "Failed to parse response size recived %zu\n", received.size());
  }
  if (response.status() != 0) {
    SecurityLog(0, "Error : %s code : %d\n", response.error().c_str(), response.status());
    return response.status();
  }
  // The ticket becomes one word of a line.
  *ticket = response.kivoticket();
  int result = ticket->empty() || ticket->find_first_of(" \t\r\n") != std::string::npos ? -1 : 0;
  // A new access token is saved even when the ticket was unusable. Failure to save it shows in the
  // log but not in the result.
  int updated = UpdateTokens(response, exchange.accessTokenPath);
  SecurityLog(0, "%s updateticket status %d updateToken status %d from %s %s tid %lu\n",
              GetLogTime().c_str(), result, updated, cluster.c_str(), ip.c_str(), GetMyThreadId());
  return result;
}

int getTicketFromToken(const TokenExchange& exchange) {
  const std::string& ticketPath = exchange.ticketPath;
  // The ticket file may be missing, as the exchange can create it. One that exists must be open to
  // reading and writing, because its other entries are carried over.
  if (access(ticketPath.c_str(), F_OK) == 0 && !IsReadableAndWritable(ticketPath)) {
    SecurityLog(0, "%s invalid permissions errno %d\n", ticketPath.c_str(), errno);
    return -1;
  }
  // Checked before any request, because an answer may bring a new token that has to be written
  // here.
  if (!IsReadableAndWritable(exchange.accessTokenPath)) {
    SecurityLog(0, "%s unable to write to %s errno %d\n", GetLogTime().c_str(),
                exchange.accessTokenPath.c_str(), errno);
    return -1;
  }
  // Only logged: the exchange goes on, with an empty refresh token in the request.
  if (!exchange.refreshTokenPath.empty() && access(exchange.refreshTokenPath.c_str(), R_OK) != 0) {
    SecurityLog(0, "%s unable to read refreshToken %s \n", GetLogTime().c_str(),
                exchange.refreshTokenPath.c_str());
  }

  timespec before, now;
  // Has to be read before waiting for the lock. If two threads both see time 100 here and the
  // first writes the file at 105, the second finds 105 once it holds the lock, and returns 0
  // without a request of its own.
  if (ModifiedTime(ticketPath, &before) != 0) return -1;
  // One lock for all ticket paths in this process. Other processes are not held back by it, which
  // is why `put` reads the file again each time.
  static std::mutex getTicketMutex;
  std::lock_guard lock(getTicketMutex);
  if (ModifiedTime(ticketPath, &now) != 0) return -1;
  // ModifiedTime gives 0 for a missing file. One that vanished during the wait differs from before
  // as well, but must not count as renewed.
  bool exists = now.tv_sec != 0;
  if (exists && (now.tv_sec != before.tv_sec || now.tv_nsec != before.tv_nsec)) return 0;

  int numTickets = 0;
  std::string ticket;
  const auto put = [&](const std::string& cluster) {
    // Others may have put theirs there while this exchange went on.
    std::string tickets;
    struct stat status;
    const int err = ReadFile(ticketPath, &tickets, &status);
    // Without a file the text stays empty, and the first ticket starts a new one.
    if (err != 0 && err != ENOENT) return err;
    // Old content is examined only along with the first ticket. An untrusted file contributes
    // nothing, and a trusted one loses its damaged lines, since readers would stop there and miss
    // the tickets behind them.
    if (err == 0 && numTickets == 1) {
      tickets = TicketFile::IsTrusted(ticketPath, status) ? WithoutDamage(tickets) : "";
    }
    return ReplaceFile(ticketPath, ReplaceEntry(tickets, cluster, ticket));
  };
  const char* conf = exchange.clusterConfPath.empty() ? nullptr : exchange.clusterConfPath.c_str();
  ClusterConfParser parser(conf, ClusterConfParser::Options::kSkip);
  std::vector<ClusterConfEntry> clusters;
  while (const ClusterConfEntry* cluster = parser.GetNextEntry()) clusters.push_back(*cluster);
  // Moves the wanted cluster to the front and keeps the others in order: with c wanted, a, b, c, d
  // becomes c, a, b, d. If no name matches, nothing moves.
  std::ranges::stable_partition(clusters, [&](const ClusterConfEntry& cluster) {
    return cluster.GetClusterName() == exchange.cluster;
  });
  for (const ClusterConfEntry& cluster : clusters) {
    // A cluster that gives no ticket is passed over; a single ticket from any of them is enough
    // for success.
    if (!GetTicketOf(cluster, exchange, &ticket)) continue;
    ++numTickets;
    // Written at once, so tickets already obtained stay in the file even if a later write fails
    // and the call returns -1.
    if (int err = put(cluster.GetClusterName()); err != 0) {
      SecurityLog(0, "%s unable to write to %s errno %d numTickets %d tid %lu\n",
                  GetLogTime().c_str(), ticketPath.c_str(), err, numTickets, GetMyThreadId());
      return -1;
    }
  }
  return numTickets == 0 ? -1 : 0;
}

}  // namespace kivo::fs
