/*
 * Opens tables for a database client and passes its schema reads, puts and flushes on to the
 * table's inode. An open call returns an InodePlus that is really an OpenedTable, which holds the
 * client's lease and the inode until CloseInode deletes it. Calls that take a KivClient beside the
 * InodePlus ignore it and use what the InodePlus holds, since OpenTable may have found the table
 * through another client.
 */
#include "include/kivo/libdb.h"

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/libdb/check.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

// What every InodePlus of this interface really is.
struct OpenedTable : InodePlus {
  OpenedTable(ClientLease client, InodeRef table)
      : InodePlus(std::move(client), std::move(table), UNINITIALIZED) {
    // The base has taken over table by now, so the fid is read through inode().
    inode().primaryFid_.Put(&fid);
  }
  FidMsg fid;
};

// The caller owns the result and gives it back to CloseInode. On an error client and table are let
// go and null is returned; perr is optional.
InodePlus* Opened(int err, ClientLease client, InodeRef table, int* perr) {
  if (perr) *perr = PositiveCode(err);
  return err == 0 ? new OpenedTable(std::move(client), std::move(table)) : nullptr;
}

int PutOne(Inode& table, uint64_t streamId, const MultiPutOne& row, bool canWaitForFlush) {
  auto* put = new EncodedPut({row.crow, row.iov, row.niov, streamId, row.cb, row.cbarg});
  const int err = table.PutRow(put, put->getRowSize(), {.canWaitForFlush = canWaitForFlush});
  // After 0 the put belongs to the table; after an error it is still ours to delete.
  if (err != 0) delete put;
  return err;
}

}  // namespace

// The pointer is borrowed from fs and carries no lease of its own.
KivClient* GetClientOfFS(hdfsFS fs) {
  const ClientLease* client = ClientOf(fs);
  return client ? client->get() : nullptr;
}

InodePlus* OpenTable(KivClient* client, const char* name, int* perr) {
  Located found;
  InodeRef table;
  int err = Check(client && name);
  if (err == 0) {
    // shared_from_this needs a client that a shared_ptr already owns, so a bare object on the
    // stack will not do.
    err = FollowClusters(ClientLease(client->shared_from_this()), name, &found,
                         [&](KivClient& there, const std::string& path, std::string* trail) {
                           return there.OpenTable(path, &table, trail);
                         });
  }
  // Takes the lease of the client that found the table, not of the one passed in.
  return Opened(err, found.client, std::move(table), perr);
}

InodePlus* OpenTableWithFid(KivClient* client, FidMsg* fid, int* perr) {
  InodeRef table;
  if (int err = Check(client && fid)) return Opened(err, {}, {}, perr);
  const int err = client->OpenTableWithFid(*fid, &table);
  return Opened(err, ClientLease(client->shared_from_this()), std::move(table), perr);
}

int CloseInode(KivClient*, InodePlus* inode, bool flush) {
  if (int err = Check(inode)) return err;
  // The cast holds because Opened makes the InodePlus objects of this interface. The object is
  // deleted even when closeFile fails, so inode must not be used again whatever code comes back.
  const std::unique_ptr<OpenedTable> table(static_cast<OpenedTable*>(inode));
  return table->closeFile(flush);
}

int ListColumnFamily(KivClient*, InodePlus* inodep, ColumnFamilyScanResponse* scanResp) {
  if (int err = Check(inodep && scanResp)) return err;
  (void)inodep->inode().UpdateSchema();  // what counts is the answer below
  return inodep->client().ListColumnFamily(inodep->inode().primaryFid_, /*wantAces=*/true,
                                           /*wantBasicStats=*/false, scanResp);
}

int GetTableAttr(KivClient*, InodePlus* inodep, GetTableSchemaResponse* schemaResp) {
  if (int err = Check(inodep && schemaResp)) return err;
  return inodep->client().GetTableAttr(inodep->inode().primaryFid_, /*wantUpstreams=*/true,
                                       /*wantLcFields=*/false, schemaResp);
}

int GetFamilyId(KivClient*, InodePlus* inodep, const char* cfName) {
  int id = 0;
  // 0 also stands for failure: a missing argument, a forked child or a family that could not be
  // found.
  return Check(inodep && cfName) == 0 && inodep->inode().GetFamilyId(cfName, &id) == 0 ? id : 0;
}

// Points into the InodePlus, so it is valid until CloseInode.
FidMsg* GetPrimaryFid(InodePlus* inodep) {
  return inodep ? &static_cast<OpenedTable*>(inodep)->fid : nullptr;
}

bool IsSkarel(InodePlus* inodep) { return inodep && inodep->inode().skarel(); }

// On an error this function returns the code without calling cb itself, unlike PutMultiRows.
int PutRow(KivClient*, InodePlus* inodep, uint64_t streamId, CompressedRow* crow, iovec* iov,
           int niov, bool, CallbackFunc cb, void* cbarg) {
  if (int err = Check(inodep)) return err;
  return PutOne(inodep->inode(), streamId, {crow, iov, niov, cb, cbarg}, true);
}

int PutMultiRows(KivClient*, InodePlus* inodep, uint64_t streamId, MultiPutOne* putList, int listSz,
                 bool, bool canWaitForFlush) {
  // A malformed list is refused before the loop, so no callback is called for it.
  if (listSz < 0 || (listSz > 0 && !putList)) return EINVAL;
  int err = Check(inodep);
  for (const MultiPutOne& row : std::span(putList, listSz)) {
    if (err == 0) err = PutOne(inodep->inode(), streamId, row, canWaitForFlush);
    // The first error stops the puts but not the loop. If the second of three rows fails with EIO,
    // the first has been put, and the callbacks of the second and third get EIO, which is also
    // returned. A null inodep is reported to the rows in the same way.
    if (err != 0 && row.cb) row.cb(row.cbarg, err);
  }
  return err;
}

int Flush(KivClient*, InodePlus* inodep, uint64_t streamId) {
  if (int err = Check(inodep)) return err;
  return inodep->inode().FlushPutBuffers(streamId);
}

// Null until clientInit is set.
Stats* GetClientStats() { return clientInit ? clientStats.load() : nullptr; }

}  // namespace kivo::fs
