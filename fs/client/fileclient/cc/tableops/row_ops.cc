/*
 * Changes single rows on the server that holds them: increments, appends, checked puts and
 * conditional updates. Each operation encodes its request once and hands OnTabletOf() a function
 * that sends it; that loop flushes buffered puts if asked, finds the tablet, sends, and decides
 * whether to try again. Request and reply are shared by all tries, so this code changes only the
 * schema version in between, and what it reads afterwards is what the last try left. The apiCommon
 * functions block the calling thread, while ops::Increment() and ops::Append() can be awaited.
 */
#include "fs/client/fileclient/cc/tableops/row_ops.h"

#include <functional>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/client/fileclient/cc/table/error_text.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/errors.h"
#include "fs/common/guarded.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

// ---- The loop of all

struct RowTry {
  // Decides first: if it is set, the loop asks Reroute and does not look at rowStatus.
  int err;
  bool schemaOld;
  int rowStatus = 0;  // without `err`: EAGAIN and ERANGE ask for another try, others end it
};

struct RowOpTexts {
  std::function<void(int err)> callFailed;  // for good; with ESTALE when the table is gone
  bool flushNamesTable = true;
  bool tellsFailedLookup = false;
};

Task<int> FlushRow(Op& op, Inode& table, StringRef key, const RowOpTexts& texts) {
  const int err = co_await ops::FlushRange(op, table, key);
  if (err != 0 && texts.flushNamesTable) {
    KTRACE(ApiCommon, Err,
           "Failed to flush buffered puts for table %s, in range or key=%s, error = %d",
           table.name().c_str(), PrintableKey(key).c_str(), err);
  } else if (err != 0) {
    KTRACE(ApiCommon, Err, "Failed to flush buffered puts in range or key=%s, error = %d",
           PrintableKey(key).c_str(), err);
  }
  co_return err;
}

// Those that have only a form for a thread which waits may do that inside the call.
using SendRow = std::function<Task<RowTry>(Op& op, const Fid& tablet, uint64_t schemaVn)>;

// An `err` of 0 at the end of a round means another try; success and final row statuses leave by
// `break`. Any other error ends the loop through its condition. Nothing here limits the number of
// failed calls except Reroute's verdict.
Task<int> OnTabletOf(Op& op, Inode& table, StringRef key, bool flushFirst, const RowOpTexts& texts,
                     const SendRow& send) {
  constexpr int kMostRowTries = 16;
  int err = 0;
  if (flushFirst) err = co_await FlushRow(op, table, key, texts);
  bool schemaOld = false;
  Reroute reroute(table);
  for (int rowTries = 0; err == 0;) {
    TabletRef tablet;
    // Looked up again in each round, so a tablet that has moved since the last try can be found.
    err = co_await ops::GetTabletEntry(op, table, key, &tablet);
    if (err != 0) {
      if (!texts.tellsFailedLookup) break;
      KTRACE(ApiCommon, Err, "Failed to get table entry for %s, key=%s with err=%d",
             table.name().c_str(), PrintableKey(key).c_str(), err);
      break;
    }
    const RowTry tried = co_await send(op, tablet->fid, table.schemaVersion());
    schemaOld |= tried.schemaOld;
    if (tried.err != 0) {
      // Judge() gives 0 for another try, or an error that ends the loop. Only an unchanged error
      // is told to the operation: if a different one came back, callFailed stays silent.
      err = co_await reroute.Judge(op, tried.err, *tablet, key);
      if (err == tried.err) texts.callFailed(err);
    } else if (tried.rowStatus != EAGAIN && tried.rowStatus != ERANGE) {
      // Zero comes here as well; the `break` is what keeps a success from being sent again.
      err = tried.rowStatus;
      break;
    } else if (++rowTries == kMostRowTries) {
      // Reached when a row has been sent back for the sixteenth time, so at most fifteen repeats
      // follow such statuses. Failed calls are not counted.
      KTRACE(ApiCommon, Err, "FATAL : Too many retries");
      err = EINVAL;
    } else if (tried.rowStatus == EAGAIN) {
      err = reroute.JudgeBusy();
    } else {
      // The row status is judged as though the call itself had failed with ERANGE, but callFailed
      // is not told if that is final.
      err = co_await reroute.Judge(op, ERANGE, *tablet, key);
    }
    if (err == 0) (void)co_await Delay(op, reroute.delay());
  }
  // Once, after the last try and whatever the result. Its own error is dropped, as the outcome for
  // the row is already decided.
  if (schemaOld) (void)co_await ops::RefreshOldSchema(op, table);
  co_return err;
}

