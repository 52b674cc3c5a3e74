// Names and attributes, as a daemon asks for them.
#include <sys/sysmacros.h>

#include <future>
#include <set>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/daemon/test_daemon.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/tables/tables.h"
#include "testing/eventually.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kFileServers;
using Strings = std::vector<std::string>;
using DaemonNames = DaemonTest;
// GetParam() picks the form under test: false stands for the plain calls and true for their
// asynchronous twins, as the two readlink branches further down spell out. One set of expectations
// has to hold for both.
IN_BOTH_FORMS(DaemonNames);

TEST_P(DaemonNames, MakesAndFindsEntriesAsTheUser) {
  FuseFid file, found, sub, link, pipe;
  // The umask 0222 is taken off the mode 0666. That leaves 0444, which the access check near the
  // end relies on as well.
  ASSERT_EQ(EITHER(create, &dir, "f", 0, 0222, S_IFREG | 0666, nullptr, nullptr, &file, &attr), 0);
  EXPECT_EQ(attr.stbuf.st_mode, S_IFREG | 0444u);
  EXPECT_EQ(attr.stbuf.st_gid, kAnn + 1000);
  EXPECT_FALSE(
      cluster.requests<CreateRequest>(kFileServers, CreateProc)[0].sattr().has_chunksize());
  // A name that is taken gives EEXIST but still fills in the fid of what is there, so the caller
  // needs no second lookup.
  EXPECT_EQ(EITHER(create, &dir, "f", 0, 0, S_IFREG, nullptr, nullptr, &found, nullptr), EEXIST);
  EXPECT_EQ(found, file);
  // The same call without room for a fid, but with room for attributes, is expected to succeed on
  // the existing file.
  EXPECT_EQ(EITHER(create, &dir, "f", 0, 0, S_IFREG, nullptr, nullptr, nullptr, &attr), 0);
  dev_t dev = makedev(8, 1);
  ASSERT_EQ(EITHER(create, &dir, "b", 0, 0, S_IFBLK | 0600, nullptr, &dev, &pipe, &attr), 0);
  EXPECT_EQ(attr.stbuf.st_rdev, dev);
  // The existing entry is a block device and the request is for a FIFO. The answer is the same
  // EEXIST with the fid of the entry, whatever its type.
  EXPECT_EQ(EITHER(create, &dir, "b", 0, 0, S_IFIFO, nullptr, &dev, &found, nullptr), EEXIST);
  EXPECT_EQ(found, pipe);

  ASSERT_EQ(EITHER(mkdir, &dir, "own", 0, 0700, false, &sub, &attr), 0);
  ASSERT_EQ(EITHER(link, &file, &sub, "again", &attr), 0);
  EXPECT_EQ(attr.stbuf.st_nlink, 2u);
  ASSERT_EQ(EITHER(symlink, "own/again", &dir, "s", 0, &link, &attr), 0);
  // A lookup stops at the link itself. The pathwalk below follows it instead: the target own/again
  // is taken relative to /d and ends at the file made first.
  EXPECT_EQ(EITHER(lookup, &dir, "s", &found, &attr), 0);
  EXPECT_EQ(found, link);
  pathwalk_resp_t walked;
  ASSERT_EQ(fusePopulateUserInfo(fs, kAnn, kAnn, 0), 0);
  ASSERT_EQ(pathwalk(fs, "/d/s", 1, &walked), 0);
  EXPECT_EQ(walked.fid, file);
  // The path has 2 + 4095 + 1 = 4098 characters. Repeated slashes count towards the limit,
  // although they would add nothing to the walk.
  EXPECT_EQ(OrErrno(pathwalk(fs, ("/d" + std::string(4095, '/') + "f").c_str(), 1, &walked)),
            ENAMETOOLONG);
  // A null new name keeps the old one, so the file becomes own/f. The next lookup in the old
  // directory has to miss it.
  EXPECT_EQ(EITHER(rename, &dir, "f", &sub, nullptr), 0);
  EXPECT_EQ(EITHER(lookup, &dir, "f", &found, &attr), ENOENT);

  ActAs(kBob);
  int allowed;
  // Bob fails on the directory, which has mode 0700 and is Ann's, and not on the file, whose mode
  // lets everyone read.
  EXPECT_EQ(EITHER(lookup, &sub, "f", &found, &attr), EACCES);
  // The call itself succeeds even though not everything asked for is granted. The granted part
  // comes back in allowed: of read and write, mode 0444 leaves read.
  EXPECT_EQ(EITHER(access, &file, R_OK | W_OK, false, &allowed), 0);
  EXPECT_EQ(allowed, R_OK);
  // No credentials mean the process, whoever the thread is.
  EXPECT_EQ(Start([&](auto... end) {
              // The thread still acts as Bob here, but the null credentials make the request go
              // out under the uid of the process. Root gets through the 0700 directory and others
              // do not, hence the two expected results.
              lookup_async_ll(fs, &sub, "f", &found, nullptr, nullptr, end...);
            }).get(),
            getuid() == 0 ? 0 : EACCES);
  EXPECT_EQ(Senders<PathWalkPlusRequest>(PathWalkPlusProc).back(), getuid());
}

