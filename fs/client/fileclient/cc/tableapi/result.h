// One row in a caller's hands.
#pragma once

#include <array>
#include <memory>
#include <memory_resource>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/tableapi/handle.h"
#include "fs/client/fileclient/cc/tableapi/table_cache.h"
#include "fs/client/fileclient/cc/tablerows/result.h"

namespace kivo::fs {

// It needs no other handle. For one thread at a time.
class KivoDBResultHandle final : public KivoDBHandle {
 public:
  // The row's families have their names.
  KivoDBResultHandle(TableRef table, std::unique_ptr<KivoCResult> row)
      : KivoDBHandle(PELQ_HANDLE_TYPE::RESULT),
        pelqInode(std::move(table)),
        result(std::move(row)) {}

  // Both are made once, at their first use. The second ends with a null.
  std::span<const hb_cell_t> cells();
  const hb_cell_t** cellPointers();

  [[nodiscard]] int FindCell(StringRef family, StringRef qualifier, const hb_cell_t** cell);

  const TableRef pelqInode;
  const std::unique_ptr<KivoCResult> result;

 private:
  // A row of few cells costs no further allocation.
  std::array<std::byte, 2 * sizeof(hb_cell_t) + 3 * sizeof(void*)> room_ alignas(hb_cell_t);
  std::pmr::monotonic_buffer_resource memory_{room_.data(), room_.size(),
                                              std::pmr::new_delete_resource()};
  std::pmr::vector<hb_cell_t> cells_{&memory_};
  std::pmr::vector<const hb_cell_t*> cellsPtr_{&memory_};
};

void populate_hb_cell(const KivoCCell& kivoCell, hb_cell_t* hbCell);

}  // namespace kivo::fs

namespace kivo::db {

// Names a cell's family by its id. The name lasts as long as the process. ENOMEM when the table has
// no such family.
[[nodiscard]] KIVO_EXPORT int populate_family_name(fs::KivClient* client, fs::Inode* inode,
                                                   fs::KivoCCell* cell);

}  // namespace kivo::db
