/*
 * Opens TLS 1.2 connections to a KMIP server in which both sides show a certificate.
 * initialize_KMIP_connection turns PEM texts in memory into an SSL_CTX holding the client's
 * certificate and key and the CA certificates; connect_to_KMIP_server then uses that context to
 * connect and shake hands within a time limit. Both set their output to null first and fill it
 * only on success, when the caller takes ownership. Errors are read from errno and from OpenSSL's
 * queue, which belongs to the thread, so leftovers there would distort the results.
 */
#include "fs/hsm/src/common/kmip_connection.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>

#include <cerrno>

#include "fs/common/errors.h"
#include "fs/common/security/leave_no_trace.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"

namespace kivo::fs::hsm {
namespace {

constexpr char kSource[] = "fs/hsm/src/common/server_utils";

bool IsAddress(int family, const char* text) {
  // Large enough for either family: inet_pton writes 4 bytes for IPv4 and 16 for IPv6.
  in6_addr address;
  return text && inet_pton(family, text, &address) == 1;
}

// The first key or certificate of the text; null after a line in the log.
template <class Item, class Read>
Owned<Item> ReadPem(const char* name, const Read& read, const void* bytes, int64_t length) {
  constexpr char kFunction[] = "initialize_KMIP_connection";
  int written;
  const Owned<BIO> stream = MemoryStream(bytes, length, &written);
  // A length of -1 could equal a failed write's -1, so the sign is tested as well as the match.
  if (written < 0 || written != length) {
    HSM_LOG_AS(kFunction, LOG_ERR, "Expected to write %ld, actual %d", length, written);
    return nullptr;
  }
  // Without a callback of its own OpenSSL would ask for a pass phrase on the terminal, which would
  // hang a service; an encrypted key fails here instead.
  Owned<Item> item(read(stream.get(), nullptr, RefusePassPhrase, nullptr));
  if (!item) HSM_LOG_AS(kFunction, LOG_ERR, "Unable  to obtain client %s", name);
  return item;
}

bool AddCertificates(X509_STORE* store, BIO* stream) {
  auto* items = reinterpret_cast<OPENSSL_STACK*>(
      PEM_X509_INFO_read_bio(stream, nullptr, RefusePassPhrase, nullptr));
  if (!items) return false;
  bool added = true;
  for (int i = 0; added && i < OPENSSL_sk_num(items); i++) {
    X509* certificate = static_cast<X509_INFO*>(OPENSSL_sk_value(items, i))->x509;
    // Entries may hold a key or a revocation list and no certificate, and those are passed over.
    // The peek sees the oldest queued error, so one left from earlier work would make a good
    // certificate count as refused.
    added = !certificate || (X509_STORE_add_cert(store, certificate) == 1 && ERR_peek_error() == 0);
  }
  // The store holds its own references to the certificates, so the whole list can go.
  OPENSSL_sk_pop_free(items, [](void* item) { X509_INFO_free(static_cast<X509_INFO*>(item)); });
  return added;
}

bool SetServer(BIO* stream, std::string address, const char* port) {
  SSL* ssl = nullptr;
  BIO_get_ssl(stream, &ssl);
  if (!ssl) return false;
  SSL_set_mode(ssl, SSL_MODE_AUTO_RETRY);
  // OpenSSL splits the host name at a colon to find a port, so "::1" has to become "[::1]".
  if (IsAddress(AF_INET6, address.c_str())) address = "[" + address + "]";
  // The port comes second, so it replaces one that was part of the address.
  if (BIO_set_conn_hostname(stream, address.c_str()) != 1 || BIO_set_conn_port(stream, port) != 1)
    return false;
  // Servers are often dialled by an address that their certificate does not name.
  const char* host = nullptr;
  // Reads back the host as OpenSSL parsed it, without brackets or port, since that is what a
  // certificate would name. A host name must then match the server's certificate in the handshake.
  BIO_ctrl(stream, BIO_C_GET_CONNECT, 0, &host);
  return IsAddress(AF_INET, host) || IsAddress(AF_INET6, host) ||
         (host && *host && SSL_set1_host(ssl, host) == 1);
}

// The socket blocks while it connects, which the kernel limits, and again for the caller.
bool ConnectAndShakeHands(BIO* stream) {
  using namespace std::chrono;
  // Connects only the socket layer below; the same call on the TLS layer would also shake hands,
  // with no deadline.
  if (BIO_do_connect(BIO_next(stream)) != 1) return false;
  const int fd = BIO_get_fd(stream, nullptr);
  const int flags = fcntl(fd, F_GETFL);
  if (flags < 0 || fcntl(fd, F_SETFL, flags | O_NONBLOCK) != 0) return false;
  const auto deadline = steady_clock::now() + g_handshakeLimit;
  // Clears errno before each attempt, so that FailureText doesn't report a leftover, such as the
  // EINTR of an interrupted poll.
  for (errno = 0; BIO_do_handshake(stream) != 1; errno = 0) {
    if (!BIO_should_retry(stream)) return false;
    // Rounds up, so that the last 0.4 ms become a wait of 1 ms and not a poll of 0 that returns at
    // once and spins.
    const auto left = ceil<milliseconds>(deadline - steady_clock::now());
    if (left <= 0ms) {
      errno = ETIMEDOUT;
      return false;
    }
    // TLS may need to write in order to go on reading and the reverse, so the direction is asked
    // anew in each round.
    pollfd wanted{fd, static_cast<short>(BIO_should_write(stream) ? POLLOUT : POLLIN), 0};
    if (poll(&wanted, 1, left.count()) < 0 && errno != EINTR) return false;
  }
  // Gives the caller a socket with its former flags. The failing returns skip this because the
  // caller then frees the stream.
  return fcntl(fd, F_SETFL, flags) == 0;
}

// A refused certificate leaves no errno.
std::string FailureText() {
  // Saved before any other call can change it. OpenSSL's reason wins, except that a system error
  // in its queue is better told by errno; with neither, the peer is taken to have closed the
  // connection.
  const int err = errno;
  const unsigned long reason = ERR_peek_error();
  if (reason == 0 && err == 0) return STRERROR(ECONNRESET);
  if (reason == 0 || (err != 0 && ERR_SYSTEM_ERROR(reason))) return STRERROR(err);
  // ERR_error_string takes no size and expects at least 256 bytes.
  char text[256] = "";
  ERR_error_string(reason, text);
  return text;
}

}  // namespace
}  // namespace kivo::fs::hsm