TEST_P(DaemonNames, ShowsTablesAsLinksAndSpecialFilesEverywhere) {
  const standin::Fid made = cluster.tables().AddTable("/d/t");
  FuseFid table{made.cid, made.cinum, made.uniq}, file = Create("f"), special;
  // Gives the link's text, or the error number as text when there is none, so that one comparison
  // covers both outcomes. The text belongs to the caller, who copies it and then frees it.
  const auto target = [&](FuseFid fid) {
    const char* text = nullptr;
    if (!GetParam()) text = readlink_ll(fs, &fid);
    if (GetParam()) {
      // The asynchronous form hands its error to the callback. Storing it in errno lets the line
      // that makes the copy treat both forms alike.
      errno = Start([&](auto... end) { readlink_async_ll(fs, &fid, &text, creds, end...); }).get();
    }
    const std::string copy = text ? text : std::to_string(errno);
    free(const_cast<char*>(text));
    return copy;
  };
  EXPECT_EQ(target(table),
            "kivo::table::2049." + std::to_string(made.cinum) + '.' + std::to_string(made.uniq));
  // 22 is EINVAL, the usual answer to readlink on something that is not a link.
  EXPECT_EQ(target(file), "22");
  EXPECT_EQ(EITHER(remove, &dir, "t", &table, false, true), EPERM);

  ASSERT_EQ(EITHER(lookup, &dir, ".tier_attributes", &special, &attr), 0);
  EXPECT_EQ(special, (FuseFid{2047, 1048575, 0xc0ffee}));
  // The directory is passed along with the special fid, because the attributes shown are those of
  // a file that seems to be in that directory.
  ASSERT_EQ(EITHER(special_getattr, &dir, special, &attr), 0);
  EXPECT_EQ(attr.stbuf.st_mode, 0100666u);
  EXPECT_EQ(attr.stbuf.st_size, attr.canCompress ? 37 : 38);
  EXPECT_EQ(attr.stbuf.st_mtim.tv_sec, 1454911765);
  g_libIndex = 16;
  EXPECT_EQ(EITHER(lookup, &dir, ".dfs_attributes", &special, &attr), EINVAL);
  EXPECT_EQ(dfs_inum, 0u);
}

TEST_P(DaemonNames, SizesIncludeBufferedWrites) {
  FuseFid fid = Create("f"), found;
  int present;
  // Nobody has the file open yet, so the cache has nothing to offer. That is reported through
  // present, not as an error.
  EXPECT_EQ(EITHER(getattr, &fid, &attr, &present, CACHE), 0);
  EXPECT_EQ(present, 0);
  hdfsFile file = Open(fid, O_WRONLY);
  ASSERT_EQ(Write(file, 0, "hello"), 5);
  // Takes the size out of attr and leaves 0 behind. A call that forgot to fill attr could
  // otherwise pass on the 5 of the call before it. Errors show up as negative sizes.
  const auto size = [&](int err) { return err != 0 ? -err : std::exchange(attr.stbuf.st_size, 0); };
  EXPECT_EQ(size(EITHER(getattr, &fid, &attr, &present, CACHE)), 5);
  EXPECT_EQ(size(EITHER(getattr, &fid, &attr, nullptr, DEFAULT)), 5);
  EXPECT_EQ(size(EITHER(lookup, &dir, "f", &found, &attr)), 5);
  EXPECT_EQ(size(EITHER(link, &fid, &dir, "g", &attr)), 5);
  FuseFileAttr change = {};
  change.stbuf.st_size = 2;
  // The five bytes are still buffered when the file is cut to 2. The cut has to apply to them too,
  // or the close would write "hello" back; the cluster must end up with "he".
  EXPECT_EQ(size(EITHER(setattr, &fid, SATruncateBit, &change, 0, &attr, true)), 2);
  EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(cluster.Contents("/d/f"), "he");

  // A fid with uniq 0 is enough to ask the server. The plain form then completes the caller's fid,
  // while the asynchronous one leaves it as it was given.
  found = {fid.cid, fid.cinum, 0};
  EXPECT_EQ(EITHER(getattr, &found, &attr, nullptr, SERVER), 0);
  EXPECT_EQ(found.uniq, GetParam() ? 0 : fid.uniq);
  uint64_t capacity = 0, used;
  EXPECT_EQ(EITHER(statfs, &fid, &capacity, &used), 0);
  EXPECT_GT(capacity, 0u);
}

