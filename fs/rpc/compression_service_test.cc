/*
 * Runs the service once without threads and once with the maximum of five, and expects the same
 * results both ways. Run posts a job, serves the test's queue until the callback has delivered its
 * error, and notes whether that happened inside the call. The tests compare the service with
 * direct use of the compressor and of Security, and probe the size limit for handing over, damaged
 * input and short buffers.
 */
#include "fs/rpc/compression_service.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/common/compress/compress.h"
#include "fs/common/security/security.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// With so many threads. The test's own thread serves a queue.
class CompressionService : public testing::TestWithParam<int> {
 protected:
  CompressionService() {
    // Without a served queue, undelayed jobs would run in the call and the threads would stay
    // idle.
    GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS);
    service_.Initialize(GetParam(), "test", 0, false);
  }

  // Posts a job and returns its result.
  template <class Post>
  int Run(Post post) {
    std::optional<int> result;
    CallbackFunc done = [](void* result, int err) {
      EXPECT_EQ(GlobalDispatch::GetMyQid(), GlobalDispatch::CpuQ_FS);
      *static_cast<std::optional<int>*>(result) = err;
    };
    post(done, &result);
    // Nothing has been dispatched yet, so a result at this point means that the callback ran
    // inside the call.
    ranAtOnce_ = result.has_value();
    // A thread lowers its counter after it has handed over the callback, so the result alone does
    // not show that it is done with the job.
    while (!result || service_.InFlightOps() > 0)
      GlobalDispatch::Dispatch(false), std::this_thread::yield();
    return *result;
  }

  // The last piece takes the remainder: 8192 is split into 2730, 2730 and 2732. The pieces point
  // into the string, so it must not reallocate while they are in use.
  static std::vector<iovec> Thirds(std::string& bytes, size_t size) {
    return {{&bytes[0], size / 3},
            {&bytes[size / 3], size / 3},
            {&bytes[size / 3 * 2], size - size / 3 * 2}};
  }

  Compression service_;
  CompressionWA wa_;
  bool ranAtOnce_;
};
INSTANTIATE_TEST_SUITE_P(Threads, CompressionService, testing::Values(0, 5));

TEST_P(CompressionService, CompressesAsTheCompressorDoes) {
  for (uint32_t type : {CompressionType::LZF, CompressionType::LZ4, CompressionType::ZLIB}) {
    // 16384 is the largest size that counts as small and 16385 the first that is handed over.
    // 65535 is the most that a uint16_t length can express.
    for (size_t size : {8192, 16384, 16385, 65535}) {
      SCOPED_TRACE(std::to_string(type) + " " + std::to_string(size));
      std::string text, direct(size, 0), packed(size, 0), back(size, 0);
      for (uint32_t i = 0; text.size() < size; i++)
        text += "number " + std::to_string(i * 2654435761u % 9973);
      text.resize(size);
      const iovec whole = {direct.data(), size};
      uint16_t length, directLength;
      uint32_t crc, directCrc;
      ASSERT_EQ(
          Compressor::Compress(type, text.data(), size, {&whole, 1}, &directLength, &directCrc), 0);

      // One byte less than the result needs, so the job has to fail without overrunning the
      // pieces.
      std::vector<iovec> pieces = Thirds(packed, directLength - 1);
      auto compress = [&](auto... end) {
        service_.Compress(type, text.data(), size, pieces, &length, &crc, end..., &wa_);
      };
      EXPECT_EQ(Run(compress), -E2BIG);
      pieces = Thirds(packed, directLength);
      ASSERT_EQ(Run(compress), 0);
      EXPECT_EQ(ranAtOnce_, GetParam() == 0 || size <= 16384);
      EXPECT_EQ(std::pair(length, crc), std::pair(directLength, directCrc));
      EXPECT_EQ(packed.compare(0, length, direct, 0, length), 0);

      auto verified = [&](auto... end) {
        service_.DecompressAndVerifyCRC(type, pieces, back.data(), size, crc, end..., &wa_);
      };
      // A single flipped bit must fail the checksum. The second flip restores the data for the
      // next run.
      packed[length - 1] ^= 1;
      EXPECT_EQ(Run(verified), EBADE);
      packed[length - 1] ^= 1;
      EXPECT_EQ(Run(verified), 0);
      EXPECT_TRUE(back == text);
      // Without its last third the input is incomplete, and with no checksum to check, the
      // decompressor itself has to report it.
      pieces.pop_back();
      EXPECT_GT(Run([&](auto... end) {
                  service_.Decompress(type, pieces, back.data(), size, end..., &wa_);
                }),
                0);
    }
  }
}