// For a request that one call of the client sends as it is, and whose status says all.
template <class Request, class Reply>
Task<int> ChangeRow(Op& op, Inode& table, bool flushFirst, const RowOpTexts& texts,
                    Task<int> (*call)(Op&, Inode&, Fid, Request*, Reply*), Request* request,
                    Reply* reply) {
  // This closure is a coroutine, and its captures live in `send`, not in the task. `send` and what
  // it refers to must last until the loop is done, which is why ChangeRow() awaits the loop
  // instead of returning its task.
  const SendRow send = [&](Op& sender, const Fid& tablet, uint64_t vn) -> Task<RowTry> {
    request->set_schemaversion(vn);
    const int err = co_await call(sender, table, tablet, request, reply);
    co_return RowTry{err, reply->schemaversionold()};
  };
  co_return co_await OnTabletOf(op, table, request->key(), flushFirst, texts, send);
}

// ---- Check-and-put

int EncodeCheckedPut(ApiCommonPut* put, bool isJson, CheckAndPutRequest* request) {
  constexpr int64_t kSlack = 32;
  const int64_t estimate = RowSizeEstimate(*put);
  // Leaves room for the slack: the largest estimate accepted is 2147483614, which makes a buffer
  // of 2147483646 bytes, still below INT32_MAX.
  if (estimate < 0 || estimate >= INT32_MAX - kSlack) return E2BIG;
  std::string& bytes = *request->mutable_putdata();
  bytes.resize(estimate + kSlack);
  // Points into the string, so `bytes` must not be resized until the encoder is done.
  TempBuf out{bytes.data(), bytes.size()};
  RowColEncoder encoder;
  encoder.Init(&CopyTempBytes, &out);
  if (int err = put->encodeRow(&encoder, &out, request, isJson)) return err;
  bytes.resize(out.off);
  return out.overflow ? E2BIG : 0;
}

// ---- Update-and-get

// What the reply says of the one row, as a RowTry's status.
int JudgeRow(const Inode& table, const Fid& fid, const UpdateAndGetRequest& request,
             const UpdateAndGetResponse& reply) {
  if (reply.rows_size() != 1) {
    KTRACE(ApiCommon, Err,
           "Invalid response for table %s, tablet %s, requested  = 1, response = %d",
           table.name().c_str(), fid.Text().c_str(), reply.rows_size());
    return EINVAL;
  }
  const int status = reply.rows(0).update_status();
  if (status == 0 || status == EAGAIN || status == ERANGE) return status;
  // With a condition status the row's status is returned as it is, untraced; the callers read the
  // condition from the reply themselves.
  if (reply.rows(0).condition_status() != 0) return status;

  const std::string name = table.name();
  const std::string tablet = fid.Text();
  if (status == EINVAL) {
    KTRACE(ApiCommon, Err, "Invalid UpdateAndGet request for table %s,  tablet %s, Row = 0.",
           name.c_str(), tablet.c_str());
  } else if (status == EACCES) {
    KTRACE(ApiCommon, Err,
           "UpdateAndGet request failed for table %s, error = %s, tablet %s, Row = 0", name.c_str(),
           ErrorString(table, request, reply, status).c_str(), tablet.c_str());
  } else {
    KTRACE(ApiCommon, Err, "Table %s, tablet %s, unknown status %d received for row #0",
           name.c_str(), tablet.c_str(), status);
  }
  // Narrows what the caller sees: EACCES is kept and every other status left here becomes EINVAL,
  // EIO for instance.
  const int err = status == EACCES ? EACCES : EINVAL;
  KTRACE(ApiCommon, Err, "UpdateAndGet: FATAL error for table %s, tablet %s, error = %d",
         name.c_str(), tablet.c_str(), err);
  return err;
}