// The kernel has let them open it.
TEST_P(DaemonNames, OnlyAnOwnerWritesWhateverTheMode) {
  cluster.habits.judgeData = 1;
  FuseFid fid = {};
  ASSERT_EQ(EITHER(create, &dir, "f", 0, 0, S_IFREG | 0444, nullptr, nullptr, &fid, nullptr), 0);
  // Both uids have six digits, so each write reports 6. The data is only buffered at that point,
  // which is why Bob's refusal does not appear before the close, and why the contents must still
  // be Ann's.
  for (const auto& [user, err] : {std::pair(kAnn, 0), {kBob, EACCES}}) {
    ActAs(user);
    hdfsFile file = Open(fid, O_WRONLY);
    EXPECT_EQ(Write(file, 0, std::to_string(user)), 6);
    EXPECT_EQ(Close(file), err);
  }
  EXPECT_EQ(cluster.Contents("/d/f"), std::to_string(kAnn));
}

TEST_P(DaemonNames, ShowsSizesThatOthersGiveToOpenFilesAndVolumesAsAsked) {
  FuseFid fid = Create("f", "12345"), found;
  cluster.AddVolume("volume", "/d/v");
  standin::BareUser other(&cluster);
  // Lists the directory once with room for eight entries and returns the attributes under the
  // given name. The name has to be among them, since the result of the search is used directly.
  const auto listed = [&](const char* name, bool showVols) {
    std::vector<ReadDirEntry> entries(8);
    std::vector<FuseFid> fids(8);
    std::vector<int> aces(8);
    readdir_resp_t resp = {};
    resp.numEntries = 8;
    resp.cFid = fids.data();
    resp.hasAce = aces.data();
    // Cutting the vector to the number returned keeps the search away from entries that the call
    // did not fill.
    entries.resize(List(0, showVols, &entries, &resp));
    return std::ranges::find(entries, std::string_view(name), &ReadDirEntry::filename)->stbuf;
  };
  EXPECT_TRUE(S_ISDIR(listed("v", false).st_mode));
  EXPECT_TRUE(S_ISLNK(listed("v", true).st_mode));

  hdfsFile file = Open(fid, O_WRONLY);
  // The other client appends three bytes at offset 5, making 8, while this one has the file open.
  // Listing and lookup must both show the new size and not the 5 known from before.
  ASSERT_EQ(other.Write({fid.cid, fid.cinum, fid.uniq}, 5, "678"), 0);
  EXPECT_EQ(listed("f", false).st_size, 8);
  EXPECT_EQ(EITHER(lookup, &dir, "f", &found, &attr), 0);
  EXPECT_EQ(attr.stbuf.st_size, 8);
  // One more byte at offset 8 makes 9. It is still buffered, so the listing has to combine the
  // server's answer with what the open file knows.
  EXPECT_EQ(Write(file, 8, "9"), 1);
  EXPECT_EQ(listed("f", false).st_size, 9);
  EXPECT_EQ(Close(file), 0);
}

TEST_P(DaemonNames, ListsWithinItsRoomAndPastWhatIsLeftOut) {
  for (const char* name : {"a", "b", "c", "d", "e"}) Create(name);
  // The first reply has nothing to show, the second more than was asked for.
  cluster.Inject(kFileServers, ReaddirProc,
                 Fault::Alter<ReaddirResponse>(
                     [first = std::make_shared<bool>(true)](ReaddirResponse& reply, auto&) {
                       // The flag is shared because the lambda may be copied along with the fault.
                       // Every copy must agree on which reply was the first.
                       if (!std::exchange(*first, false)) {
                         // With 50 copies added, the reply exceeds the room for two entries and
                         // also claims to be the end of the directory. The caller must still get
                         // each of the five names, so that claim may not end the loop early.
                         for (int i = 0; i < 50; ++i) *reply.add_ent() = ReaddirEnt(reply.ent(0));
                         return reply.set_eod(true);
                       }
                       for (auto& entry : *reply.mutable_ent())
                         entry.mutable_node()->set_cinum(~0u);
                     }),
                 2);
  std::vector<ReadDirEntry> entries(2);
  std::vector<FuseFid> fids(2);
  std::vector<int> aces(2);
  readdir_resp_t resp = {};
  resp.numEntries = 2;
  resp.cFid = fids.data();
  resp.hasAce = aces.data();
  // A multiset keeps duplicates, so a name that is listed twice fails the comparison at the end
  // instead of vanishing.
  std::multiset<std::string> names;
  for (uint64_t cookie = 0; !resp.eod;) {
    const int count = List(cookie, /*showVols=*/false, &entries, &resp);
    // An empty batch is allowed at the end only. Before that, the cookie would not move and the
    // loop would ask for the same place again and again.
    ASSERT_TRUE(count <= 2 && (count > 0 || resp.eod)) << count;
    for (int i = 0; i < count; ++i) {
      FuseFid fid;
      EXPECT_EQ(EITHER(lookup, &dir, entries[i].filename, &fid, nullptr), 0);
      EXPECT_EQ(fids[i], fid);
      names.insert(entries[i].filename);
      // The offset of the last entry taken is where the next call goes on. It has to come from
      // what was shown, not from what the server sent.
      cookie = entries[i].offset;
    }
  }
  EXPECT_EQ(names, (std::multiset<std::string>{"a", "b", "c", "d", "e"}));
}

