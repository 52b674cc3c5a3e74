// ONC clients that come by RDMA: our own, and the kernel's.
#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <set>

#include "fs/rpc/rdma/rdma_init.h"
#include "fs/rpc/rdma_helper.h"
#include "testing/onc/onc_host.h"
#include "testing/onc/rdma_client.h"
#include "testing/onc/xdr.h"
#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

using kivo::testing::SimulatedVerbs;

constexpr uint16_t kPort = 20049;
// The rest of an error reply: this if the server could not deliver its reply, and kBadHeader if it
// could not make sense of the call's header.
const std::string kFailure = XdrWriter().Words({0, 0, 0}).bytes;
const std::string kBadHeader = XdrWriter().Word(2).bytes;

// The same size and seed give the same bytes. The 1 is added because this generator turns a seed
// of 0 into 1, so that seeds 0 and 1 would give equal data.
std::string Noise(size_t size, uint32_t seed) {
  std::minstd_rand random(seed + 1);
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = random() >> 8;
  return bytes;
}

std::string Accepted(uint32_t xid) { return XdrWriter().Words({xid, 1, 0, 0, 0, 0}).bytes; }

// Cuts the data and their padding off the end of a WRITE call, for them to be fetched from a read
// chunk instead. With 5 bytes of data, 8 go.
std::string WithoutData(std::string write, size_t size) {
  write.resize(write.size() - size - XdrPadding(size));
  return write;
}

// The ONC reply, put together again.
std::string Whole(const RdmaReply& reply) {
  return reply.rest + Contents(reply.chunks.write) + Contents(reply.chunks.reply);
}

class RdmaOnc : public OncHost {
 protected:
  void SetUp() override {
    if (!kivo::testing::EnterRdmaNetwork()) GTEST_SKIP();
    InitRdmaHelper(false);
    OncHost::SetUp();
  }

  // The memory is there before the ONC server is.
  void Listen(std::span<char> memory) {
    g_RdmaHelper->RegisterMemoryFunc(0, memory.data(), memory.size());
    ASSERT_GT(server_->ListenONC(0, kPort), 0);
  }
  void Listen() { Listen(nfs_->memory()); }

  static void ExpectServed(RdmaClient& client) {
    RdmaReply reply;
    ASSERT_EQ(client.Call(RdmaCall(NfsNull(7)), &reply), 0);
    EXPECT_EQ(reply.rest, Accepted(7));
    EXPECT_EQ(reply.credits, 128u);
  }

  // All that a connection takes and has to give back.
  std::string Resources() {
    std::ostringstream text;
    // The iterator's own descriptor is counted too, but every time, so it does not matter when two
    // texts are compared.
    const std::filesystem::directory_iterator open("/proc/self/fd");
    text << std::distance(open, {}) << " descriptors, " << nfs_->calls - nfs_->ended << " calls, ";
    if (SimulatedVerbs()) {
      text << SimulatedVerbs()->Live();
    } else if (FILE* tool = popen("rdma resource", "r")) {
      for (int c; (c = fgetc(tool)) != EOF;) text.put(c);
      pclose(tool);
    }
    return text.str();
  }
  void ExpectResources(const std::string& before) {
    // Cleaning up may go on after the client has gone, so this waits for up to 30 seconds. The
    // last comparison shows both texts if they still differ.
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (Resources() != before && std::chrono::steady_clock::now() < limit) usleep(1000);
    ASSERT_EQ(Resources(), before);
  }

  // The admin program's listing of the ONC clients that are connected.
  std::vector<RpcConnectionInfo> Bindings() {
    QueryBindingsRequest request;
    request.set_verbose(true);
    request.set_host(kivo::testing::RdmaIp());
    constexpr int kConnected = 2;
    FrameClient admin(port_);
    std::vector<RpcConnectionInfo> found;
    QueryBindingsResponse page;
    do {
      // Where the next page starts is told by the last one, so it has to be read before Clear.
      request.set_start(page.start());
      page.Clear();
      EXPECT_EQ(admin.Call(RpcAdminServerProgramId, QueryBindingProc, request, &page), 0);
      EXPECT_EQ(page.status(), 0);
      for (const RpcConnectionInfo& info : page.connections())
        if (info.rdmaport() && info.state() == kConnected) found.push_back(info);
    } while (page.hasmore());
    return found;
  }
};

