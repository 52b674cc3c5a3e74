#include "fs/common/security/token_exchange.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/common/security/ossl_dynlib.h"
#include "fs/proto/security.pb.h"
#include "testing/login_service.h"
#include "testing/temp_home.h"
#include "testing/ticket.h"

namespace kivo::fs {

using standin::LoginService;

class TokenExchangeTest : public ::testing::Test {
 protected:
  TokenExchangeTest() {
    home_.Write("conf/ssl_truststore.pem", LoginService::Certificate());
    exchange_.accessTokenPath = home_.Write("token", "abc\ndef\n");
    exchange_.ticketPath = home_.path() / "ticket";
  }

  std::string Read(const std::string& path) {
    std::string text;
    return ReadFile(path, &text) ? "(none)" : text;
  }

  // The port of the services is fixed, so each process has loopback addresses of its own.
  std::string Host(int number) {
    const int pid = getpid();
    return "127." + std::to_string(1 + (pid >> 12) % 254) + "." + std::to_string(pid >> 4 & 0xFF) +
           "." + std::to_string((pid & 0xF) * 16 + number);
  }

  // Gives a ticket for the token and a new token, both with the name's mark.
  static std::string Grant(const std::string& name) {
    GetJwtTicketResponse response;
    response.set_status(0);
    response.set_kivoticket("ticket-" + name);
    response.set_accesstoken("token-" + name);
    return LoginService::Body(response);
  }