TEST_P(DaemonNames, ExtendedAttributesTellTheirLength) {
  FuseFid fid = Create("f");
  ASSERT_EQ(EITHER(setxattr, &fid, "user.a", "0123456789", 10), 0);
  // An empty value is still an attribute: its name counts in the listings below.
  ASSERT_EQ(EITHER(setxattr, &fid, "user.bc", "", 0), 0);
  const struct {
    bool lists;
    size_t room;
    int length;
    std::string bytes;
  } cases[] = {
      {false, 0, 10, ""}, {false, 9, 10, ""},           {false, 10, 10, "0123456789"},
      {true, 0, 15, ""},  {true, 8, 15, {"user.a", 7}}, {true, 15, 15, {"user.a\0user.bc", 15}}};
  // The full length is reported however small the room. A value that does not fit is left out
  // altogether, as with 9 bytes for 10, while a list is cut after the last whole name: room for 8
  // gives the 7 bytes of user.a.
  for (const auto& c : cases) {
    char* value = nullptr;
    int length;
    ASSERT_EQ(EITHER(getxattr, &fid, "user.a", &value, &length, c.room, c.lists), 0);
    EXPECT_EQ(length, c.length);
    EXPECT_EQ(value ? std::string(value, c.bytes.size()) : "none",
              c.bytes.empty() ? "none" : c.bytes);
    // The buffer is the caller's to free. It stays null where nothing was returned, which free
    // accepts.
    free(value);
  }
  int length;
  EXPECT_EQ(EITHER(removexattr, &fid, "user.a"), 0);
  EXPECT_EQ(EITHER(removexattr, &fid, "user.a"), ENODATA);
  EXPECT_EQ(EITHER(getxattr, &fid, "user.a", nullptr, &length, 0, false), ENODATA);
}

TEST_P(DaemonNames, AnOpenFileLosesOnlyTheNamesThatWereRemoved) {
  FuseFid fid = Create("a", "bytes");
  hdfsFile file = Open(fid, O_RDONLY);
  for (const char* name : {"b", "x"}) ASSERT_EQ(EITHER(link, &fid, &dir, name, &attr), 0);
  // Removing a name of an open file renames it to a hidden one, so a fault on the rename is what
  // makes this removal fail. The name b must then survive, and is renamed to c below.
  cluster.Inject(kFileServers, RenameProc, Fault::Status(EDQUOT));
  EXPECT_EQ(EITHER(remove, &dir, "b", &fid, false, false), EDQUOT);
  ActAs(kBob);
  EXPECT_EQ(EITHER(remove, &dir, "a", &fid, false, false), 0);
  ActAs(kAnn);
  // The file already has a hidden name from the removal of "a", so "x" can be unlinked at once.
  // Had it been hidden too, the listing below would show it.
  EXPECT_EQ(EITHER(remove, &dir, "x", &fid, false, false), 0);
  EXPECT_EQ(EITHER(rename, &dir, "b", &dir, "c"), 0);
  const std::string hidden = ".fusea." + std::to_string(fid.cinum) + '.' + std::to_string(fid.uniq);
  EXPECT_EQ(Names(dir), (Strings{hidden, "c"}));
  // Even the hidden name can be moved. The close must follow it to "moved" and remove it there.
  EXPECT_EQ(EITHER(rename, &dir, hidden.c_str(), &dir, "moved"), 0);
  EXPECT_EQ(Read(file, 0, 100).text, "bytes");
  EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(Names(dir), Strings{"c"});
  // Ann's request is the unlink of "x". Bob's comes at the close: the hidden name is removed in
  // the name of the user who removed "a", although Ann is acting by then.
  EXPECT_EQ(Senders<UnlinkRequest>(UnlinkProc), (Uids{kAnn, kBob}));

  // The remover may not unlink where the file has gone: the process does. Nor is the file forgotten
  // when the answer to its removal is lost.
  ASSERT_EQ(EITHER(link, &fid, &dir, "b", &attr), 0);
  file = Open(fid, O_RDONLY);
  cluster.Inject(kFileServers, RenameProc, Fault::Drop());
  EXPECT_EQ(EITHER(remove, &dir, "b", &fid, false, false), 0);
  cluster.Inject(kFileServers, UnlinkProc, Fault::Status(EPERM));
  EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(Names(dir), Strings{"c"});
  // The two new requests come from this close: Ann's, which is refused with EPERM, and then the
  // repeat under the uid of the process.
  EXPECT_EQ(Senders<UnlinkRequest>(UnlinkProc), (Uids{kAnn, kBob, kAnn, getuid()}));

  // The hidden name is another file's by the time of the close.
  file = Open(fid, O_RDONLY);
  EXPECT_EQ(EITHER(remove, &dir, "c", &fid, false, false), 0);
  // Only the hidden name is left in the directory at this point, so taken.at(0) is that name. The
  // rename below puts a different file there, and the close has to leave it alone.
  const Strings taken = Names(dir);
  Create("new");
  EXPECT_EQ(EITHER(rename, &dir, "new", &dir, taken.at(0).c_str()), 0);
  EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(Names(dir), taken);
}

