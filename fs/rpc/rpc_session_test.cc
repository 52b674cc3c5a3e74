// Who gets the calls, the replies and the data of a secure module's clients: whoever has shown the
// session's key, and nobody else. The strangers here speak through a codec of their own.
#include <gtest/gtest.h>

#include <deque>
#include <future>
#include <map>
#include <random>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/test_caller.h"
#include "fs/rpc/test_module.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

// Runs a module inside the test process and connects scripted clients to it, some of them
// strangers who hold another ticket, an old recording or part of a handshake. The fixture exports
// a program that keeps the binding on which a call arrived, so a client has to log in and make one
// call before the module can call it back. Tests then send callbacks and replies through the kept
// binding and compare who has answered, with what error, and whether the secret text has turned up
// on a stranger's socket. Since the module works on its own thread, the tests let it settle
// between steps whose order matters.
constexpr auto kEcho = EchoProgram::kEcho;
constexpr auto kId = EchoProgram::kId;
constexpr const char* kSecret = "for the client's eyes only";
constexpr uint32_t kClient = 1000, kOther = 1001;  // users
constexpr uint32_t kHeld = 600;                    // a program that answers when the test does

// Keeps the binding of each caller, by its ticket's user and the call's number. With kCallBack it
// also calls the caller back, with the number and some data, before it answers.
class Register final : public RpcProgram {
 public:
  // Both procedures keep the binding first. kKeep then rejects the call, kCallBack answers it once
  // the client has answered in turn.
  enum : uint16_t { kKeep = 1, kCallBack = 2 };
  static constexpr uint32_t kNumber = 501;
  Register() : RpcProgram(kNumber) {}

  // Writes the map under the mutex, because tests look bindings up from their own threads. A
  // second call with the same user and number replaces the binding kept before.
  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override {
    AuthenticationReq request;
    request.ParseFromArray(ctx->message().data(), ctx->message().size());
    {
      std::lock_guard lock(mutex_);
      bindings_[{ctx->GetCredentials()->uid(), request.challenge()}] = r;
    }
    if (ctx->getProcedureId() == kKeep) return r->RejectCall(ctx);

    // Holds what the callback and the reply need after RequestArrived has returned: messages,
    // buffers and work area. The two iovecs point into the strings of the same object, so it must
    // not be copied or moved once it is built.
    struct CallBack {
      RpcBinding* binding;
      RpcCallContext* context;
      AuthenticationReq request = {}, reply = {};
      std::string data = kSecret, back = std::string(data.size(), 0);
      iovec from{data.data(), data.size()}, to{back.data(), back.size()};
      RpcWorkArea wa = {};
    };
    auto* call = new CallBack{.binding = r, .context = ctx, .request = request};
    // Runs when the callback is over, and only then answers the call that set it off. The reply
    // message is used twice: the challenge that the client sent back stays in it, which lets the
    // caller compare it with its own.
    auto done = [](void* arg, int err) {
      auto* call = static_cast<CallBack*>(arg);
      const bool isAnswer =
          call->reply.challenge() == call->request.challenge() && call->back == call->data;
      // The outcome travels in the exchange id: an error of the callback comes first, then 0 for
      // the right answer, else EBADMSG. ECONNRESET thus reaches the client as a number, and the
      // client can try again.
      call->reply.set_exchangeid(err ? err : isAnswer ? 0 : EBADMSG);
      // The reply still uses the message and the work area while it is being sent, so the object
      // is freed here and not in `done`.
      auto sent = [](void* arg, int) { delete static_cast<CallBack*>(arg); };
      call->binding->SendReply(call->context, &call->reply, sent, call, &call->wa);
    };
    // Asks on the binding that the call came from, so any connection of that session may get the
    // question.
    r->SendRequest(kId, kEcho, &call->request, &call->reply, done, call, &call->wa,
                   {.requestData = {&call->from, 1}, .replyData = {&call->to, 1}});
  }