TEST_F(RdmaOnc, AllKindsOfChunksCarryDataOnAllCredits) {
  Listen();
  RdmaClient client({.receives = 128, .memory = 2 << 20, .sends = 128});
  ASSERT_EQ(client.Connect(kPort), 0);
  // The program sees none of the calls before all have arrived. Returns the replies by their xid.
  auto exchange = [&](const std::vector<std::string>& calls) {
    EXPECT_EQ(RpcThr::RunOnModule(0,
                                  [&] {
                                    for (const std::string& call : calls)
                                      EXPECT_EQ(client.Send(call), 0);
                                    return client.AwaitSends();
                                  }),
              0);
    std::vector<RdmaReply> replies(calls.size());
    RdmaReply reply;
    for (size_t i = 0; i < calls.size() && client.Receive(&reply) == 0; i++) {
      EXPECT_GT(reply.credits, 0u);
      // The xid of a call is its index, so replies may come in any order.
      replies.at(reply.xid) = reply;
    }
    return replies;
  };

  for (uint32_t round = 0; round < 4; round++) {
    std::vector<std::string> data, writes, reads, expected;
    for (uint32_t i = 0; i < 128; i++) {
      // Way 0 goes inline and is at most 1 + 31 * 127 = 3938 bytes long; the others are 8192 - i
      // bytes and go by chunks. With the round added, each slot of 8 KiB takes every way once. The
      // 128 slots span the file of 1 MiB.
      const uint32_t way = (i + round) % 4, size = way ? 8192 - i : 1 + 31 * i;
      const std::string& bytes = data.emplace_back(Noise(size, round * 128 + i));
      const std::string write = NfsWrite(i, i * 8192, bytes);
      // The pieces add up to size + 3, which leaves room for padding, and one of them is empty.
      writes.push_back(way ? RdmaCall(WithoutData(write, size),
                                      {.read = client.Lend({1, 4000, 0, size - 4001, 3}, bytes)})
                           : RdmaCall(write));
    }
    for (uint32_t i = 0; const RdmaReply& reply : exchange(writes)) {
      ASSERT_EQ(
          reply.rest,
          Accepted(i) + XdrWriter().Words({0, 0, 0, uint32_t(data[i].size()), 2, 0, 1}).bytes);
      i++;
    }
    for (uint32_t i = 0; i < 128; i++) {
      const uint32_t way = (i + round) % 4, size = data[i].size();
      Chunks chunks;
      // Way 1 offers a write chunk, 2 a reply chunk and 3 both. The data of at most 8192 bytes end
      // in the write chunk's third piece, since 1000 + 7 + 7200 = 8207, so the reply lists 3 of
      // the 4. The reply chunk's first piece of 20 bytes splits even the reply header's 24.
      if (way & 1) chunks.write = client.Lend({1000, 7, 7200, 100});
      if (way & 2) chunks.reply = way & 1 ? client.Lend({100}) : client.Lend({20, 4000, 4300});
      reads.push_back(RdmaCall(NfsRead(i, i * 8192, size), chunks));
      const bool atEnd = i * 8192 + size == nfs_->file().size();
      expected.push_back(Accepted(i) +
                         XdrWriter().Words({0, 0, size, atEnd}).Opaque(data[i]).bytes);
    }
    for (uint32_t i = 0; const RdmaReply& reply : exchange(reads)) {
      const uint32_t way = (i + round) % 4;
      EXPECT_EQ(reply.type, way == 2 ? RdmaReply::kNoMessage : RdmaReply::kMessage);
      EXPECT_EQ(reply.chunks.write.size(), way & 1 ? 3u : 0u);
      ASSERT_TRUE(Whole(reply) == expected[i]) << i;
      i++;
    }
  }
  ExpectServed(client);
  EXPECT_EQ(nfs_->lastError, 0);
  const std::vector<RpcConnectionInfo> bindings = Bindings();
  ASSERT_EQ(bindings.size(), 1u);
  EXPECT_EQ(bindings[0].port(), client.localPort());
  // Three of four calls go by chunks: 3 * (128 * 8192 - 8128) = 3121344 bytes of data each way,
  // just over the limit.
  EXPECT_GT(bindings[0].rdmainbytes(), 3'000'000u);
  EXPECT_GT(bindings[0].rdmaoutbytes(), 3'000'000u);
}