// Another client has moved the open file and given its name to something else, which the kernel
// does not know yet.
TEST_P(DaemonNames, OnlyAnOpenFileIsHidden) {
  standin::BareUser other(&cluster);
  const standin::Fid parent{dir.cid, dir.cinum, dir.uniq};
  // The order of the rounds matters. Only the last one leaves .fuser behind, so the rounds before
  // it start with an empty directory and their listings stay exact.
  for (const bool inTwoSteps : {false, true}) {
    for (const bool isDirectory : {true, false}) {
      FuseFid fid = Create("r");
      hdfsFile file = Open(fid, O_RDONLY);
      ASSERT_EQ(other.Rename(parent, "r", parent, "q"), 0);
      ASSERT_NE((isDirectory ? other.Mkdir(parent, "r") : other.Create(parent, "r")).cid, 0u);
      int err = 0;
      // The kernel believes that "r" is the open file, while it is something else by now. In one
      // step the new file is simply unlinked, in two steps it is hidden; a directory is refused
      // with EISDIR either way.
      if (inTwoSteps) {
        bool canDelete = true;
        EXPECT_EQ(mark_delete(fs, &fid, &dir, &canDelete), 0);
        err = OrErrno(make_hidden(fs, &dir, "r"));
      } else {
        err = EITHER(remove, &dir, "r", &fid, false, false);
      }
      EXPECT_EQ(err, isDirectory ? EISDIR : 0);
      EXPECT_EQ(Close(file), 0);
      // Others may have open what is hidden in two steps.
      const Strings left = isDirectory  ? Strings{"q", "r"}
                           : inTwoSteps ? Strings{".fuser", "q"}
                                        : Strings{"q"};
      EXPECT_EQ(Names(dir), left);
      EXPECT_EQ(OrErrno(getattrcache_ll(fs, &fid, &attr)), 1);  // nobody holds it
      ASSERT_EQ(other.Unlink(parent, "q"), 0);
      if (isDirectory) {
        ASSERT_EQ(other.Rmdir(parent, "r"), 0);
      }
    }
  }
}

// Otherwise it would be open with nothing behind it.
TEST_P(DaemonNames, AFileThatIsRemovedMeanwhileIsNotOpened) {
  using Promise = std::promise<std::function<void()>>;
  // Stops the next call of a procedure at the server and returns a future for the function that
  // lets it go on. The future becomes ready when the call has arrived, so waiting for it fixes the
  // order of events. With beforeItsWork the server has not acted yet when the call stops; without
  // it the work is done and just the answer is kept back.
  const auto hold = [&](int procedure, bool beforeItsWork) {
    // A promise cannot be copied, but the handler that holds it may be, so it is shared.
    auto held = std::make_shared<Promise>();
    const auto end = [=](standin::Call& call) {
      if (beforeItsWork) call.delivery.cut = 0;  // it is sent again
    };
    const auto begin = [=](standin::Call& call) {
      held->set_value(call.Hold(std::chrono::minutes(1), end));
    };
    cluster.Inject(kFileServers, procedure, Fault{0, begin, beforeItsWork});
    return held->get_future();
  };
  const auto begin = [](auto work) { return std::async(std::launch::async, work); };
  FuseFid fid;
  const auto remove = [&] { return EITHER(remove, &dir, "f", &fid, false, false); };
  // errno belongs to the thread, so it is read in the same task that does the open.
  const auto open = [&] { return Open(fid, O_RDONLY) ? 0 : errno; };
  // Starts an open and returns once a further getattr has reached the server, so that the open is
  // known to overlap the removal that is being held.
  const auto beginToOpen = [&] {
    const uint64_t before = cluster.calls(kFileServers, GetattrProc);
    auto opening = begin(open);
    EXPECT_TRUE(Eventually([&] { return cluster.calls(kFileServers, GetattrProc) > before; }));
    return opening;
  };

  fid = Create("f");
  // The open has its answer from the server, which still saw the file, but does not receive it
  // until the removal is complete. It may not trust that answer.
  auto held = hold(GetattrProc, false);
  auto opening = begin(open);
  auto release = held.get();
  EXPECT_EQ(remove(), 0);
  release();
  EXPECT_EQ(opening.get(), ESTALE);

  fid = Create("f");
  // Here the removal is under way but not done when the open asks, so the server still finds the
  // file. The open has to take the pending removal into account.
  held = hold(UnlinkProc, true);
  auto removal = begin(remove);
  release = held.get();
  opening = beginToOpen();
  release();
  EXPECT_EQ(removal.get(), 0);
  EXPECT_EQ(opening.get(), ESTALE);

  // The last close removes what was hidden until then.
  fid = Create("f");
  hdfsFile file = Open(fid, O_RDONLY);
  EXPECT_EQ(remove(), 0);
  held = hold(UnlinkProc, true);
  removal = begin([&] { return Close(file); });
  release = held.get();
  opening = beginToOpen();
  release();
  EXPECT_EQ(removal.get(), 0);
  EXPECT_EQ(opening.get(), ESTALE);

  // The server has removed it, but answers later than an open waits.
  fid = Create("f");
  held = hold(GetattrProc, false);
  opening = begin(open);
  release = held.get();
  held = hold(UnlinkProc, false);
  removal = begin(remove);
  const auto answer = held.get();
  // It is made once and not deleted, so it stays in force for the rest of the process. For that
  // reason this case comes last, after those that need real waiting.
  [[maybe_unused]] static const FakeClock* const clock = new FakeClock;  // waits take no time
  release();
  // The answer to the unlink is still held here. The open must give up by itself, without waiting
  // for the removal to end.
  EXPECT_EQ(opening.get(), ESTALE);
  answer();
  EXPECT_EQ(removal.get(), 0);
  EXPECT_EQ(Names(dir), Strings());
}