  // A pair that has not been kept yields null, since operator[] adds an empty entry. Introduce the
  // client with the same number first.
  RpcBinding* Find(uint32_t user, uint64_t number) {
    std::lock_guard lock(mutex_);
    return bindings_[{user, number}];
  }

 private:
  std::mutex mutex_;
  std::map<std::pair<uint32_t, uint64_t>, RpcBinding*> bindings_;
};

class RpcSession : public testing::Test {
 protected:
  // The order counts: the cluster is made secure and the server key set before the module starts,
  // and the module must run before g_Server is used. Register handles its calls itself, while
  // those for kHeld wait in the module's queue for FetchNewCall.
  RpcSession() {
    SetClusterConfParsingDone();  // from now on clusters are secure
    UseServerKey();
    port_ = StartModule(0);
    g_Server[0][0].load()->ExportProgram(register_, GlobalDispatch::CpuQ_Rpc);
    RpcThr::ExportProgram(new RpcProgram(kHeld));
  }

  // Draws a new random key, gives it to the module's side and remembers it for the tickets made
  // from now on. Called again, it changes the key under a running module.
  void UseServerKey() {
    Key key;
    key.set_key(serverKey_ = standin::RandomBytes(standin::kKeySize));
    EXPECT_EQ(Security::GetSecurityInstance()->SetKey(ServerKey, key), 0);
  }

  // Makes a ticket under the current server key and opens the connection, but leaves handshake and
  // calls to the test.
  std::unique_ptr<Caller> Connect(const standin::Holder& user, uint32_t connId,
                                  const CallerPlace& place = {}) {
    return std::make_unique<Caller>(port_, standin::MakeTicket(serverKey_, user), connId, place);
  }
  std::unique_ptr<Caller> Connect(uint32_t user, uint32_t connId, const CallerPlace& place = {}) {
    return Connect(standin::Holder{.uid = user}, connId, place);
  }
  // A call that shows the session's key, after which the module can call back.
  static bool Introduce(Caller* caller, uint64_t number = 0) {
    AuthenticationReq request, reply;
    request.set_challenge(number);
    // Procedure 1 is kKeep, whose rejection the caller sees as -2. True therefore means that the
    // call got as far as the program and its binding is kept.
    return caller->Call(Register::kNumber, 1, request, &reply) == -2;
  }
  // Leaves the client kept under number 0, the one that CallBack takes by default.
  std::unique_ptr<Caller> LogIn(uint32_t user, uint32_t connId) {
    auto caller = Connect(user, connId);
    EXPECT_EQ(caller->Authenticate(), 0);
    EXPECT_TRUE(Introduce(caller.get()));
    return caller;
  }

  // The module calls a client back. Returns the error, or EBADMSG for another's answer.
  int CallBack(uint32_t user, uint64_t number = 0) {
    AuthenticationReq request, reply;
    // One more than the number, so that number 0 too asks with a challenge other than zero.
    request.set_challenge(number + 1);
    std::string secret = kSecret, back(secret.size(), 0);
    const iovec from{secret.data(), secret.size()}, to{back.data(), back.size()};
    const int err = RpcThr::SendRequest(
        register_->Find(user, number), kId, kEcho, &request, &reply,
        {.requestData = {&from, 1}, .replyData = {&to, 1}, .timeoutSeconds = 5});
    // Message and data must both be the client's. For number 0 the right challenge is 1, so an
    // answer with 666 gives EBADMSG even when the data match.
    return err ? err : reply.challenge() == number + 1 && back == secret ? 0 : EBADMSG;
  }