TEST_F(RdmaOnc, RepliesThatDoNotFitAreErrorsAtBothEnds) {
  Listen();
  RdmaClient client;
  ASSERT_EQ(client.Connect(kPort), 0);
  // Each limit is for one way: 4096 bytes inline, less the 28 of an RDMA header without chunks;
  // 3000 for the data alone in a write chunk; 8192 for the entire reply in a reply chunk. They
  // come out as multiples of 4, so no padding is added.
  const struct {
    Chunks chunks;
    uint32_t most;  // a reply to a READ begins with 44 bytes
  } cases[] = {{{}, 4096 - 28 - 44},
               {{.write = client.Lend({1000, 1000, 1000})}, 3000},
               {{.reply = client.Lend({4096, 4096})}, 8192 - 44}};
  for (const auto& c : cases) {
    RdmaReply reply;
    // The program stores an error but no success, so the last case's error would still be here.
    nfs_->lastError = 0;
    ASSERT_EQ(client.Call(RdmaCall(NfsRead(1, 0, c.most + 1), c.chunks), &reply), 0);
    EXPECT_EQ(reply.type, RdmaReply::kError);
    EXPECT_EQ(reply.rest, kFailure);
    EXPECT_TRUE(Eventually([&] { return nfs_->lastError == EMSGSIZE; }));
    ASSERT_EQ(client.Call(RdmaCall(NfsRead(2, 0, c.most), c.chunks), &reply), 0);
    EXPECT_EQ(Whole(reply).size(), c.most + 44);
  }
  ExpectServed(client);
}

TEST_F(RdmaOnc, BadHeadersGetAnErrorAndTheConnectionServesOn) {
  Listen();
  RdmaClient client;
  ASSERT_EQ(client.Connect(kPort), 0);
  const Chunk two = client.Lend({100, 100});
  // The header has 29 words: 4 fixed ones, 6 for each read piece and a closing 0, then the write
  // chunk's mark, its count in word 18, 4 words for each piece, a mark in word 27 for a further
  // chunk, and one for the reply chunk.
  const std::string good = RdmaCall(NfsNull(5), {.read = two, .write = two});
  const size_t header = good.size() - NfsNull(5).size();
  auto with = [&](size_t word, uint32_t value) {
    return std::string(good).replace(4 * word, 4, XdrWriter().Word(value).bytes);
  };
  // The second count is too high by 2^28: times 16 bytes for each piece it gives 2^32 + 32, which
  // in 32 bits looks like the true 32. The last message fills 4096 bytes with marks that are not
  // 0.
  std::vector<std::string> bad = {with(18, 0xffffffff), with(18, 0x10000002), with(27, 1),
                                  good.substr(0, 16) + std::string(4080, '\1')};
  for (size_t size = 0; size < header; size++) bad.push_back(good.substr(0, size));
  RdmaReply reply;
  for (const std::string& message : bad) {
    ASSERT_EQ(client.Call(message, &reply), 0);
    ASSERT_EQ(reply.rest, kBadHeader) << &message - bad.data();
    EXPECT_EQ(reply.type, RdmaReply::kError);
    EXPECT_EQ(reply.xid, message.size() < 4 ? 0u : 5u);
    EXPECT_EQ(reply.credits, 128u);
  }
  ASSERT_EQ(client.Call(with(1, 7), &reply), 0);
  EXPECT_EQ(reply.version, 7u);
  EXPECT_EQ(reply.rest, Accepted(5));

  // A mutant may also be a good call, or one for no program, which gets no answer.
  std::minstd_rand random(1);
  for (int i = 0; i < 300; i++) {
    // Half of the values are 0 to 3, which may pass for marks and counts. Word 0, the xid, is left
    // alone, so replies to mutants do not carry the 6 that is waited for.
    const uint32_t value = i % 2 ? random() % 4 : random();
    ASSERT_EQ(client.Send(with(1 + random() % (header / 4 - 1), value)), 0);
    ASSERT_EQ(client.Send(RdmaCall(NfsNull(6))), 0);
    do ASSERT_EQ(client.Receive(&reply), 0);
    while (reply.xid != 6);
  }
  ASSERT_EQ(client.Send(RdmaCall(OncCallBytes(8, 100099, 1, 0))), 0);
  ExpectServed(client);
}

