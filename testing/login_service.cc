/*
 * Serves a login endpoint over TLS from one background thread, which takes connections one after
 * the other. The constructor binds, learns the port and starts the thread; the destructor wakes
 * the thread by shutting the listener down and joins it. For each connection the request is read
 * whole, its base64 body is parsed as a protobuf message, and the callback turns this into the
 * body of the answer. All services of the process share one self-signed certificate, made at first
 * use, which clients get from Certificate in order to trust it.
 */
#include "testing/login_service.h"

#include <netinet/in.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "fs/proto/security.pb.h"
#include "testing/frame_socket.h"
#include "testing/openssl.h"

namespace kivo::fs::standin {
namespace {

// Made once and kept until the process ends; neither pointer is freed.
struct Identity {
  EVP_PKEY* key;
  X509* certificate;
};

// Made anew for each process and signed by itself.
const Identity& GetIdentity() {
  // Each of these lines provides the function under its name with an underscore at the end, as it
  // is called below.
  OPENSSL(EVP_PKEY_Q_keygen);
  OPENSSL(X509_new);
  OPENSSL(X509_getm_notBefore);
  OPENSSL(X509_getm_notAfter);
  OPENSSL(X509_gmtime_adj);
  OPENSSL(X509_get_subject_name);
  OPENSSL(X509_NAME_add_entry_by_txt);
  OPENSSL(X509_set_issuer_name);
  OPENSSL(X509_set_pubkey);
  OPENSSL(X509_sign);
  OPENSSL(EVP_sha256);
  // A static local is initialised once even when threads race for it, so the certificate handed
  // out is the one that Serve presents.
  static const Identity identity = [] {
    Identity made{EVP_PKEY_Q_keygen_(nullptr, nullptr, "EC", "P-256"), X509_new_()};
    X509* certificate = made.certificate;
    // Valid from an hour ago until a day ahead, so a clock that is slightly behind does no harm.
    X509_gmtime_adj_(X509_getm_notBefore_(certificate), -3600);
    X509_gmtime_adj_(X509_getm_notAfter_(certificate), 86400);
    X509_NAME* name = X509_get_subject_name_(certificate);
    X509_NAME_add_entry_by_txt_(name, "CN", MBSTRING_ASC,
                                reinterpret_cast<const unsigned char*>("login"), -1, -1, 0);
    X509_set_issuer_name_(certificate, name);
    X509_set_pubkey_(certificate, made.key);
    // Signed last, because the signature covers the fields set above.
    X509_sign_(certificate, made.key, EVP_sha256_());
    return made;
  }();
  return identity;
}

std::string ToBase64(const std::string& bytes) {
  OPENSSL(EVP_EncodeBlock);
  // Four characters for every three bytes begun, and one for the zero that EVP_EncodeBlock
  // appends: 5 bytes need 8 + 1. The resize to the returned length drops the zero.
  std::string text((bytes.size() + 2) / 3 * 4 + 1, 0);
  text.resize(EVP_EncodeBlock_(reinterpret_cast<unsigned char*>(text.data()),
                               reinterpret_cast<const unsigned char*>(bytes.data()),
                               static_cast<int>(bytes.size())));
  return text;
}

std::string FromBase64(const std::string& text) {
  OPENSSL(EVP_DecodeBlock);
  std::string bytes(text.size() / 4 * 3, 0);
  int size = EVP_DecodeBlock_(reinterpret_cast<unsigned char*>(bytes.data()),
                              reinterpret_cast<const unsigned char*>(text.data()),
                              static_cast<int>(text.size()));
  // EVP_DecodeBlock counts padding as bytes: "QQ==" gives 3, of which 2 are taken off. Its -1 for
  // bad input becomes an empty string.
  bytes.resize(size < 0 ? 0 : size - (text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0));
  return bytes;
}

}  // namespace

std::string LoginService::Certificate() {
  OPENSSL(BIO_new);
  OPENSSL(BIO_s_mem);
  OPENSSL(BIO_read);
  OPENSSL(BIO_free);
  OPENSSL(PEM_write_bio_X509);
  BIO* bio = BIO_new_(BIO_s_mem_());
  PEM_write_bio_X509_(bio, GetIdentity().certificate);
  char text[4096];
  int size = BIO_read_(bio, text, sizeof text);
  BIO_free_(bio);
  return {text, text + size};
}

std::string LoginService::Body(const GetJwtTicketResponse& response) {
  return ToBase64(response.SerializeAsString());
}

LoginService::LoginService(const std::string& ip, uint16_t port, Answer answer)
    : answer_(std::move(answer)) {
  sockaddr_storage address;
  socklen_t size = SocketAddress(ip, port, &address);
  // The family follows from the address, so IPv4 and IPv6 both work.
  listener_ = socket(address.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
      listen(listener_, 16) != 0 ||
      getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size) != 0) {
    perror("login service");
    abort();
  }
  // The port lies at the same place in the addresses of IPv4 and IPv6, so this cast does for both.
  port_ = ntohs(reinterpret_cast<sockaddr_in&>(address).sin_port);
  // Started last, as it uses the listener and the callback at once.
  thread_ = std::jthread([this] {
    sigset_t pipe;  // a client may hang up while we write
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    // Blocked for this thread alone; a write to a closed connection then fails instead of ending
    // the process.
    pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
    for (int fd; (fd = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(fd))
      Serve(fd);
  });
}

LoginService::~LoginService() {
  // Makes the waiting accept4 fail, which ends the loop. The listener is closed only after the
  // join, so that its number cannot be given to another file while the thread still uses it.
  shutdown(listener_, SHUT_RDWR);
  thread_.join();
  close(listener_);
}

void LoginService::Serve(int connection) {
  OPENSSL(SSL_CTX_new);
  OPENSSL(SSL_CTX_free);
  OPENSSL(TLS_server_method);
  OPENSSL(SSL_CTX_use_certificate);
  OPENSSL(SSL_CTX_use_PrivateKey);
  OPENSSL(SSL_new);
  OPENSSL(SSL_free);
  OPENSSL(SSL_set_fd);
  OPENSSL(SSL_accept);
  OPENSSL(SSL_read);
  OPENSSL(SSL_write);
  OPENSSL(SSL_shutdown);
  std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context(SSL_CTX_new_(TLS_server_method_()),
                                                       SSL_CTX_free_);
  SSL_CTX_use_certificate_(context.get(), GetIdentity().certificate);
  SSL_CTX_use_PrivateKey_(context.get(), GetIdentity().key);
  std::unique_ptr<SSL, void (*)(SSL*)> ssl(SSL_new_(context.get()), SSL_free_);
  SSL_set_fd_(ssl.get(), connection);
  // On return the caller closes the connection; SSL_free leaves the descriptor open.
  if (SSL_accept_(ssl.get()) != 1) return;

  std::string request;
  size_t body = 0, length = 0;
  // The body offset stays 0 until the whole header is there. With a header of 104 bytes and a
  // length of 20, it reads on until there are 124.
  while (body == 0 || request.size() < body + length) {
    char buffer[4096];
    int got = SSL_read_(ssl.get(), buffer, sizeof buffer);
    if (got <= 0) return;
    request.append(buffer, got);
    size_t end = request.find("\r\n\r\n"), field = request.find("Content-Length: ");
    // A length that is missing or stands after the header is not taken, as find then gives npos or
    // a place behind the end.
    if (body == 0 && end != std::string::npos && field < end) {
      body = end + 4;
      // 16 is the length of "Content-Length: "; strtoul stops at the end of the line.
      length = strtoul(&request[field + 16], nullptr, 10);
    }
  }
  GetJwtTicketRequest message;
  std::string answer;
  if (request.starts_with("POST /login/token HTTP/1.1\r\n") &&
      message.ParseFromString(FromBase64(request.substr(body)))) {
    answer = answer_(message);
  }
  // An empty answer, from the callback or because the request did not fit, becomes a 403 with no
  // body.
  answer = (answer.empty() ? "HTTP/1.1 403 Forbidden" : "HTTP/1.1 200 OK") +
           ("\r\nConnection: close\r\nContent-Length: " + std::to_string(answer.size())) +
           "\r\n\r\n" + answer;
  SSL_write_(ssl.get(), answer.data(), static_cast<int>(answer.size()));
  SSL_shutdown_(ssl.get());
}

}  // namespace kivo::fs::standin