TEST_P(DaemonNames, AChangeWhoseAnswerIsLostIsNoFailure) {
  FuseFid fid = Create("a"), sub;
  ASSERT_EQ(EITHER(mkdir, &dir, "sub", 0, 0700, false, &sub, &attr), 0);
  // Makes a change whose first answer is dropped and then makes it again. The first result must be
  // 0, although the repeated request finds the work already done. The second is a genuine repeat
  // and must show its error, which proves that errors are not just swallowed.
  const auto twice = [&](int procedure, auto change) {
    cluster.Inject(kFileServers, procedure, Fault::Drop());
    const int first = change();
    return std::pair(first, change());
  };
  ASSERT_EQ(EITHER(setxattr, &fid, "user.a", "b", 1), 0);
  EXPECT_EQ(twice(RemoveXAttrProc, [&] { return EITHER(removexattr, &fid, "user.a"); }),
            std::pair(0, ENODATA));
  EXPECT_EQ(twice(HardLinkProc, [&] { return EITHER(link, &fid, &dir, "b", &attr); }),
            std::pair(0, EEXIST));
  // The steps build on each other: "a" moves to sub/c, the next step unlinks it, and that leaves
  // sub empty for the rmdir. The link "b" keeps the file itself alive.
  EXPECT_EQ(twice(RenameProc, [&] { return EITHER(rename, &dir, "a", &sub, "c"); }),
            std::pair(0, ENOENT));
  EXPECT_EQ(twice(UnlinkProc, [&] { return EITHER(remove, &sub, "c", &fid, false, false); }),
            std::pair(0, ENOENT));
  EXPECT_EQ(twice(RmdirProc, [&] { return EITHER(remove, &dir, "sub", &sub, false, false); }),
            std::pair(0, ESTALE));
  EXPECT_EQ(Names(dir), Strings{"b"});
}

TEST_P(DaemonNames, HiddenFilesGatherInTheirVolume) {
  params.usePhantomFilesDir = true;
  ASSERT_EQ(fuseInit(nullptr, &params), 0);
  ActAs(getuid());
  FuseFid phantoms = {};
  // The first round needs the directory for hidden files to be made, the second finds it there and
  // removes it at the end, and the third has to have it made anew.
  for (int round = 0; round < 3; ++round) {
    FuseFid fid = Create("a");
    hdfsFile file = Open(fid, O_RDWR);
    EXPECT_EQ(EITHER(remove, &dir, "a", &fid, false, false), 0);
    EXPECT_EQ(Names(dir), Strings());
    ASSERT_EQ(EITHER(lookup, &root, ".kivo_phantom_files_dir", &phantoms, nullptr), 0);
    EXPECT_EQ(Names(phantoms).size(), 1u);
    EXPECT_EQ(Close(file), 0);
    EXPECT_EQ(Names(phantoms), Strings());
    if (round != 1) continue;
    EXPECT_EQ(EITHER(remove, &root, ".kivo_phantom_files_dir", &phantoms, false, false), 0);
  }
  // Somebody else was faster to remove it: what has the name by now is another's.
  FuseFid fid = Create("a");
  hdfsFile file = Open(fid, O_RDONLY);
  cluster.Inject(kFileServers, RenameProc, Fault::Status(ENOENT));
  EXPECT_EQ(EITHER(remove, &dir, "a", &fid, false, false), ENOENT);
  EXPECT_EQ(Names(dir), Strings{"a"});
  EXPECT_EQ(Close(file), 0);
  // The directory still holds "a", so a plain removal is refused. The flag after the fid makes it
  // recursive.
  EXPECT_EQ(EITHER(remove, &root, "d", &dir, false, false), ENOTEMPTY);
  EXPECT_EQ(EITHER(remove, &root, "d", &dir, true, false), 0);
}

