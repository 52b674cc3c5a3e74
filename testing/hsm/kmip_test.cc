// TLS to a real KMIP server, with the certificates of a stored configuration.
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/wait.h>

#include <csignal>
#include <thread>

#include "fs/common/unique_fd.h"
#include "fs/hsm/src/common/kmip_connection.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "include/kivo/kivo_hsm.h"
#include "testing/hsm/soft_token.h"

namespace kivo::fs::hsm {
namespace {

using std::string;

// A port of the loopback address that is taken, and listens if asked to.
struct Port {
  // Binding to port 0 lets the kernel pick a free port, and getsockname reads back which one. The
  // number stays reserved as long as the object, and so fd, lives.
  explicit Port(bool listens) {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof address;
    const int on = 1;
    // Linux lets a second socket that also sets this bind the same port as long as neither
    // listens, so a server can take the number while fd still holds it.
    setsockopt(fd.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    EXPECT_EQ(bind(fd.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    getsockname(fd.get(), reinterpret_cast<sockaddr*>(&address), &size);
    // A listening port completes TCP connections though nobody accepts them, so a client gets
    // through and then waits for TLS; a port that is merely bound refuses it.
    if (listens) listen(fd.get(), 1);
    number = std::to_string(ntohs(address.sin_port));
  }

  UniqueFd fd{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  string number;
};

class Kmip : public ::testing::Test {
 protected:
  void SetUp() override {
    // The foreign certificate also allows clientAuth, so that a refusal is due to its issuer and
    // not to its purpose. The self-signed server.pem is replaced by StartServer, which keeps
    // server.key.
    ASSERT_TRUE(home_.Run(R"(set -e
      new() { name=$1; shift; openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 \
        -subj /CN=$name -keyout $name.key -out $name.pem "$@"; }
      new ca; new foreign -addext extendedKeyUsage=clientAuth
      new server
      new client -CA ca.pem -CAkey ca.key -addext extendedKeyUsage=clientAuth
      openssl pkey -in client.key -aes128 -passout pass:secret -out locked.key)"));
  }

  ~Kmip() override {
    // Zero would make kill signal the test's own group, and the -1 of a failed fork would become
    // process 1.
    if (server_ > 0) {
      kill(-server_, SIGKILL);  // it is three processes, and outlasts SIGTERM
      waitpid(server_, nullptr, 0);
    }
    if (HasFailure())
      std::cerr << home_.Read("logs/commands.log") << home_.Read("logs/kivohsm.log");
  }

  // Its certificate has that alternative name.
  void StartServer(const string& name) {
    ASSERT_TRUE(home_.Run(
        "mkdir policies && openssl req -x509 -key server.key -days 2 -subj /CN=server -CA ca.pem "
        "-CAkey ca.key -out server.pem -addext subjectAltName=" +
        name));
    const string conf = home_.Write(
        "server.conf", "[server]\nhostname=127.0.0.1\nport=" + port_.number +
                           "\nauth_suite=TLS1.2\ncertificate_path=" + Path("server.pem") +
                           "\nkey_path=" + Path("server.key") + "\nca_path=" + Path("ca.pem") +
                           "\npolicy_path=" + Path("policies") +
                           "\ndatabase_path=" + Path("kmip.db") + "\n");
    const string log = Path("server.log");
    if ((server_ = fork()) == 0) {
      // The new session makes the child's pid its group's number too, which is what lets the
      // destructor's kill(-server_) reach the processes it starts.
      setsid();
      execlp("pykmip-server", "pykmip-server", "-f", conf.c_str(), "-l", log.c_str(), nullptr);
      _exit(127);
    }
    // Read gives an empty text while the log does not exist, so the loop simply goes on. A server
    // that has exited makes waitpid return its pid instead of 0, which ends the wait with a
    // failure.
    while (home_.Read("server.log").find("Starting connection service") == string::npos) {
      ASSERT_EQ(waitpid(server_, nullptr, WNOHANG), 0) << home_.Read("server.log");
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
  }

  string Path(const string& file) const { return home_.path() / file; }

  // The files go into a store's configuration, and come back from its file.
  Owned<SSL_CTX> Context(const string& cert, const string& key, const string& ca) {
    // The second object is given just the serial, so the certificates it returns must have come
    // through the file.
    KMIPConfiguration written, read;
    written.setSerial("1");
    written.setUserPin("2");
    read.setSerial("1");
    // With | instead of || all three calls are made, and the result is 0 just when each returned
    // 0.
    EXPECT_EQ(written.setClientCertFromFile(Path(cert).c_str()) |
                  written.setClientKeyFromFile(Path(key).c_str()) |
                  written.setCaCertFromFile(Path(ca).c_str()),
              0);
    EXPECT_TRUE(written.writeConfigFile() == 0 && read.readConfigFile() == 0);
    char pem[3][4096];
    uint32_t length[3] = {4096, 4096, 4096};
    EXPECT_EQ(read.getClientCert(pem[0], length) | read.getClientKey(pem[1], length + 1) |
                  read.getCaCert(pem[2], length + 2),
              0);
    SSL_CTX* context = nullptr;
    const int result = initialize_KMIP_connection(&context, pem[0], length[0], pem[1], length[1],
                                                  pem[2], length[2]);
    // Whether a context should come out is for the caller to judge; here the code and the pointer
    // need only agree.
    EXPECT_EQ(result, context ? 0 : -1);
    return Owned<SSL_CTX>(context);
  }

  static Owned<BIO> Connect(const Owned<SSL_CTX>& context, const char* host, const Port& port) {
    BIO* stream = nullptr;
    EXPECT_TRUE(context);
    const int result = connect_to_KMIP_server(context.get(), &stream, host, port.number.c_str());
    EXPECT_EQ(result, stream ? 0 : -1);
    return Owned<BIO>(stream);
  }

  kivo::testing::HsmHome home_;
  Port port_{false};
  pid_t server_ = 0;
};

TEST_F(Kmip, OnlyPeersOfTheCaConnect) {
  ASSERT_NO_FATAL_FAILURE(StartServer("IP:127.0.0.1"));
  // The right CA comes second, so a client that read just the first certificate would refuse the
  // server.
  ASSERT_TRUE(home_.Run("cat foreign.pem ca.pem >chain.pem"));
  const Owned<SSL_CTX> context = Context("client.pem", "client.key", "chain.pem");
  const Owned<BIO> stream = Connect(context, "127.0.0.1", port_);
  ASSERT_TRUE(stream);
  string discoverVersions, answer(4096, 0);
  ASSERT_TRUE(
      FromHex("42007801000000604200770100000038420069010000002042006A02000000040000000100000000"
              "42006B0200000004000000010000000042000D0200000004000000010000000042000F0100000018"
              "42005C05000000040000001E000000004200790100000000",
              &discoverVersions));
  ASSERT_EQ(BIO_write(stream.get(), discoverVersions.data(), discoverVersions.size()), 104);
  ASSERT_GT(BIO_read(stream.get(), answer.data(), answer.size()), 0);
  EXPECT_NE(ToHex(answer).find("42007F050000000400000000"), string::npos);  // success

  // The server's certificate names the address alone, so the same server is refused under its host
  // name.
  EXPECT_FALSE(Connect(context, "localhost", port_));
  EXPECT_FALSE(Connect(Context("client.pem", "client.key", "foreign.pem"), "127.0.0.1", port_));
  // This time the server refuses. Under TLS 1.2 that happens within the handshake, so Connect
  // itself sees the alert.
  EXPECT_FALSE(Connect(Context("foreign.pem", "foreign.key", "ca.pem"), "127.0.0.1", port_));
  EXPECT_FALSE(Connect(context, "127.0.0.1", Port(false)));
  g_handshakeLimit = std::chrono::milliseconds(100);
  EXPECT_FALSE(Connect(context, "127.0.0.1", Port(true)));
  // The limit is a global, and 100 ms would otherwise stay in force for later tests in the
  // process.
  g_handshakeLimit = std::chrono::seconds(60);
  const string log = home_.Read("logs/kivohsm.log");
  for (const char* reason :
       {"certificate verify failed", "unknown ca", "Connection refused", "timed out"}) {
    EXPECT_NE(log.find(reason), log.npos) << reason;
  }
}

TEST_F(Kmip, AHostThatItsCertificateNamesConnects) {
  ASSERT_NO_FATAL_FAILURE(StartServer("DNS:localhost"));
  const Owned<SSL_CTX> context = Context("client.pem", "client.key", "ca.pem");
  EXPECT_TRUE(Connect(context, "localhost", port_));
  // The certificate has no address entry, yet the address is accepted; the reverse, a host name
  // against an address entry, fails in the test above.
  EXPECT_TRUE(Connect(context, "127.0.0.1", port_));
}

TEST_F(Kmip, CertificatesAndKeysAreChecked) {
  // Context expects the setters to succeed for these files too, so they are stored unchecked and
  // initialize_KMIP_connection has to refuse them.
  EXPECT_FALSE(Context("client.pem", "foreign.key", "ca.pem"));
  EXPECT_FALSE(Context("client.pem", "locked.key", "ca.pem"));
  EXPECT_FALSE(Context("client.key", "client.key", "ca.pem"));
  EXPECT_TRUE(is_certificate_valid(Path("ca.pem").c_str()) &&
              is_privatekey_valid(Path("ca.key").c_str()));
  for (const char* file : {"ca.pem", "locked.key", "missing"})
    EXPECT_FALSE(is_privatekey_valid(Path(file).c_str()));

  ::testing::internal::CaptureStdout();
  // It must print nothing, since the captured text has to begin with the second call's output.
  EXPECT_EQ(print_certificate(2, "no certificate"), -1);
  EXPECT_EQ(print_certificate(2, home_.Read("client.pem").c_str()), 0);
  const string text = ::testing::internal::GetCapturedStdout();
  EXPECT_TRUE(text.starts_with(
                  "  Subject: /CN=client\n  Issuer: /CN=ca\n  Version: 3\n"
                  "  Signature Algorithm: ecdsa-with-SHA256\n  Validity:\n      Not before: ") &&
              text.ends_with(" GMT\n\n"))
      << text;
}

}  // namespace
}  // namespace kivo::fs::hsm