// The bytes are the key, the records and the condition, under one checksum.
int EncodeUpdate(StringRef key, const DocumentUpdate& update, UpdateAndGetRequest* request,
                 IovBuffer* data) {
  if (update.recordRefs.size() != update.mutationsFamilyIds.size()) return EINVAL;
  if (update.isChangelog) request->set_isreplop(true);
  UpdateAndGetRequest::RowWithCondition& row = *request->add_rows();
  CompressedRow& mutation = *row.add_mutations();
  data->AddBytes(key.data(), key.size());
  for (size_t i = 0; i < update.recordRefs.size(); ++i) {
    StringRef record = update.recordRefs[i];
    if (!update.isDelete) {
      // An empty record is replaced before its length is noted, so the family's length and the
      // bytes added agree.
      if (record.empty()) record = jsondeleteCFBuf();
      FamilyValueIndex& family = *mutation.add_families();
      family.set_id(update.mutationsFamilyIds[i]);
      family.set_length(record.size());
    }
    data->AddBytes(record.data(), record.size());
  }
  data->AddBytes(update.condRef.data(), update.condRef.size());
  // Nothing but the key was added. A key of 5 bytes with no records and an empty condition gives 5
  // == 5 and is refused.
  if (data->bytesCopied() == key.size()) {
    KTRACE(ApiCommon, Err, "Invalid condition and records fields.");
    return EINVAL;
  }
  if (data->bytesCopied() >= INT32_MAX) return E2BIG;
  if (const StringRef fields = update.serRowConstraint;
      !fields.empty() &&
      !row.mutable_readconstraint()->ParseFromArray(fields.data(), fields.size())) {
    KTRACE(ApiCommon, Err, "Failed to parse the rowconstraint");
    return EINVAL;
  }
  // The lengths divide the one run of bytes. For a key of 5, a record of 20 and a condition of 10
  // bytes, the key length is 5, the payload 35 and the filter length 10, which is the tail.
  row.set_filtermsglength(update.condRef.size());
  row.set_ismutation(update.isMutationRecord);
  mutation.set_isdelete(update.isDelete);
  mutation.set_compressedkeylength(key.size());
  mutation.set_payloadlength(data->bytesCopied());
  mutation.set_crc(XorCrc32::Compute(data->sendIov()));
  return 0;
}

int UpdateDocument(ApiCommonUpdateAndGet* outcome, Inode& table, bool shouldFlush, StringRef key,
                   const DocumentUpdate& update) {
  UpdateAndGetRequest request;
  UpdateAndGetResponse reply;
  IovBuffer data;
  if (int err = EncodeUpdate(key, update, &request, &data)) return err;
  if (int err = table.client().AddCredentials(request.mutable_creds())) {
    KTRACE(ApiCommon, Err, "Failed to add credentials - table: %s, err=%d", table.name().c_str(),
           err);
    return err;
  }
  const auto failed = [&](int err) {
    if (err == ESTALE) {
      KTRACE(ApiCommon, Err, "Error in UpdateAndGet operation for table %s, error %s(%d)",
             table.name().c_str(), STRERROR(err), err);
      return;
    }
    if (err == EOPNOTSUPP) {
      KTRACE(ApiCommon, Err,
             "Cannot perform UpdateAndGet since the bulkload attributeis set on the table");
    }
    KTRACE(ApiCommon, Err, "Error in UpdateAndGet operation for table %s accessErr=%s (%d).",
           table.name().c_str(), ErrorString(table, request, reply, err).c_str(), err);
  };
  // Not a coroutine: the call is made inside it, and the task it returns is ready. Later tries
  // send the same bytes again.
  const auto send = [&](Op&, const Fid& tablet, uint64_t schemaVn) {
    request.set_schemaversion(schemaVn);
    int err = table.client().DBJsonUpdateAndGetRPC(table, tablet, &request, &reply, data.sendIov(),
                                                   update.wasOpen);
    // Told of each try, the failed ones too. If the call went well, an error from here takes its
    // place, and the loop then judges it like an error of the call.
    const int told = Guarded([&] { return outcome->processResponse(&reply, err); });
    if (err == 0) err = told;
    return Task<RowTry>::Ready(
        {err, reply.schemaversionold(), err == 0 ? JudgeRow(table, tablet, request, reply) : 0});
  };
  Op op(table.client());
  const int err =
      op.Wait(OnTabletOf(op, table, key, shouldFlush,
                         {.callFailed = failed, .tellsFailedLookup = !table.json()}, send));
  // The reply still holds what the last try left. It is looked at even if `err` is set, since a
  // condition that did not hold may come with an error status.
  if (reply.rows_size() == 1 && reply.rows(0).condition_status() != 0) {
    outcome->setConditionSuccess(false);
  }
  return err;
}

}  // namespace