  kivo::testing::TempHome home_;
  TokenExchange exchange_;
};

TEST_F(TokenExchangeTest, EveryClusterGivesATicket) {
  home_.Write("conf/kivo-clusters.conf", "a secure=true " + Host(1) + ":7222;" + Host(2) + "\nb " +
                                             Host(3) + " " + Host(4) + "\nc " + Host(5) + "\n");
  const std::string old = EncodeEntry(standin::MakeTicket(std::string(32, 'k'), 7));
  home_.Write("ticket", "# mine\nb " + old + "\nc " + old + "\nd damaged\n");
  exchange_.userName = "ann";
  exchange_.refreshTokenPath = home_.Write("refresh", "again\n");

  std::vector<std::string> tokens;  // as they arrive: the exchanges follow each other
  auto answer = [&](const std::string& body) {
    return [&tokens, body](const GetJwtTicketRequest& request) {
      tokens.push_back(request.authtoken());
      EXPECT_EQ(request.username(), "ann");
      EXPECT_EQ(request.refreshtoken(), "again");
      return body;
    };
  };
  GetJwtTicketResponse refusal;
  refusal.set_status(5);
  refusal.set_error("x");
  // Nobody listens at the first address.
  LoginService second(Host(2), 7443, answer(Grant("a")));
  LoginService third(Host(3), 7443, answer(LoginService::Body(refusal)));
  LoginService fourth(Host(4), 7443, answer(Grant("b")));
  LoginService fifth(Host(5), 7443, answer(""));

  exchange_.verbose = true;
  ::testing::internal::CaptureStderr();
  ASSERT_EQ(getTicketFromToken(exchange_), 0);
  std::string log = ::testing::internal::GetCapturedStderr();
  EXPECT_NE(log.find("CAfile: "), std::string::npos);
  EXPECT_EQ(log.find("CApath: /"), std::string::npos) << "public authorities vouch for nobody here";
  EXPECT_EQ(tokens, (std::vector<std::string>{"abcdef", "token-a", "token-a", "token-b"}));
  EXPECT_EQ(Read(exchange_.ticketPath), "# mine\nc " + old + "\na ticket-a\nb ticket-b\n");
  EXPECT_EQ(Read(exchange_.accessTokenPath), "token-b\n");
  EXPECT_EQ(Read(exchange_.refreshTokenPath), "again\n");
  for (const std::string& path : {exchange_.ticketPath, exchange_.accessTokenPath}) {
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
  }
  EXPECT_NE(log.find("Error : x code : 5\n"), std::string::npos);
  EXPECT_EQ(log.find("ticket-"), std::string::npos);
  EXPECT_EQ(log.find("token-"), std::string::npos);
}

// The other one may be down, and named first.
TEST_F(TokenExchangeTest, TheCallersClusterWaitsForNoOther) {
  home_.Write("conf/kivo-clusters.conf", "a " + Host(1) + "\nb " + Host(2) + "\n");
  exchange_.cluster = "b";
  std::string before;
  LoginService other(Host(1), 7443, [&](const auto&) {
    before = Read(exchange_.ticketPath);
    home_.Write("ticket", before + "c new\n");  // by somebody else
    return Grant("a");
  });
  LoginService own(Host(2), 7443, [](const auto&) { return Grant("b"); });
  EXPECT_EQ(getTicketFromToken(exchange_), 0);
  EXPECT_EQ(before, "b ticket-b\n");
  EXPECT_EQ(Read(exchange_.ticketPath), "b ticket-b\nc new\na ticket-a\n");
}

TEST_F(TokenExchangeTest, FailuresKeepTicketAndToken) {
  GetJwtTicketResponse noTicket;
  noTicket.set_status(0);
  struct {
    const char* name;
    std::string body;
    int result;
  } cases[] = {
      {"no Base64", "%%%", -1},
      {"trailing line feed", Grant("a") + "\n", -1},
      {"no ticket", LoginService::Body(noTicket), -1},
      {"two words", Grant("a b"), -1},
      {"HTTP error", "", 22},
      {"too large", std::string(2 << 20, 'A'), 23},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    home_.Write("token", "abc\n");
    LoginService service("127.0.0.1", 0, [&](const auto&) { return c.body; });
    std::string ticket;
    EXPECT_EQ(SendRequestInternal(exchange_, "127.0.0.1", service.port(), "a", &ticket), c.result);
  }
  // Another's certificate.
  exchange_.trustStorePath = home_.Write("empty.pem", "");
  LoginService service("127.0.0.1", 0, [](const auto&) { return Grant("a"); });
  std::string ticket;
  EXPECT_GT(SendRequestInternal(exchange_, "127.0.0.1", service.port(), "a", &ticket), 0);
  EXPECT_EQ(ticket, "");
  EXPECT_EQ(ERR_peek_error(), 0u) << "left for the host program to stumble over";

  home_.Write("conf/kivo-clusters.conf", "a " + Host(1) + "\n");
  home_.Write("ticket", "a old\n");
  EXPECT_EQ(getTicketFromToken(exchange_), -1);
  EXPECT_EQ(Read(exchange_.ticketPath), "a old\n");
  unlink(exchange_.accessTokenPath.c_str());
  EXPECT_EQ(getTicketFromToken(exchange_), -1);
}

TEST_F(TokenExchangeTest, WhoWaitedTakesTheOthersTicket) {
  home_.Write("conf/kivo-clusters.conf", "a " + Host(1) + "\n");
  constexpr int kThreads = 4;
  std::atomic<int> started = 0, requests = 0, failures = 0;
  LoginService service(Host(1), 7443, [&](const auto&) {
    ++requests;
    while (started < kThreads) usleep(1000);
    usleep(100000);  // for the others to queue
    return Grant("a");
  });
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i) {
      threads.emplace_back([&] {
        ++started;
        if (getTicketFromToken(exchange_) != 0) ++failures;
      });
    }
  }
  EXPECT_EQ(failures, 0);
  EXPECT_LT(requests, kThreads);
}

// Anybody can put a file at the default place. It must not become the caller's by a renewal.
TEST_F(TokenExchangeTest, AStrangersTicketsAreNotTakenOver) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can replace a stranger's file";
  home_.Write("conf/kivo-clusters.conf", "a " + Host(1) + "\n");
  LoginService service(Host(1), 7443, [&](const auto&) { return Grant("a"); });
  const uid_t me = 2000000000 + getpid();  // whose default file no other test uses
  exchange_.ticketPath = "/tmp/kivoticket_" + std::to_string(me);
  ASSERT_EQ(ReplaceFile(exchange_.ticketPath, "b planted\n"), 0);
  ASSERT_EQ(chown(exchange_.ticketPath.c_str(), 1234, 1234), 0);
  ASSERT_EQ(seteuid(me), 0);
  setfsuid(0);
  EXPECT_EQ(getTicketFromToken(exchange_), 0);
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_EQ(Read(exchange_.ticketPath), "a ticket-a\n");
  unlink(exchange_.ticketPath.c_str());
}

}  // namespace kivo::fs