// The test is the program.
class RdmaOncCall : public RdmaOnc {
 protected:
  // Sends a call and fetches it as the program would. The chunks are made by a function because
  // the client that lends them is connected only here, on first use. A test that replaces client_
  // leaves it set, so the server is not set up twice.
  void Arrive(const std::function<Chunks()>& offer) {
    if (!client_) {
      TakeOverNfs();
      Listen(memory_);
      ASSERT_EQ(client_.emplace().Connect(kPort), 0);
    }
    ASSERT_EQ(client_->Send(RdmaCall(NfsNull(1), offer())), 0);
    std::tie(binding_, call_) = RpcThr::FetchNewCall(0);
  }
  int Read(std::vector<iovec> buffers) {
    return Await([&](auto... end) { binding_->GetData(call_, buffers, end...); });
  }
  int Reply(std::vector<iovec> reply) {
    return Await([&](auto... end) { binding_->SendONCReply(call_, reply, end...); });
  }
  iovec Head() {  // with the room for the header
    memcpy(call_->getReplyBuf() + call_->getRdmaHeaderSize(), "head", 4);
    return {call_->getReplyBuf(), call_->getRdmaHeaderSize() + 4};
  }

  static inline std::vector<char>& memory_ =
      *new std::vector<char>(64 << 10, 'x');  // stays registered
  std::optional<RdmaClient> client_;
  RpcBinding* binding_;
  RpcCallContext* call_;
  RdmaReply reply_;
};

// More of them than a request may gather, and more requests than the send queue holds.
TEST_F(RdmaOncCall, ManySmallVectorsGoBothWaysAndShortChunksLeaveZeros) {
  const std::string data = Noise(20000, 1);
  Arrive([&] {
    return Chunks{.read = client_->Lend({19001, 999}, data), .write = client_->Lend({301, 21000})};
  });
  // Two bytes out of every three, 20100 in total against the 20000 that the read chunk holds. All
  // lie below 3 * 10050 = 30150, and the last 100 bytes have to become zeros.
  std::vector<iovec> vectors;
  for (size_t i = 0; i < 10050; i++) vectors.push_back({&memory_[3 * i], 2});
  ASSERT_EQ(Read(vectors), 0);
  vectors.insert(vectors.begin(), Head());
  ASSERT_EQ(Reply(vectors), 0);
  ASSERT_EQ(client_->Receive(&reply_), 0);
  EXPECT_TRUE(Whole(reply_) == "head" + data + std::string(100, 0));
  EXPECT_EQ(std::ranges::count(memory_.begin() + 30150, memory_.end(), 'x'), 65536 - 30150);
}

TEST_F(RdmaOncCall, MemoryThatIsNotRegisteredOnlyGoesInline) {
  char own[] = "not registered";
  // The first is outside the registered memory altogether, the second has one byte inside and one
  // behind the end.
  const iovec strangers[] = {{own, sizeof own}, {&memory_.back(), 2}};
  for (const iovec& stranger : strangers) {
    Arrive([&] { return Chunks{.read = client_->Lend({100}), .write = client_->Lend({100})}; });
    EXPECT_EQ(Read({stranger}), EFAULT);
    EXPECT_EQ(Reply({Head(), stranger}), EFAULT);
    ASSERT_EQ(client_->Receive(&reply_), 0);
    EXPECT_EQ(reply_.rest, kFailure);
  }
  Arrive([] { return Chunks(); });
  EXPECT_EQ(Reply({Head(), {own, 3}}), 0);
  ASSERT_EQ(client_->Receive(&reply_), 0);
  EXPECT_EQ(reply_.rest, "headnot");

  g_RdmaHelper->RegisterMemoryFunc(0, own, sizeof own);  // a second range
  Arrive([&] { return Chunks{.write = client_->Lend({100})}; });
  EXPECT_EQ(Reply({Head(), strangers[0]}), 0);
  ASSERT_EQ(client_->Receive(&reply_), 0);
  EXPECT_EQ(Whole(reply_), "head" + std::string(own, sizeof own));
}