  // The client makes a call on a further connection, and loses it. The reply takes another.
  void AnswerALostCall(const Caller& client, uint32_t connId) {
    auto lost = Connect(kClient, connId);
    // Joins with the key of the client's session, without a handshake of its own.
    lost->Join(client.key());
    lost->next().header.program = kHeld;
    lost->next().header.sequence = 1;
    ASSERT_EQ(lost->Send(lost->next()), 0);
    // Blocks until the call has arrived. Closing the connection sooner could lose the call itself
    // instead of the way back for its reply.
    const auto [binding, call] = RpcThr::FetchNewCall(0);
    lost.reset();
    const auto& left = static_cast<RpcPeer*>(binding)->connections_;
    // Runs on the module's thread, which works with the list of connections. The reply must wait
    // until the call's own socket has left that list, or it could still be sent there.
    const auto stands = [&] {
      return std::ranges::any_of(left, [&](auto& conn) { return conn->socket() == call->sock(); });
    };
    while (RpcThr::RunOnModule(0, stands)) std::this_thread::yield();
    AuthenticationReq reply;
    std::string secret = kSecret;
    const iovec data{secret.data(), secret.size()};
    // The reply carries the secret as data, so a stranger who got it would be found out by
    // HasSeenTheSecret.
    EXPECT_EQ(RpcThr::SendReply(binding, call, &reply, {&data, 1}), 0);
  }

  // Sends bytes from the client's own address, as somebody who has recorded them.
  UniqueFd Repeat(std::string_view bytes) const {
    // The caller has to keep the descriptor: closing it ends the connection, and what the module
    // sends back is read from it later. MSG_NOSIGNAL turns a connection that has already been
    // closed into an error instead of a signal that ends the process.
    UniqueFd fd(ConnectFrom("127.1.0.1", port_));
    EXPECT_EQ(send(fd.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL),
              static_cast<ssize_t>(bytes.size()));
    return fd;
  }
  // Waits until the module has dealt with what came before.
  static void Settle() {
    // RunOnModule comes back when its step has run, so these steps go through the module's queue
    // one after another. Ten rounds also give a turn to work that earlier work has queued.
    for (int i = 0; i < 10; i++) RpcThr::RunOnModule(0, [] { return 0; });
  }

  // Looks at what lies in the socket now, up to 4096 bytes, and takes it out. An empty, closed or
  // failing socket counts as not having seen the secret, so let the module finish sending first.
  static bool HasSeenTheSecret(int fd) {
    char seen[4096];
    const ssize_t got = recv(fd, seen, sizeof seen, MSG_DONTWAIT);
    return got > 0 && std::string_view(seen, got).find(kSecret) != std::string::npos;
  }

  // The module keeps this pointer after ExportProgram, so the fixture does not delete it.
  Register* const register_ = new Register;
  std::string serverKey_;
  uint16_t port_;
};

