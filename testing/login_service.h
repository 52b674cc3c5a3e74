// The single-sign-on service of a cluster: answers POST /login/token over HTTPS.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <thread>

namespace kivo::fs {

class GetJwtTicketRequest;
class GetJwtTicketResponse;

namespace standin {

class LoginService {
 public:
  // Gives the body of the answer; an empty one refuses the request with status 403. Runs on the
  // service's thread.
  using Answer = std::function<std::string(const GetJwtTicketRequest&)>;

  // Port 0 takes any. Ends the program when the address is not free.
  LoginService(const std::string& ip, uint16_t port, Answer answer);
  ~LoginService();

  uint16_t port() const { return port_; }

  // What a client trusts: the certificate of all services of this process.
  static std::string Certificate();

  // The body in which a response travels.
  static std::string Body(const GetJwtTicketResponse& response);

 private:
  void Serve(int connection);

  const Answer answer_;
  int listener_;
  uint16_t port_;
  std::jthread thread_;
};

}  // namespace standin
}  // namespace kivo::fs