TEST_F(RdmaOncCall, ATransferThatFailsIsReportedAndEndsTheConnection) {
  for (bool read : {true, false}) {
    if (client_) {
      ASSERT_EQ(client_.emplace().Connect(kPort), 0);
    }
    Arrive([&] {
      // The middle piece is moved 1 MiB further on, out of what the client has lent, so the
      // transfer fails halfway.
      Chunk beyond = client_->Lend({100, 100, 100});
      beyond[1].offset += 1 << 20;
      return Chunks{.read = beyond, .write = beyond};
    });
    const iovec data = {memory_.data(), 300};
    if (read) {
      EXPECT_EQ(Read({data}), IBV_WC_REM_ACCESS_ERR);
      EXPECT_NE(Reply({Head()}), 0);
    } else {
      EXPECT_EQ(Reply({Head(), data}), IBV_WC_REM_ACCESS_ERR);
    }
    EXPECT_EQ(client_->Receive(&reply_), ECONNRESET);
  }
  EXPECT_EQ(Contexts(), 0);
}

// The pool of a connection serves no other while a call still has a buffer of it.
TEST_F(RdmaOncCall, ACallOutlivesItsConnection) {
  Arrive([] { return Chunks(); });
  RpcBinding* const binding = binding_;
  RpcCallContext* const call = call_;
  EXPECT_EQ(Await([&](auto... end) { binding->CloseBinding(end...); }), 0);
  EXPECT_EQ(client_->Receive(&reply_), ECONNRESET);

  ASSERT_EQ(client_.emplace().Connect(kPort), 0);
  // Two calls a round, 260 in all, are more than twice the 128 credits, so buffers have to be used
  // again. Rejected calls must give theirs back too.
  for (int i = 0; i < 130; i++) {
    Arrive([&] { return Chunks{.read = client_->Lend({1, 1})}; });
    binding_->KafkaRejectCall(call_);  // which tells the client nothing
    Arrive([] { return Chunks(); });
    EXPECT_EQ(Reply({Head()}), 0);
    ASSERT_EQ(client_->Receive(&reply_), 0);
    ASSERT_EQ(reply_.rest, "head");
  }
  EXPECT_EQ(reply_.credits, 128u);
  EXPECT_EQ(call->message(), NfsNull(1));
  std::tie(binding_, call_) = std::pair(binding, call);
  EXPECT_EQ(Reply({Head()}), -ENOTCONN);
}

TEST_F(RdmaOnc, AClientFarBeyondItsCreditsIsDisconnected) {
  Listen();
  RdmaClient deaf({.receives = 0, .sends = 300}), good;
  ASSERT_EQ(deaf.Connect(kPort), 0);
  ASSERT_EQ(good.Connect(kPort), 0);
  // Its replies stay in the send queue and keep their buffers. The other's calls set the pace.
  for (int i = 0; i < 250 && deaf.Send(RdmaCall(NfsNull(i))) == 0; i++) ExpectServed(good);
  RdmaReply reply;
  EXPECT_EQ(deaf.Receive(&reply), ECONNRESET);
  EXPECT_TRUE(Eventually([&] { return nfs_->ended == nfs_->calls; }));
  // The good client made at most 250 of these calls, so more than 128 came from the deaf one
  // before it was cut off.
  EXPECT_GT(nfs_->calls, 250 + 128);
  EXPECT_NE(nfs_->lastError, 0);
  ExpectServed(good);
}