using namespace kivo::fs::hsm;

int load_kmip_cert_chain_from_memory(SSL_CTX* context, const void* ca_certificate_bytes,
                                     int64_t ca_certificate_bytes_len) {
  const kivo::fs::LeaveNoTrace leaveNoTrace;
  kivo::fs::ForgetOsslErrors();
  int written;
  const Owned<BIO> stream = MemoryStream(ca_certificate_bytes, ca_certificate_bytes_len, &written);
  if (!context || written <= 0 || written != ca_certificate_bytes_len) return -1;
  return AddCertificates(ossl::SSL_CTX_get_cert_store(context), stream.get()) ? 0 : -1;
}

int initialize_KMIP_connection(SSL_CTX** pCtx, const void* client_certificate_bytes,
                               int64_t client_certificate_bytes_len, const void* client_key_bytes,
                               int64_t client_key_bytes_len, const void* ca_certificate_bytes,
                               int64_t ca_certificate_bytes_len) {
  if (!pCtx) return -1;
  *pCtx = nullptr;
  const kivo::fs::LeaveNoTrace leaveNoTrace;
  const auto key = ReadPem<EVP_PKEY>("private key", ossl::PEM_read_bio_PrivateKey, client_key_bytes,
                                     client_key_bytes_len);
  if (!key) return -1;
  const auto certificate = ReadPem<X509>("certificate", ossl::PEM_read_bio_X509,
                                         client_certificate_bytes, client_certificate_bytes_len);
  if (!certificate) return -1;

  Owned<SSL_CTX> context(ossl::SSL_CTX_new(ossl::TLSv1_2_client_method()));
  // The certificate must go in before the key: OpenSSL then refuses a key that doesn't belong to
  // it, while in the reverse order it would silently drop the key.
  if (!context || ossl::SSL_CTX_use_certificate(context.get(), certificate.get()) != 1) {
    HSM_LOG(LOG_ERR, "Loading the client certificate failed");
  } else if (ossl::SSL_CTX_use_PrivateKey(context.get(), key.get()) != 1) {
    HSM_LOG(LOG_ERR, "Loading the client key failed");
  } else if (load_kmip_cert_chain_from_memory(context.get(), ca_certificate_bytes,
                                              ca_certificate_bytes_len) != 0) {
    HSM_LOG(LOG_ERR, "Loading the CA certificate chain failed");
  } else {
    // Makes the handshake fail if the server's certificate doesn't lead to one of the loaded CA
    // certificates.
    ossl::SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    *pCtx = context.release();
  }
  return *pCtx ? 0 : -1;
}

int connect_to_KMIP_server(SSL_CTX* ctx, BIO** pBio, const char* server_address,
                           const char* server_port) {
  if (!pBio) return -1;
  *pBio = nullptr;
  const kivo::fs::LeaveNoTrace leaveNoTrace;
  kivo::fs::ForgetOsslErrors();
  Owned<BIO> stream(ctx ? ossl::BIO_new_ssl_connect(ctx) : nullptr);
  if (!stream) {
    HSM_LOG(LOG_ERR, "BIO_new_ssl_connect failed");
    return -1;
  }
  // A null argument or a refused host may leave no error of its own; the log then says "Invalid
  // argument".
  errno = EINVAL;
  if (!server_address || !server_port || !SetServer(stream.get(), server_address, server_port) ||
      !ConnectAndShakeHands(stream.get())) {
    HSM_LOG(LOG_ERR, "BIO_do_connect failed, error %s", FailureText().c_str());
    return -1;
  }
  HSM_LOG(LOG_INFO, "Connection to KMIP server %s:%s is successful", server_address, server_port);
  *pBio = stream.release();
  return 0;
}