Task<int> ops::Increment(Op& op, ApiCommonIncrement* increment, Inode& table, bool shouldFlush) {
  IncrementRequest request;
  IncrementResponse reply;
  // The key is copied before it is released, so the request does not depend on the caller's bytes
  // during the tries.
  int err = Guarded([&] {
    increment->encodeRowConstraintMsg(request.mutable_constraint(), table.json(), table.skarel());
    increment->encodeIncDeltas(&request);
    request.mutable_key()->assign(increment->getKey());
    increment->releaseKey();
  });
  if (err != 0) co_return err;

  const auto failed = [&](int why) {
    KTRACE(ApiCommon, Err, "Error in increment operation for table %s, error: %s(%d)",
           table.name().c_str(), STRERROR(why), why);
  };
  const auto callFailed = [&](int why) {
    if (why == EOPNOTSUPP) {
      KTRACE(ApiCommon, Err,
             "Cannot perform IncrementRPC since the bulkload attribute is set on the table");
    }
    failed(why);
  };
  const RowOpTexts texts{callFailed};
  err = co_await ChangeRow(op, table, shouldFlush, texts, &DBIncrementRPC, &request, &reply);
  if (err != 0) co_return err;
  // Cells are matched to amounts by order alone, so a different count cannot be handed on. For
  // three amounts and two cells the result is -EINVAL and the increment does not see the reply,
  // though the server may have changed the row.
  err = reply.cells_size() == request.amount_size()
            ? Guarded([&] { return increment->processResponse(&reply); })
            : -EINVAL;
  if (err != 0) failed(err);
  co_return err;
}

int apiCommonIncrement(ApiCommonIncrement* increment, Inode& table, bool shouldFlush) {
  Op op(table.client());
  return op.Wait(ops::Increment(op, increment, table, shouldFlush));
}

Task<int> ops::Append(Op& op, ApiCommonPut* put, Inode& table, bool shouldFlush, bool needResult) {
  if (put->getType() != 0) co_return EINVAL;
  AppendRequest request;
  AppendResponse reply;
  // The lambda returns the result of readKeyValues(), so its error ends the append before anything
  // is sent.
  int err = Guarded([&] {
    request.mutable_key()->assign(put->getKey());
    request.set_needresults(needResult);
    return put->readKeyValues(request.mutable_constraint(), &request, table.json());
  });
  if (err != 0) {
    KTRACE(ApiCommon, Err, "Error in reading KeyValues from KivoPut");
    co_return err;
  }
  const auto failed = [&](int why) {
    if (why == EOPNOTSUPP) {
      KTRACE(ApiCommon, Err,
             "Cannot perform append since the bulkload attribute is set on the table");
    }
    KTRACE(ApiCommon, Err, "Error in append operation %stable %s, fid = %s, error  = %d",
           why == ESTALE ? "" : "on ", table.name().c_str(), table.primaryFid_.Text().c_str(), why);
  };
  const RowOpTexts texts{.callFailed = failed, .flushNamesTable = false};
  err = co_await ChangeRow(op, table, shouldFlush, texts, &DBAppendRPC, &request, &reply);
  if (err != 0 || !needResult) co_return err;
  if (reply.newvalues_size() != request.values_size()) {
    KTRACE(ApiCommon, Err, "Invalid response for append requested (%d),returned (%d)",
           request.values_size(), reply.newvalues_size());
    co_return -EINVAL;
  }
  co_return Guarded([&] { put->processResponse(&reply); });
}

int apiCommonAppend(ApiCommonPut* put, Inode& table, bool shouldFlush, bool needResult) {
  Op op(table.client());
  const int err = op.Wait(ops::Append(op, put, table, shouldFlush, needResult));
  // After the wait, on failure too: the tries are over by then, so the append no longer needs the
  // values.
  put->releaseAllKeyValues();
  return err;
}

