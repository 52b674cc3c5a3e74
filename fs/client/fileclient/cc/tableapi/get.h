// Gets in a caller's hands. That of one row is a multi-get of one, but for its callback.
#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "fs/client/fileclient/cc/tableapi/operation.h"
#include "fs/client/fileclient/cc/tableops/get_call.h"
#include "fs/client/fileclient/cc/tablerows/get.h"

namespace kivo::fs {

class KivoDBGetHandle final : public KivoDBOpHandle {
 public:
  using Callback = std::variant<hb_get_cb, hb_multiget_cb>;

  explicit KivoDBGetHandle(size_t rows) : KivoDBOpHandle(PELQ_OPERATION_TYPE::GET), gets(rows) {}

  [[nodiscard]] int Send(KivoDBClientHandle* client, Callback cb, void* context);

  std::vector<KivoCGet> gets;  // all of one table

 private:
  int Prepare() override;
  void Run() override;
  void Back(int err) override;
  void Deliver(int err) override;
  // With *isAway the handle may have ended already: Back follows.
  [[nodiscard]] int Get(bool* isAway);
  [[nodiscard]] int NameFamilies();

  Callback cb_;
  std::vector<ApiCommonGet*> batch_;
  std::optional<GetCall> call_;       // of the batch, while it is asked for
  std::optional<int> asked_;          // how that went, if it was done away from the pool
  std::vector<hb_result_t> results_;  // from a run that has succeeded until Deliver
};

}  // namespace kivo::fs