// Ways to get at a client's calls, or to have its own carried out once more. `before` comes before
// the client logs in, `after` while it is there.
TEST_F(RpcSession, StrangersGetNothing) {
  std::vector<std::unique_ptr<Caller>> strangers;
  std::vector<UniqueFd> listeners;  // who only repeat what they have heard
  // Null while `before` runs. The steps below refer to this variable, so in `after` they find the
  // client of the current attempt.
  std::unique_ptr<Caller> client;
  std::string heard;

  const auto nothing = [] {};
  // Authenticate(false) shows no more than the ticket and ends in -3. The stranger stays in the
  // list, and so connected, until the attempt is over.
  const auto refused = [&] {  // a handshake that names the client's place
    auto& stranger = strangers.emplace_back(Connect(kOther, 1));
    EXPECT_EQ(stranger->Authenticate(false), -3);
  };
  // The earlier connection closes when this returns. What is left is the recording of its bytes in
  // `heard`.
  const auto hearHandshake = [&] {
    auto earlier = Connect(kClient, 1);
    EXPECT_EQ(earlier->Authenticate(), 0);
    heard = earlier->sent();
  };
  const auto repeat = [&] { listeners.push_back(Repeat(heard)); };
  const auto loseACall = [&] { AnswerALostCall(*client, 101); };
  const struct {
    const char* name;
    std::function<void()> before, after;
  } attempts[] = {
      {"a refused handshake that comes first", refused, nothing},
      {"all the places that a client may have",
       [&] {
         for (uint32_t i = 0; i < RpcBinding::MaxIps; i++) {
           const uint32_t own = 0x7f010010 + i;
           strangers.push_back(
               Connect(kOther, 1 + i, {.from = "127.1.0." + std::to_string(16 + i)}));
           strangers.back()->next().header.ipv4.push_back(own);
           EXPECT_EQ(strangers.back()->Authenticate(false), -3);
         }
       },
       nothing},
      {"the same by what earlier connections have said",
       [&] {
         std::vector<std::string> said;
         for (uint32_t i = 1; i <= RpcBinding::MaxIps; i++) {
           const auto earlier = Connect(kClient, i);
           EXPECT_EQ(earlier->Authenticate(), 0);
           said.push_back(earlier->sent());
         }
         // The module must have noticed that the earlier connections are gone before their bytes
         // come again.
         Settle();
         for (const std::string& bytes : said) listeners.push_back(Repeat(bytes));
       },
       nothing},
      {"the reply to a call whose connection has broken", refused, loseACall},
      {"the handshake of an earlier connection", hearHandshake, repeat},
      {"the same, then one by another ticket of the client's user", hearHandshake,
       [&] {
         // The user is the client's, but the ticket grants other rights. After the recorded
         // handshake has gone over this socket, the stranger's own must still be refused.
         auto& stranger = strangers.emplace_back(
             Connect(standin::Holder{.uid = kClient, .mayActForOthers = true}, 1));
         ASSERT_EQ(stranger->socket().SendBytes(heard), 0);
         stranger->Skip();
         stranger->next().header.sequence = 1;
         EXPECT_EQ(stranger->Authenticate(), -3);
         (void)Introduce(stranger.get());
       }},
      {"all bytes of a further connection that has closed", nothing,
       [&] {
         auto further = Connect(kClient, 101);
         further->Join(client->key());
         further->next().data = standin::Payload(kSecret);
         AuthenticationReq request, reply;
         EXPECT_EQ(further->Call(kId, kEcho, request, &reply), 0);
         heard = further->sent() + kSecret;
         further.reset();
         Settle();
         // Read when the real call has been counted. Three repeats of the same bytes must leave
         // the counter where it is.
         const int calls = EchoProgram::calls;
         for (int i = 0; i < 3; i++) repeat();
         Settle();
         EXPECT_EQ(EchoProgram::calls, calls);
       }},
      {"a rejection in the clear, after the handshake of an earlier connection", hearHandshake,
       [&] {
         standin::Frame rejection;
         rejection.header.program = ReservedProgramId;
         rejection.header.procedure = 3;
         // Follows the recorded handshake in the same stream, so the module reads the rejection on
         // a connection that has just repeated a client's words.
         heard += EncodeFrame(rejection, standin::Layout::kSecure);
         repeat();
       }},
      {"an answer under the stranger's own ticket", refused,
       [&] {
         // CallBack blocks until the answer is there, so it runs on a thread of its own while the
         // client's side is played by hand here.
         auto result = std::async([&] { return CallBack(kClient); });
         standin::Frame call;
         ASSERT_EQ(client->socket().Receive(&call), 0);
         call.header.request = false;
         AuthenticationReq message;
         message.set_challenge(666);
         // Copies the real call with its numbers and changes just message and ticket. If it were
         // taken as the answer, challenge 666 instead of 1 would turn the result into EBADMSG.
         standin::Frame forged = call;  // as if all its numbers had been guessed
         forged.message = message.SerializeAsString();
         forged.ticket = strangers.back()->next().ticket;
         (void)strangers.back()->Send(forged);
         // Lets the module deal with the forgery first. Otherwise the client's answer could win
         // merely by being earlier.
         Settle();
         EXPECT_EQ(client->Send(call), 0);
         EXPECT_EQ(result.get(), 0);
       }},
  };
  for (const auto& attempt : attempts) {
    SCOPED_TRACE(attempt.name);
    attempt.before();
    Settle();
    client = LogIn(kClient, 100);
    attempt.after();
    Settle();
    client->Serve();
    for (int i = 0; i < 20; i++) EXPECT_EQ(CallBack(kClient), 0);
    // The count must be exactly 20: the client has answered all callbacks of the loop. An answer
    // that it sent by hand before Serve is not part of the count.
    EXPECT_EQ(client->served(), 20);
    for (const auto& stranger : strangers) EXPECT_FALSE(HasSeenTheSecret(stranger->socket().fd()));
    for (const auto& listener : listeners) EXPECT_FALSE(HasSeenTheSecret(listener.get()));
    client.reset();
    strangers.clear();
    listeners.clear();
    // The module has to see these connections close, or they would still stand when the next
    // attempt begins.
    Settle();
  }
}

