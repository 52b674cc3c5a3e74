// The tag by which the C interface tells what a handle is.
#pragma once

#include <atomic>
#include <cstdint>

namespace kivo::fs {

// Matches none of the checks below, so an object with this tag passes for no kind of handle.
inline constexpr int32_t SKAREL_INVALID_MAGIC = 0;
inline constexpr int32_t SKAREL_CONFIG_MAGIC = 0x11111111;
inline constexpr int32_t SKAREL_TOPIC_PARTITION_MAGIC = 0x22222222;
inline constexpr int32_t SKAREL_CONSUMER_MAGIC = 0x33333333;
inline constexpr int32_t SKAREL_CONSUMER_RECORD_MAGIC = 0x44444444;
inline constexpr int32_t SKAREL_PRODUCER_MAGIC = 0x55555555;
inline constexpr int32_t SKAREL_PRODUCER_RECORD_MAGIC = 0x66666666;

// The first base of all that is handed out.
class SkarelMagic {
 public:
  explicit SkarelMagic(int32_t magic = SKAREL_INVALID_MAGIC) : magic_(magic) {}
  SkarelMagic(const SkarelMagic& other) : magic_(other.getSkarelMagic()) {}
  // The tag belongs to the object and not to its value, so assignment leaves it alone. It neither
  // revives an invalidated target nor invalidates a live one.
  SkarelMagic& operator=(const SkarelMagic&) { return *this; }
  // Destructors of derived classes run before this one, so the tag still holds during them unless
  // they clear it themselves.
  virtual ~SkarelMagic() { InvalidateMagic(); }

  // Relaxed order makes only the tag itself free of races. Seeing a valid one says nothing about
  // other fields written by another thread.
  int32_t getSkarelMagic() const { return magic_.load(std::memory_order_relaxed); }
  void InvalidateMagic() { magic_.store(SKAREL_INVALID_MAGIC, std::memory_order_relaxed); }

  bool isConfig() const { return getSkarelMagic() == SKAREL_CONFIG_MAGIC; }
  bool isTopicPartition() const { return getSkarelMagic() == SKAREL_TOPIC_PARTITION_MAGIC; }
  bool isConsumer() const { return getSkarelMagic() == SKAREL_CONSUMER_MAGIC; }
  bool isConsumerRecord() const { return getSkarelMagic() == SKAREL_CONSUMER_RECORD_MAGIC; }
  bool isProducer() const { return getSkarelMagic() == SKAREL_PRODUCER_MAGIC; }
  bool isProducerRecord() const { return getSkarelMagic() == SKAREL_PRODUCER_RECORD_MAGIC; }

 private:
  std::atomic<int32_t> magic_;
};

}  // namespace kivo::fs