TEST_F(RdmaOnc, OnlyListedClientsConnect) {
  Listen();
  const std::pair<std::string, int> steps[] = {{"10.0.0.0/8", ECONNREFUSED},
                                               {kivo::testing::RdmaAddress() + "/32", 0}};
  for (const auto& step : steps) {
    server_->AcceptONCRequestsOnlyFrom(step.first.c_str(), [](void*, int) {}, nullptr);
    EXPECT_EQ(RdmaClient().Connect(kPort), step.second);
  }
}

TEST_F(RdmaOnc, OnlyListedAddressesOfTheHostAccept) {
  setenv("KIVO_SUBNETS", "10.0.0.0/8", 1);
  Listen();
  EXPECT_EQ(RdmaClient().Connect(kPort), ECONNREFUSED);
}

TEST_F(RdmaOnc, AThousandConnectionsLeaveNothingBehind) {
  Listen();
  auto pools = [] {
    std::ifstream maps("/proc/self/maps");
    int count = 0;
    for (std::string line; std::getline(maps, line);)
      count += line.ends_with("/dev/zero (deleted)");
    return count;
  };
  RdmaClient first;  // the libraries keep some things for as long as there is any client
  ASSERT_EQ(first.Connect(kPort), 0);
  ExpectServed(first);
  // The call must have ended, or the text kept for comparison would count it as running.
  ASSERT_TRUE(Eventually([&] { return nfs_->ended == 1; }));
  const std::string before = Resources();
  const char* rounds = getenv("KIVO_TEST_RECONNECTIONS");
  for (int i = 0; i < (rounds ? atoi(rounds) : 1000); i++) {
    RdmaClient client({.receives = 1, .memory = 4096, .sends = 2});
    ASSERT_EQ(client.Connect(kPort), 0) << i;
    // i modulo 6 gives the cases: at 0 the client just leaves, at 2 it is served, at 3 it leaves
    // amid a call, and at 1 it does both.
    if (i % 3) ExpectServed(client);
    if (i % 2) {  // it leaves in the middle of a call
      ASSERT_EQ(client.Send(RdmaCall(NfsRead(1, 0, 4000), {.write = client.Lend({4000})})), 0);
    }
  }
  ExpectResources(before);
  EXPECT_EQ(Bindings().size(), 1u);
  EXPECT_TRUE(Eventually([&] { return Contexts() == 0; }));
  EXPECT_LT(pools(), 100);
  ExpectServed(first);
}

// The calls of the client, which shares the library, fail too.
TEST_F(RdmaOnc, EachCallOfTheLibraryMayFail) {
  if (!SimulatedVerbs()) GTEST_SKIP() << "a real device takes no faults";
  Listen();
  // Gives true if a fresh client could connect, write and read back. A failed step is no error of
  // the test here, since it may have been caused on purpose.
  auto visit = [](uint32_t seed) {
    const std::string data = Noise(2000, seed);
    RdmaClient client({.receives = 1});
    RdmaReply reply;
    if (client.Connect(kPort)) return false;
    const Chunks out = {.read = client.Lend({2000}, data)}, in = {.write = client.Lend({2000})};
    if (client.Call(RdmaCall(WithoutData(NfsWrite(1, 0, data), 2000), out), &reply) ||
        client.Call(RdmaCall(NfsRead(2, 0, 2000), in), &reply))
      return false;
    EXPECT_TRUE(Contents(reply.chunks.write) == data);
    return true;
  };
  RdmaClient first;
  ASSERT_EQ(first.Connect(kPort), 0);
  const std::string before = Resources();
  for (int nth = 1;; nth++) {
    SCOPED_TRACE(nth);
    SimulatedVerbs()->FailCall("*", nth);
    const bool served = visit(nth);
    // A fatal failure in ExpectResources only leaves that function, so this is what ends the test.
    ASSERT_NO_FATAL_FAILURE(ExpectResources(before));
    // A round without a failed call means that nth is beyond the calls that a visit makes, so all
    // have had their turn. That visit must have succeeded.
    if (SimulatedVerbs()->FailedCalls() > 0) continue;
    EXPECT_TRUE(served);
    EXPECT_GT(nth, 128);
    break;
  }
  SimulatedVerbs()->FailCall("*", 1, 0);
  ExpectServed(first);
}

