// Gives the stored bytes of a read their place, and makes the file's bytes of them. Whole blocks
// that are not compressed are fetched right into the reader's buffers, all others into scratch.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/tier/token.h"
#include "fs/common/memory/iov.h"

namespace kivo::fs {

class TieredBlocks {
 public:
  // The buffers, of any shape, are as long as the tokens together.
  TieredBlocks(std::span<const iovec> buffers, std::span<const StripeletTokenParam> tokens);

  // Where stored bytes, or bytes of the result, are to be fetched to. Good until the next call.
  std::span<const iovec> Stored(uint32_t storedAt, uint32_t length);
  std::span<const iovec> Result(uint32_t at, uint32_t length);

  // Once its fragments were fetched: checks a token's blocks and puts its bytes in their place,
  // zeros for holes. False when a block is damaged.
  [[nodiscard]] bool TieredDataProcess(const StripeletTokenParam& token);

 private:
  void AddStored(void* base, size_t length);

  IOVHandler result_;
  IOVHandler stored_;
  std::vector<iovec> storedVecs_;
  std::unique_ptr<std::byte[]> scratch_;
  std::vector<iovec> mapped_;
};

// Sets all bytes of the buffers to zero.
void TieredHoleRead(std::span<const iovec> buffers);

}  // namespace kivo::fs