// These have no twins.
using DaemonPaths = DaemonTest;
INSTANTIATE_TEST_SUITE_P(, DaemonPaths, testing::Values(false));

TEST_P(DaemonPaths, RemovesInTwoSteps) {
  // In two steps the hidden name is just .fuse and the old name, so this file sits exactly where
  // "a" would be hidden. Its contents are checked after the cases and must be untouched.
  Create(".fusea", "a user's");
  const struct {
    const char* name;
    int refusal;
    bool closesEarly, isPrimary;
    Strings left;
  } cases[] = {{"a", 0, false, true, {".fusea"}},
               {"a", 0, true, true, {".fusea"}},
               {"b", EDQUOT, false, true, {".fusea", "b"}},
               {"c", 0, false, false, {".fusea", ".fusec", "b"}}};
  // Names left by one case are there in the next: "b" stays after its rename was refused, and
  // .fusec because a handle that is not primary does not remove the hidden file when it closes.
  for (const auto& c : cases) {
    FuseFid fid = Create(c.name);
    bool canDelete = false;
    EXPECT_TRUE(mark_delete(fs, &fid, &dir, &canDelete) == 0 && canDelete);
    hdfsFile file = Open(fid, O_RDONLY);
    EXPECT_EQ(set_primary_ll(fs, file, c.isPrimary), 0);
    // Before the open, canDelete was true and the caller could simply unlink. With the file open
    // it turns false, which calls for make_hidden.
    EXPECT_TRUE(mark_delete(fs, &fid, &dir, &canDelete) == 0 && !canDelete);
    if (c.closesEarly) Close(file);
    if (c.refusal) cluster.Inject(kFileServers, RenameProc, Fault::Status(c.refusal));
    // The handle is already gone in this case and the answer to the rename is lost as well. The
    // file must still disappear, as no later close will remove it.
    if (c.closesEarly) cluster.Inject(kFileServers, RenameProc, Fault::Drop());
    EXPECT_EQ(OrErrno(make_hidden(fs, &dir, c.name)), c.refusal);
    if (!c.closesEarly) Close(file);
    EXPECT_EQ(Names(dir), c.left);
    EXPECT_EQ(OrErrno(getattrcache_ll(fs, &fid, &attr)), 1);  // nobody holds it
  }
  EXPECT_EQ(cluster.Contents("/d/.fusea"), "a user's");

  hdfsFile file = fuseOpenFile(fs, "/d/b", O_RDONLY, 0, 0);
  // The call reports success but must leave the file in place, as the last check shows.
  EXPECT_EQ(fuseUnlinkSecondary(fs, "/d/b", fuseGetFid(fs, "/d/b"), 1), 0);
  EXPECT_EQ(fuseCloseFile(fs, file), 0);
  EXPECT_TRUE(cluster.Contents("/d/b"));
}

TEST_P(DaemonPaths, OpensWithRightsBeforeItTruncates) {
  // The scheme in front of the path is accepted, and the parent /d/sub is made on the way. The
  // mode is 0777 without 022, that is 0755, so Bob may read but not write.
  hdfsFile file = fuseCreateFile(fs, "kivofs:/d/sub/f", O_RDWR | O_EXCL, 022, 0777);
  ASSERT_TRUE(file);
  EXPECT_EQ(fuseWrite(fs, file, "hello", 5, 0), 5);
  EXPECT_EQ(fuseGetFileSize(fs, file), 5u);
  EXPECT_EQ(fuseCloseFile(fs, file), 0);
  const auto failure = [&](int flags, bool creates) {
    return fuseOpenFile(fs, "/d/sub/f", flags, 0666, creates) ? 0 : errno;
  };
  EXPECT_EQ(failure(O_WRONLY | O_EXCL, true), EEXIST);
  // The open succeeds only if the truncation does. Neither this failure nor Bob's refusals may
  // have cut the file, which the reads of "ello" below confirm.
  cluster.Inject(kFileServers, SetattrSUProc, Fault::Status(EDQUOT));
  EXPECT_EQ(failure(O_WRONLY | O_TRUNC, false), EDQUOT);
  ActAs(kBob);
  for (bool creates : {false, true}) EXPECT_EQ(failure(O_RDWR | O_TRUNC, creates), EACCES);
  EXPECT_EQ(curRASessions, 0);
  for (int flags : {O_RDONLY | O_TRUNC, O_DIRECT}) {
    char bytes[8] = {};
    file = fuseOpenFile(fs, "/d/sub/f", flags, 0, 0);
    EXPECT_EQ(fuseRead(fs, file, bytes, sizeof bytes, 1, 0, 0), 4);
    EXPECT_STREQ(bytes, "ello");
    EXPECT_EQ(fuseCloseFile(fs, file), 0);
  }

  // Another client renames the file that is remembered, and puts a new one in its place.
  Create("log", "old");
  Create("next", "new");
  // This makes the client remember which file /d/log is. An open that truncates must look the name
  // up again, or it would empty log.1 instead.
  EXPECT_EQ(fuseGetAttr(fs, "/d/log", &attr), 0);
  standin::BareUser other(&cluster);
  const standin::Fid parent(dir.cid, dir.cinum, dir.uniq);
  EXPECT_EQ(other.Rename(parent, "log", parent, "log.1"), 0);
  EXPECT_EQ(other.Rename(parent, "next", parent, "log"), 0);
  EXPECT_EQ(fuseCloseFile(fs, fuseOpenFile(fs, "/d/log", O_WRONLY | O_TRUNC, 0, 0)), 0);
  EXPECT_EQ(cluster.Contents("/d/log.1"), "old");
  EXPECT_EQ(cluster.Contents("/d/log"), "");
}