// All combinations of who sends, what the connection has shown, and which binding it names.
TEST_F(RpcSession, OnlyTheClientsOwnConnectionsShareItsCalls) {
  enum Shown { kTicket, kHandshake, kKey };
  enum Names { kOtherPlace, kClientsPlace, kClientsKey };
  uint32_t connId = 0;
  // The first is the client's own ticket. The third has the same user id but other rights, and is
  // expected to be treated as a stranger.
  const standin::Holder users[] = {
      {.uid = kClient}, {.uid = kOther}, {.uid = kClient, .mayActForOthers = true}};
  for (const standin::Holder& user : users) {
    const bool isClients = &user == users;
    for (const Shown shown : {kTicket, kHandshake, kKey}) {
      for (const Names names : {kOtherPlace, kClientsPlace, kClientsKey}) {
        SCOPED_TRACE(testing::Message()
                     << "user " << &user - users << " shows " << shown << " names " << names);
        const auto client = LogIn(kClient, ++connId);
        client->Serve();
        CallerPlace place;
        if (names == kOtherPlace) place.port = 2;
        const auto sender = Connect(user, ++connId, place);
        if (names == kClientsKey) sender->Join(client->key());
        // Here the sender uses the client's key at once. In the other cases it goes through a
        // handshake, even where it has joined with that key.
        const bool knowsKey = names == kClientsKey && shown == kKey;
        if (!knowsKey) {
          EXPECT_EQ(sender->Authenticate(shown != kTicket), shown == kTicket ? -3 : 0);
        }
        // A sender is served if it shows a key and that key fits its ticket: its own from a
        // handshake, or the client's under the client's ticket. kOther with the client's key has
        // isClients false and knowsKey true, so its call must fail.
        const bool served = shown == kKey && (isClients || !knowsKey);
        if (shown == kKey) {
          // Number 1 keeps the sender's binding apart from the client's, which is kept under 0.
          EXPECT_EQ(Introduce(sender.get(), 1), served);
        }
        if (served) sender->Serve();
        AnswerALostCall(*client, ++connId);

        for (int i = 0; i < 10; i++) EXPECT_EQ(CallBack(kClient), 0);
        // When this holds, the ten callbacks are spread over both connections, and the sender must
        // get at least one. Otherwise the client answers all ten. The sum is 10 either way, and
        // the lost call's reply arrives once.
        const bool shares = served && isClients && names != kOtherPlace;
        EXPECT_EQ(sender->served() > 0, shares);
        EXPECT_EQ(client->served() + sender->served(), 10);
        EXPECT_EQ(client->replies() + (shares ? sender->replies() : 0), 1);
        if (!served) {
          EXPECT_FALSE(HasSeenTheSecret(sender->socket().fd()));
        }
        if (served) {
          // Comes after the counts are compared, since this callback would raise them.
          EXPECT_EQ(CallBack(user.uid, 1), 0);  // each has the calls that are its own
        }
      }
    }
  }
}

