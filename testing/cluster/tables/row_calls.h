// The calls about rows that other services of the stand-in are made of.
#pragma once

#include "testing/cluster/tables/tables.h"

namespace kivo::fs::standin {

// The procedure itself, to be served under another program, too.
[[nodiscard]] int PutRows(Tables& tables, const PutRequest& request, PutResponse& reply,
                          Call& call);

// Scans a tablet that was entered. Appends the rows to `data`.
[[nodiscard]] int ScanRows(const Visit& visit, const ScanRequest& request, ScanResponse* reply,
                           std::string* data);

// Makes `data` the reply's data section. Given a key to fill, seals it under a new one.
void SendRows(Call& call, std::string data, Key* key);

}  // namespace kivo::fs::standin