int apiCommonCheckAndPutOrDeleteRPC(ApiCommonPut* mPut, Inode& table, bool shouldFlush,
                                    StringRef key, const CellCheck& check) {
  if (mPut->isBufferedRequest()) {
    KTRACE(ApiCommon, Err, "CheckAndPutOrDelete does not support buffered put, the put type is %c",
           mPut->getType());
    return -EINVAL;
  }
  CheckAndPutRequest request;
  CheckAndPutResponse reply;
  request.mutable_key()->assign(key);
  // Each part stays unset when the caller gave none, which differs from an empty one.
  if (check.familyId) request.set_family(*check.familyId);
  if (check.column) request.mutable_qualifier()->assign(*check.column);
  if (check.value) request.mutable_value()->assign(*check.value);
  request.set_putisdelete(mPut->isRowDelete());
  // A row delete has nothing to encode and leaves putdata empty. Any encoding error, E2BIG
  // included, reaches the caller as -EINVAL.
  if (!request.putisdelete() && EncodeCheckedPut(mPut, table.json(), &request) != 0) {
    KTRACE(ApiCommon, Err, "Invalid CheckAndPutOrDelete request for table %s",
           table.name().c_str());
    return -EINVAL;
  }
  const std::string& row = request.putdata();
  // Computed after encoding, when the row's bytes are final. Key and row are summed apart and
  // joined by XOR, with the key's length passed along for the row, 5 for a key of 5 bytes; no
  // joint buffer is needed.
  request.set_putcrc(XorCrc32::Compute(key.data(), key.size()) ^
                     XorCrc32::Compute(row.data(), row.size(), key.size()));

  const auto failed = [&](int err) {
    if (err == ESTALE) {
      KTRACE(ApiCommon, Err, "Error in checkAndPutOrDelete operation for table %s, error %s(%d)",
             table.name().c_str(), STRERROR(err), err);
      return;
    }
    if (err == EOPNOTSUPP) {
      KTRACE(ApiCommon, Err,
             "Cannot perform checkAndPutOrDelete since the bulkload attributeis set on the table");
    }
    KTRACE(ApiCommon, Err,
           "Error in checkAndPutOrDelete operation for table %s, error %s %d putExecuted=%d",
           table.name().c_str(), STRERROR(err), err, reply.executedput());
  };
  Op op(table.client());
  const int err = op.Wait(
      ChangeRow(op, table, shouldFlush, {failed}, &ops::DBCheckAndPutRPC, &request, &reply));
  // Depends on the reply alone, not on `err`. If the put was not executed, its status is left as
  // it was.
  if (reply.executedput()) mPut->setStatus(1);
  return err;
}

int apiCommonUpdateAndGetRPC(std::span<ApiCommonPut* const> kivoPuts, Inode& table,
                             bool shouldFlush, StringRef key, const RowCheck& check) {
  if (kivoPuts.empty() || !check.checkConstraint) return EINVAL;
  UpdateAndGetRequest request;
  UpdateAndGetResponse reply;
  if (check.isChangelog) request.set_isreplop(true);
  UpdateAndGetRequest::RowWithCondition& row = *request.add_rows();
  row.set_checkfornonexist(check.checkForNonExist);
  check.checkConstraint->encodeRowConstraintMsg(row.mutable_checkconstraint(), table.json(),
                                                table.skarel());
  // Set after the encoding, so that it overrides whatever the constraint put there.
  row.mutable_checkconstraint()->set_readallcfs(false);
  IovBuffer data;
  // A copy, so the caller's order stays: the outcome goes to kivoPuts[0] below.
  std::vector<ApiCommonPut*> sorted(kivoPuts.begin(), kivoPuts.end());
  // An error here does not return at once. The sending is skipped, the reply stays empty, and the
  // first put still gets its status, which is then false.
  int err = data.PrepareCompressedRowWithCond(key, check.filter, sorted, &row, /*isJson=*/false);

  const auto failed = [&](int why) {
    if (why == EOPNOTSUPP || why == ENOSYS) {
      KTRACE(ApiCommon, Err, "apiCommonUpdateAndGetRPC: Cannot perform UpdateAndGet since the %s",
             why == ENOSYS ? "server does not support UpdateAndGetRPC"
                           : "bulkload attributeis set on the table");
      return;
    }
    KTRACE(ApiCommon, Err,
           "apiCommonUpdateAndGetRPC: Error in UpdateAndGet operation for table %s, error %s(%d)",
           table.name().c_str(), STRERROR(why), why);
  };
  const auto send = [&](Op&, const Fid& tablet, uint64_t schemaVn) {
    request.set_schemaversion(schemaVn);
    const int got =
        table.client().DBUpdateAndGetRPC(table, tablet, &request, &reply, data.sendIov());
    return Task<RowTry>::Ready(
        {got, reply.schemaversionold(), got == 0 ? JudgeRow(table, tablet, request, reply) : 0});
  };
  Op op(table.client());
  if (err == 0) err = op.Wait(OnTabletOf(op, table, key, shouldFlush, {failed}, send));
  kivoPuts[0]->setStatus(!reply.rows().empty() && reply.rows(0).condition_status() == 1);
  return err;
}

int apiCommonUpdateAndGetRPC(ApiCommonUpdateAndGet* uagObj, Inode& table, bool shouldFlush,
                             StringRef key, const DocumentUpdate& update) {
  // All results of UpdateDocument() pass through here, so setStatus() is called once and last,
  // also when the update fails before it is sent.
  const int err = UpdateDocument(uagObj, table, shouldFlush, key, update);
  uagObj->setStatus(err);
  return err;
}

}  // namespace kivo::fs