// A client may have several bindings to this process, and count the connections of each from 1.
TEST_F(RpcSession, ClientsCountTheirConnectionsAnew) {
  std::vector<std::unique_ptr<Caller>> callers;
  for (uint64_t i = 0; i < 3; i++) {
    callers.push_back(Connect(kClient, 1, {.port = 7}));
    EXPECT_EQ(callers.back()->Authenticate(), 0);
    // The three sessions have the same user, port and connection numbers, so the number i is what
    // tells their bindings apart.
    EXPECT_TRUE(Introduce(callers.back().get(), i));
    callers.push_back(Connect(kClient, 2, {.port = 7}));
    // Pair i sits at 2i and 2i + 1: for i = 1, callers[3] takes the key of callers[2].
    callers.back()->Join(callers[2 * i]->key());
    EXPECT_TRUE(Introduce(callers.back().get(), i));
    EXPECT_EQ(register_->Find(kClient, i)->port(), 7);
  }
  for (const auto& caller : callers) caller->Serve();
  for (uint64_t i = 0; i < 3; i++) EXPECT_EQ(CallBack(kClient, i), 0);
}

TEST_F(RpcSession, AClientMayAuthenticateAgain) {
  const auto client = LogIn(kClient, 1);
  const TicketAndKey renewed = standin::MakeTicket(serverKey_, kClient, 1 << 20);
  client->Show(renewed);
  EXPECT_EQ(client->Authenticate(), 0);
  // On a thread of its own, because the client's call below blocks until somebody has fetched and
  // rejected it.
  std::jthread serve([&] {
    const auto [binding, call] = RpcThr::FetchNewCall(0);
    // The expiry time is the mark of the renewed ticket: the call must carry this one and not the
    // ticket from the login.
    EXPECT_EQ(call->GetTicket()->expirytime(), renewed.expirytime());
    binding->RejectCall(call);
  });
  AuthenticationReq request, reply;
  EXPECT_EQ(client->Call(kHeld, 1, request, &reply), -2);
  // Other rights take another session.
  client->Show(standin::MakeTicket(serverKey_, {.uid = kClient, .mayActForOthers = true}));
  EXPECT_EQ(client->Authenticate(), -3);
}

// A client that comes back may have lost them without a word.
TEST_F(RpcSession, OnlyStaleConnectionsOfAClientEnd) {
  const auto first = Connect(kClient, 1);
  EXPECT_EQ(first->Authenticate(), 0);
  std::vector<std::unique_ptr<Caller>> further;
  // Makes one connection more than there are local addresses: with two addresses, three
  // connections numbered 2 to 4. That many must be able to stand side by side.
  for (size_t i = 0; i <= RpcThr::GetLocalIpAddresses().size(); i++) {
    further.push_back(Connect(kClient, 2 + i));
    further.back()->Join(first->key());
    EXPECT_TRUE(Introduce(further.back().get()));
  }
  EXPECT_TRUE(Introduce(first.get()));
  for (const auto& caller : further) EXPECT_TRUE(caller->connected());
  // Logs in with a new handshake instead of the session's key, so the module takes it for a client
  // that has come back and ends the older connections.
  LogIn(kClient, 100);
  EXPECT_FALSE(first->connected());
  for (const auto& caller : further) EXPECT_FALSE(caller->connected());
}