TEST_P(DaemonPaths, ChangesAndListsNames) {
  char target[5] = "....";
  EXPECT_EQ(fuseCreateDirectory(fs, "/d/a", 022, 0777), 0);
  EXPECT_EQ(fuseCreateDevice(fs, "/d/a/x", 022, S_IFIFO | 0666, 0), 0);
  EXPECT_EQ(fuseCreateDevice(fs, "/d/a/x", 022, S_IFIFO | 0666, 0), EEXIST);
  EXPECT_EQ(fuseCreateSymlink(fs, "0123456789", "/d/a/l", 0), 0);
  EXPECT_EQ(fuseRename(fs, "/d/a/l", "/d/a/yz"), 0);
  EXPECT_EQ(fuseReadLink(fs, "/d/a/l", target, 4), ENOENT);
  // Of 3 bytes, two go to the text and one to the terminating zero. The last dot shows that
  // nothing is written beyond them.
  EXPECT_EQ(fuseReadLink(fs, "/d/a/yz", target, 3), 0);
  EXPECT_EQ(std::string(target, 4), std::string("01\0.", 4));
  Create("f");
  EXPECT_EQ(fuseTruncate(fs, "/d/f", 70000), 0);
  ASSERT_EQ(fuseGetAttr(fs, "/d/f", &attr), 0);
  EXPECT_EQ(attr.stbuf.st_size, 70000);

  // The buffer is three regions of this size: the stat structures, the names, and one 8-byte
  // cookie for each entry. Three structures fit, and the odd byte is no room for a fourth.
  constexpr size_t kRegion = 3 * sizeof(struct stat) + 1;
  std::vector<char> buf(3 * kRegion);
  std::string names;
  uint64_t cookie = 0;
  int count;
  while (fuseListDirectory(fs, "/d/a", &count, &cookie, buf.data(), kRegion) == 0 && count > 0) {
    ASSERT_LE(count, 3);
    const char* end = &buf[kRegion];
    // Each name is stored as a length byte, the text and a zero, hence the length plus 2. For "yz"
    // that is 4 bytes.
    for (int i = 0; i < count; ++i) end += *end + 2;
    names.append(&std::as_const(buf)[kRegion], end);
    // The region size is odd, so the cookies are not aligned and have to be copied out. The last
    // one says where to go on.
    memcpy(&cookie, &buf[2 * kRegion + 8 * (count - 1)], 8);
  }
  // 100 bytes cannot hold even one stat structure. An error is needed here, as a count of 0 would
  // look like the end of the directory.
  EXPECT_EQ(OrErrno(fuseListDirectory(fs, "/d", &count, &(cookie = 0), buf.data(), 100)), EINVAL);
  EXPECT_EQ(names, std::string("\1.\0\2..\0\1x\0\2yz", 14));

  // No listing goes on in another directory that has taken the name.
  {
    // The tree is changed behind the client's back, under the lock that guards it, so the client
    // still links the path with the old directory.
    std::lock_guard lock(cluster.mutex);
    standin::Node* parent = cluster.Walk("/d");
    cluster.tree.Remove(cluster.tree.Unlink(parent, "a"));
    cluster.tree.Link(parent, "a", cluster.tree.Create(*parent, FTDirectory, parent->fid.cid));
  }
  // A cookie other than 0 continues a listing. It means nothing in the new directory, so the call
  // fails instead of showing a mixture.
  EXPECT_EQ(OrErrno(fuseListDirectory(fs, "/d/a", &count, &(cookie = 1), buf.data(), kRegion)),
            ESTALE);
}

}  // namespace
}  // namespace kivo::fs