TEST_F(RdmaOnc, AnIdleConnectionCostsNextToNothing) {
  Listen();
  RdmaClient client;
  ASSERT_EQ(client.Connect(kPort), 0);
  ExpectServed(client);
  // clock() counts processor time, so the sleep itself adds nothing. The least of up to ten
  // seconds is taken, which forgives passing work in the background; below 1 % the loop stops
  // early.
  double least = 1;
  for (int i = 0; i < 10 && least >= 0.01; i++) {
    const clock_t start = clock();  // of all threads
    sleep(1);
    least = std::min(least, double(clock() - start) / CLOCKS_PER_SEC);
  }
  EXPECT_LT(least, 0.01);
  ExpectServed(client);
}

TEST_F(RdmaOnc, TheKernelMountsTheProgram) {
  if (SimulatedVerbs()) GTEST_SKIP() << "needs a device: see scripts/test-rdma";
  std::map<std::string, size_t> sizes;
  // 65537 is one byte more than kMaxTransfer, so it takes a second transfer, and the largest takes
  // at least 54.
  for (size_t size : {1, 100, 901, 2000, 4096, 65537, 3'500'003})
    sizes["data" + std::to_string(size)] = size;
  for (int i = 0; i < 3000; i++) sizes["entry" + std::string(i % 40, '-') + std::to_string(i)] = 0;
  auto* nfs = new NfsProgram(sizes);
  for (const auto& [name, size] : sizes) std::ranges::copy(Noise(size, 1), nfs->file(name).data());
  server_->ExportProgram(nfs, GlobalDispatch::CpuQ_Rpc);
  server_->ExportProgram(new MountProgram, GlobalDispatch::CpuQ_Rpc);
  Listen(nfs->memory());

  std::string folder = std::filesystem::temp_directory_path() / "nfs-XXXXXX";
  ASSERT_TRUE(mkdtemp(folder.data()));
  const std::string address = kivo::testing::RdmaAddress();
  // NFS goes by RDMA, MOUNT by TCP to the other port. As mount(2) is called directly, the address
  // must be among the options. Locks and ACLs are turned off, as the test exports no program for
  // them, and soft makes a dead server an error instead of a hang.
  const std::string options = "vers=3,proto=rdma,port=" + std::to_string(kPort) +
                              ",mountproto=tcp,mountport=" + std::to_string(oncPort_) +
                              ",addr=" + address + ",nolock,noacl,soft";
  ASSERT_EQ(mount((address + ":/").c_str(), folder.c_str(), "nfs", 0, options.c_str()), 0)
      << strerror(errno);

  std::multiset<std::string> listed, names;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    listed.insert(entry.path().filename());
  for (const auto& [name, size] : sizes) {
    names.insert(name);
    if (size == 0) continue;
    SCOPED_TRACE(name);
    const UniqueFd file(open((folder + "/" + name).c_str(), O_RDWR));
    // One byte more is asked for than there is, to see the file end where it should.
    std::string bytes(size + 1, 0);
    EXPECT_EQ(read(file.get(), bytes.data(), bytes.size()), ssize_t(size));
    EXPECT_TRUE(bytes.starts_with(Noise(size, 1)));
    bytes = Noise(size, 2);
    EXPECT_EQ(pwrite(file.get(), bytes.data(), size, 0), ssize_t(size));
    // Without it the kernel might still hold the data when the server's copy is compared.
    EXPECT_EQ(fsync(file.get()), 0);
    EXPECT_TRUE(RpcThr::RunOnModule(
        0, [&, &name = name] { return int(std::ranges::equal(nfs->file(name), bytes)); }));
  }
  EXPECT_TRUE(listed == names) << listed.size();
  EXPECT_EQ(nfs->lastError, 0);
  const std::vector<RpcConnectionInfo> bindings = Bindings();
  EXPECT_TRUE(bindings.size() == 1 && bindings[0].rdmainbytes() > 3'500'000);
  // The checks since the mount are EXPECTs, so a failed one still gets here and unmounts.
  EXPECT_EQ(umount(folder.c_str()), 0);
  rmdir(folder.c_str());
}

}  // namespace
}  // namespace kivo::fs::standin