// But for those of a client that others of its connections have shown.
TEST_F(RpcSession, ConnectionsThatShowNothingEnd) {
  // The variable is static, so one second then holds for the rest of the process.
  RpcBinding::timeoutSeconds_ = 1;
  auto client = LogIn(kClient, 1);
  // Neither makes a call after its handshake. They differ in the user: `idle` belongs to the
  // client, whose other connection has shown the key.
  const auto idle = Connect(kClient, 2), stranger = Connect(kOther, 1);
  EXPECT_EQ(idle->Authenticate(), 0);
  EXPECT_EQ(stranger->Authenticate(), 0);
  while (stranger->connected()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  Settle();
  EXPECT_TRUE(client->connected());
  EXPECT_TRUE(idle->connected());
  // With the client's connection gone nothing spares the idle one any more, and the loop below
  // waits for its end.
  client.reset();
  while (idle->connected()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

// Clients that come, lose connections and come back, with new tickets and at last with a new server
// key, among strangers who claim their places, finish nothing and repeat what they hear.
TEST_F(RpcSession, AThousandClientsAmongStrangers) {
  constexpr int kThreads = 8, kClients = 125;
  for (uint32_t phase = 0; phase < 2; phase++) {
    std::vector<std::jthread> threads;
    for (int t = 0; t < kThreads; t++) {
      threads.emplace_back([&, t] {
        // Seeded with the thread's number, so a thread makes the same choices in each run.
        std::mt19937 random(t);
        std::deque<std::unique_ptr<Caller>> strangers;
        std::deque<UniqueFd> listeners;
        // Up to 20 stay open, so strangers met by earlier clients are still there when later ones
        // come. With 20 in the list and 16 more added, the oldest 16 are checked and closed.
        const auto trim = [](auto* all, auto fd) {
          for (; all->size() > 20; all->pop_front()) EXPECT_FALSE(HasSeenTheSecret(fd((*all)[0])));
        };
        // The module calls the client while it serves its call.
        const auto call = [&](Caller* caller) {
          AuthenticationReq request, reply;
          request.set_challenge(random());
          do {  // the module may yet have to notice that another connection has gone
            ASSERT_EQ(caller->Call(Register::kNumber, Register::kCallBack, request, &reply), 0);
          } while (reply.exchangeid() == ECONNRESET);
          EXPECT_EQ(reply.exchangeid(), 0u);
          EXPECT_EQ(reply.challenge(), request.challenge());
        };
        for (int i = 0; i < kClients; i++) {
          // Users are even numbers from 1000 to 1038, so none is kOther. Client 127 has user 1014
          // and port 227. Users repeat, but ports differ between the clients of a phase.
          const uint32_t client = t * kClients + i, user = kClient + 2 * (client % 20);
          const CallerPlace place{.port = static_cast<uint16_t>(100 + client)};
          // One client in twenty, on average, meets 16 strangers at its place, the others one. Odd
          // ones finish the handshake and then do nothing, even ones are refused.
          for (int n = random() % 20 ? 1 : 16; n > 0; n--) {
            strangers.push_back(Connect(kOther, 1, place));
            EXPECT_EQ(strangers.back()->Authenticate(n % 2), n % 2 ? 0 : -3);
          }
          uint32_t connId = 0;
          auto first = Connect(user, ++connId, place);
          ASSERT_EQ(first->Authenticate(), 0);
          call(first.get());
          const auto further = Connect(user, ++connId, place);
          further->Join(first->key());
          first->Serve();
          call(further.get());
          further->Serve();
          const std::string heard = first->sent();
          // Taken with the recording before the connection is destroyed, since the sum below still
          // needs it.
          const int served = first->served();
          first.reset();
          listeners.push_back(Repeat(heard));
          const auto again = Connect(user, ++connId, place);
          ASSERT_EQ(again->Authenticate(), 0);
          call(again.get());
          // Three calls set off three callbacks. The second may be answered on either open
          // connection, hence the sum.
          EXPECT_EQ(served + further->served() + again->served(), 3);  // each by the client itself
          trim(&strangers, [](const auto& one) { return one->socket().fd(); });
          trim(&listeners, [](const auto& one) { return one.get(); });
        }
      });
    }
    // Destroying the threads joins them. They read the server key without a lock when they make
    // tickets, so it may change only after that.
    threads.clear();
    UseServerKey();
  }
}

}  // namespace
}  // namespace kivo::fs
