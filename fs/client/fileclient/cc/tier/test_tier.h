// A cluster with a tier, a client on a soft mount, and a clock that never makes a test wait.
#pragma once

#include <random>
#include <thread>

#include "fs/client/fileclient/cc/async/test_callback.h"
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tier.h"
#include "testing/eventually.h"

namespace kivo::fs::test {

using standin::Fault;
using standin::kFileServers;
using standin::kGateways;
using standin::Tier;
using standin::TierSettings;
using File = std::unique_ptr<InodePlus>;

// Blocks that compress and blocks that don't. No byte is 0.
inline std::string SomeBytes(size_t size, uint32_t seed = 1) {
  std::minstd_rand random(seed);
  std::string bytes;
  while (bytes.size() < size) {
    if (random() % 2) {
      bytes.append(20'000, 'a' + random() % 26);
      continue;
    }
    for (int i = 0; i < 5000; ++i) {
      // The OR sets the lowest bit of all four bytes, which keeps each of them from being 0.
      const uint32_t word = (random() * 2654435761u) | 0x01010101;
      bytes.append(reinterpret_cast<const char*>(&word), 4);
    }
  }
  bytes.resize(size);
  return bytes;
}

// Members are built from top to bottom and destroyed in reverse: the client opens when the cluster
// and its home exist, and is let go before them.
class TierTest : public testing::Test {
 protected:
  explicit TierTest(standin::StandInCluster::Options options = {.servers = 2})
      : cluster(std::move(options)) {
    client->cidCache_->hardMount_ = false;
  }

  void Enable(TierSettings settings = {}) {
    settings.clock = [this] { return clock.NowMillis(); };
    tier.Enable(settings);
  }
  File Create(const std::string& path, uint64_t at = 0, const std::string& bytes = {}) {
    File file;
    EXPECT_EQ(create(ClientLease(client), path, READ_WRITE_STREAM, {}, &file), 0);
    EXPECT_EQ(file->pwrite(at, bytes.data(), bytes.size()), bytes.size());
    // Without the flush the bytes could still sit in the client's buffers when a test turns to the
    // servers.
    EXPECT_EQ(file->flushBuffers(), 0);
    return file;
  }

  // The bytes, or "error -5". With a seed the buffer is cut into vectors, with gaps between them.
  std::string Read(bool withCallback, Inode& inode, uint64_t at, size_t size, uint32_t seed = 0,
                   const CredentialsMsg* creds = nullptr) {
    std::minstd_rand random(seed);
    std::vector<std::string> pieces;
    for (size_t left = size; left > 0; left -= pieces.back().size()) {
      // A seed gives pieces of 0 to 65,535 bytes, as the modulus is a power of two up to 1 << 16,
      // so empty vectors occur too. Without a seed there is one piece.
      pieces.emplace_back(seed ? std::min<size_t>(left, random() % (1 << random() % 17)) : left,
                          '?');
    }
    std::vector<iovec> vecs;
    // Only now are the addresses taken: while pieces grew, its strings could move, and short ones
    // may hold their bytes inside themselves.
    for (std::string& piece : pieces) vecs.push_back({piece.data(), piece.size()});
    bool eof;
    int got;
    if (withCallback) {
      got = CallBack([&](auto... end) {
        YormComms::FileRead(*client, inode, at, vecs, &eof, {}, creds, end...);
      });
    } else {
      const Op op(*client, creds);
      // ReadRPC takes no credentials, so they reach it through the operation that is set for this
      // thread until the block ends.
      const Op::OnThread asUser(op);
      got = client->ReadRPC(inode, at, vecs, &eof);
    }
    if (got < 0) return "error " + std::to_string(got);
    // For a file of 100 bytes, reading 100 must leave eof false, and reading 101 must return 100
    // with eof true.
    EXPECT_EQ(eof, static_cast<size_t>(got) < size);
    std::string bytes;
    for (const std::string& piece : pieces) bytes += piece;
    return bytes.substr(0, got);
  }

  // A test can tell a cached run from a fetched one by whether these two counts grow.
  uint64_t Scans() const { return cluster.calls(kFileServers, FileClusterScanProc); }
  uint64_t Locations() const { return cluster.calls(kGateways, tirngateway::GetVcdLocationsProc); }

  // Threads that read ahead may ask it after the test.
  FakeClock& clock = *new FakeClock;
  standin::StandInCluster cluster;
  Tier& tier = cluster.tier();
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> client = OpenTestClient();
};

// Tells little of long texts.
#define EXPECT_BYTES(got, expected)                           \
  if (const std::string bytes_ = (got); bytes_ != (expected)) \
  ADD_FAILURE() << "other bytes, " << bytes_.size() << ": " << bytes_.substr(0, 12)

}  // namespace kivo::fs::test