TEST_P(CompressionService, EncryptsAndSerializes) {
  Security::GetSecurityInstance();
  Key key;
  key.set_key(std::string(32, 'k'));
  for (size_t size : {16384, 16385}) {
    std::string text(size, 't'), sealed(size + 32, 0), back(size, 0);
    SecurityWA wa;
    int length = 0;
    ASSERT_EQ(Run([&](auto... end) {
                service_.Encrypt(&key, iovec{text.data(), size}, iovec{sealed.data(), size + 32},
                                 &length, end..., &wa);
              }),
              0);
    EXPECT_EQ(ranAtOnce_, GetParam() == 0 || size == 16384);
    ASSERT_EQ(Security::Decrypt(key, sealed.data(), length, back.data(), size, nullptr), 0);
    EXPECT_TRUE(back == text);
    // assign clears back and returns the same string, so the comparison below cannot pass on text
    // left from the earlier decryption.
    const std::vector<iovec> in = Thirds(sealed, length), out = Thirds(back.assign(size, 0), size);
    auto decrypt = [&](auto... end) {
      service_.Decrypt(&key, std::span(in), std::span(out), &length, end..., &wa);
    };
    EXPECT_EQ(Run(decrypt), 0);
    EXPECT_TRUE(back == text);
    // The pieces of `in` point into sealed, so the next run sees the changed byte.
    sealed[20] ^= 1;
    EXPECT_EQ(Run(decrypt), EIO);
  }

  // The 32 key bytes need at least a tag byte and a length byte as well, 34 in all, so 33 are too
  // few.
  std::vector<uint8_t> bytes(33);
  uint32_t size = 0;
  auto serialize = [&](auto... end) {
    service_.SerializeResponse(&key, bytes, &size, end..., &wa_);
  };
  EXPECT_EQ(Run(serialize), ENOMEM);
  // The failed run has still told the size that is needed.
  bytes.resize(size);
  EXPECT_EQ(Run(serialize), 0);
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), key.SerializeAsString());
}

TEST_P(CompressionService, RunsWorkOfTheCallersOwn) {
  // Returns the queue it runs on as the job's error, which shows where the work was done.
  WorkerFunc tellQueue = [](void* wa, CompressorScratchMem* scratch) {
    *scratch = {};
    static_cast<CompressionWA*>(wa)->err = GlobalDispatch::GetMyQid();
  };
  // Starts no thread, since the constructor has already started as many as the parameter asks for.
  // It only lowers the number in use from 5 to 3, or leaves it at 0.
  service_.Initialize(std::min(GetParam(), 3), nullptr, 0, false);
  // The counter of a fresh service goes 1, 2, 3, 4. Modulo 3 that is 1, 2, 0, 1, counted from
  // queue 15.
  for (int queue : {16, 17, 15, 16}) {
    EXPECT_EQ(Run([&](auto... end) { service_.RunWorker(&wa_, tellQueue, end..., &wa_); }),
              GetParam() ? queue : int{GlobalDispatch::CpuQ_FS});
  }
  const auto before = std::chrono::steady_clock::now();
  EXPECT_NE(Run([&](auto... end) { service_.AddTimed(20, &wa_, tellQueue, end..., &wa_); }), 0);
  // Holds without threads too: the job then waits as a timer on the test's own queue.
  EXPECT_FALSE(ranAtOnce_);
  EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(20));

  // Nobody could tell a thread without a queue later.
  std::thread([&] {
    // With no callback, the outcome is read from the record, which is final as soon as the call
    // returns.
    service_.RunWorker(
        &wa_, [](void* wa, auto*) { static_cast<CompressionWA*>(wa)->err = 9; }, nullptr, nullptr,
        &wa_);
    EXPECT_EQ(wa_.err, 9);
  }).join();
}

}  // namespace
}  // namespace kivo::fs
