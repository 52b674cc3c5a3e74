// Threads change one tree through the client, and a plain model of it in the same way. What the
// client answers must be what the model says, whatever it remembers and whoever else asks for the
// same names at that moment; in the end the trees agree. Each step blocks or calls back, by chance.

#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "fs/client/fileclient/cc/async/test_callback.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/tree_model.h"

namespace kivo::fs {
namespace {

using standin::kVolume;
using standin::NameOf;
using standin::ParentOf;

class ModelTest : public testing::Test {
 protected:
  using Random = std::minstd_rand;

  // Names are few, so that the same ones come again and again.
  static std::string RandomPath(Random& random) {
    // One to three names out of four give 4 + 16 + 64 = 84 paths, and as many again below kVolume,
    // which one path in five gets as its prefix.
    std::string path = random() % 5 == 0 ? kVolume : "";
    for (int depth = 1 + random() % 3; depth > 0; --depth) {
      path += '/';
      path += "abcd"[random() % 4];
    }
    return path;
  }

  // Does something to a path, here and there, and compares the results.
  void Step(Random& random) {
    const std::string path = RandomPath(random);
    const std::string name = NameOf(path);
    std::string place, target;
    // `place` is where the name stands once the links before it are resolved. The model is changed
    // and asked by `place`, the client by the fid of the parent and the name.
    int expected = model.Find(path, false, &place);
    Fid parent;
    KivClntFileAttr attr;
    callsBack = random() % 2;
    int err = Lookup(ParentOf(path), &parent, random() % 2 ? &attr : nullptr, true);
    // The look-up of a parent succeeds for a file too, whereas the model was asked for a name
    // below it. Without this the results would differ.
    if (err == 0 && !IsDirectory(parent)) err = ENOTDIR;
    ASSERT_EQ(err, expected) << path;
    if (err != 0) return;

    // Drawn again, so that a blocking look-up may be followed by a change that calls back, and the
    // other way round.
    callsBack = random() % 2;
    const char* const leaf = name.c_str();
    switch (random() % 10) {
      case 0: {
        InodeRef file;
        err = !callsBack ? client->Create(parent, name, {}, &file) : CallBack([&](auto... end) {
          client->Create(parent, leaf, {}, place.c_str(), &file, nullptr, nullptr, nullptr, end...);
        });
        // Over a directory the client must answer EISDIR, and the model is not changed. In other
        // cases Make both changes the model and gives the expected result.
        expected = model.TypeOf(place) == FTDirectory ? EISDIR : model.Make(place, FTRegular);
        break;
      }
      case 1:
      case 2: {
        Fid made;
        // Only who knows the whole path can follow a link out of a volume.
        if (callsBack && model.TypeOf(place) != FTSymlink) {
          err = CallBack([&](auto... end) {
            client->Mkdir(parent, leaf, 0, 0755, &made, true, 0, nullptr, nullptr, nullptr, false,
                          nullptr, end...);
          });
          // Mkdir reports an existing directory as EEXIST, TraverseAndCreateDirs as success. The
          // two are brought in line, but only if `made` is the directory that is really there.
          if (err == EEXIST && made == FidOf(place)) err = 0;
        } else {
          err = client->TraverseAndCreateDirs(ParentOf(path), name, {}, false, &made);
        }
        expected = model.Make(place, FTDirectory);
        std::string end;
        if (expected == EEXIST && model.TypeOf(place) == FTDirectory) expected = 0;
        // The client follows a link that has the name, so the result depends on its end: 0 for a
        // directory, ENOENT if nothing is there, EEXIST for anything else. If the link can't be
        // followed, the error of Find stands.
        if (expected == EEXIST && model.TypeOf(place) == FTSymlink) {
          expected = model.Find(path, true, &end);
          if (expected == 0 && model.TypeOf(end) == FTInval) expected = ENOENT;
          if (expected == 0 && model.TypeOf(end) != FTDirectory) expected = EEXIST;
        }
        break;
      }
      case 3:
        // Half of the targets are whole paths, a quarter are "../a" and a quarter "b/c". Nothing
        // checks that they exist, so links may dangle or lead in a circle.
        target = random() % 2 ? RandomPath(random) : random() % 2 ? "../a" : "b/c";
        err = !callsBack ? client->createSymlink(parent, target, name) : CallBack([&](auto... end) {
          client->CreateSymlink(parent, target.c_str(), leaf, nullptr, nullptr, nullptr, end...);
        });
        expected = model.Make(place, FTSymlink, target);
        break;
      case 4:
        err = !callsBack
                  ? client->Unlink(parent, name)
                  : CallBack([&](auto... end) { client->Unlink(parent, leaf, nullptr, end...); });
        expected = model.Remove(place, false);
        break;
      case 5:
        err = !callsBack
                  ? client->Rmdir(parent, name)
                  : CallBack([&](auto... end) { client->Rmdir(parent, leaf, nullptr, end...); });
        expected = model.Remove(place, true);
        break;
      case 6:
        if (callsBack) {
          err = CallBack([&](auto... end) { client->Rmdirs(parent, leaf, nullptr, end...); });
        } else {
          // Both ways of removing a tree must give what the one call to the model gives.
          err = random() % 2 ? client->Rmdirs(parent, name) : client->RmdirsBatched(parent, name);
        }
        expected = model.RemoveTree(place);
        break;
      case 7: {
        const std::string to = RandomPath(random);
        Fid toParent;
        std::string toPlace;
        // The new parent is checked like the first one. If it can't be reached, the step ends
        // before either tree has changed.
        err = client->LookupFid(ParentOf(to), &toParent);
        if (err == 0 && !IsDirectory(toParent)) err = ENOTDIR;
        expected = model.Find(to, false, &toPlace);
        ASSERT_EQ(err, expected) << to;
        if (err != 0) return;
        const std::string toName = NameOf(to);
        err = !callsBack
                  ? client->Rename(parent, toParent, name, toName)
                  : CallBack([&](auto... end) {
                      client->Rename(parent, toParent, leaf, toName.c_str(), nullptr, end...);
                    });
        expected = model.Rename(place, toPlace);
        // Only for the message of the assertion below.
        target = to;
        break;
      }
      case 8:
        ChangeByOther(place);
        [[fallthrough]];
      default:
        Look(path, random() % 2, random() % 2);
        return;
    }
    ASSERT_EQ(err, expected) << path << " -> " << target;
    // If the step called back, the looks call back, block and call back again. The later ones may
    // be answered from what the first has left in the caches.
    for (int i = 0; i < 3; ++i, callsBack = !callsBack) Look(path, false, false);
  }

  // The result arrives in *fid and *attr before the future is ready, so both must outlive the wait
  // for it.
  std::future<int> StartLookup(const std::string& path, Fid* fid, KivClntFileAttr* attr,
                               bool resolveLast, bool skipCache) {
    return StartCall([&](auto... end) {
      client->LookupFid(path.c_str(), nullptr, nullptr, fid, resolveLast, nullptr, attr, nullptr,
                        nullptr, false, skipCache, false, nullptr, end...);
    });
  }
  int Lookup(const std::string& path, Fid* fid, KivClntFileAttr* attr, bool resolveLast) {
    if (callsBack) return StartLookup(path, fid, attr, resolveLast, false).get();
    return client->LookupFid(path, fid, attr, nullptr, {.resolveLast = resolveLast});
  }

  // The same step, while many look-ups are in flight.
  void StepInACrowd(Random& random) {
    // The look-ups write here, which is why the function may not return before all of them have
    // ended. Their results are not compared, because the step may change the same paths meanwhile.
    Fid fids[64];
    std::vector<std::future<int>> crowd;
    for (Fid& fid : fids)
      crowd.push_back(StartLookup(RandomPath(random), &fid, nullptr, true, random() % 2));
    Step(random);
    for (const std::future<int>& lookup : crowd) lookup.wait();
  }

  void Look(const std::string& path, bool resolveLast, bool wantsAttr) {
    std::string place;
    int expected = model.Find(path, resolveLast, &place);
    // Without `resolveLast` the model finds the place of a last name even if nothing is there,
    // while the client must say ENOENT.
    if (expected == 0 && model.TypeOf(place) == FTInval) expected = ENOENT;
    Fid fid;
    KivClntFileAttr attr;
    const int err = Lookup(path, &fid, wantsAttr ? &attr : nullptr, resolveLast);
    ASSERT_EQ(err, expected) << path;
    if (err != 0) return;
    EXPECT_EQ(fid, FidOf(place)) << path;
    // If no attributes were asked for, this compares the model with itself and holds in any case.
    EXPECT_EQ(wantsAttr ? attr.fileType : model.TypeOf(place), model.TypeOf(place)) << path;
  }

  // Another client makes or removes a file. This one needs to know of that after 5 seconds.
  void ChangeByOther(const std::string& path) {
    const Fid parent = FidOf(ParentOf(path));
    const standin::Fid in(parent.cid, parent.cinum, parent.uniq);
    // The other client is the one for the first server of the container that holds the parent.
    standin::BareUser& other = others[cluster.containers.at(parent.cid).servers[0]];
    if (model.TypeOf(path) == FTInval) {
      EXPECT_NE(other.Create(in, NameOf(path)), standin::Fid());
      EXPECT_EQ(model.Make(path, FTRegular), 0);
    } else {
      // Unlink may fail, for instance on a directory. Then both sides must fail with the same
      // error.
      EXPECT_EQ(other.Unlink(in, NameOf(path)), model.Remove(path, false));
    }
    // The clock is moved by hand, so the 5 seconds pass at once and the look that follows must
    // already see the change.
    clock.Advance(std::chrono::milliseconds(5000));
  }

  // Asks the cluster's own tree and not the client, so the answer does not depend on what the
  // client remembers.
  bool IsDirectory(const Fid& fid) {
    std::lock_guard lock(cluster.mutex);
    const standin::Node* node = cluster.tree.Find({fid.cid, fid.cinum, fid.uniq});
    return node && node->attr->type() == FTDirectory;
  }
  Fid FidOf(const std::string& path) {
    std::lock_guard lock(cluster.mutex);
    const standin::Node* node = cluster.Walk(path.empty() ? "/" : path);
    // A name that is not there gives an empty Fid. The fid is copied while the lock is held, as
    // the node may go afterwards.
    return node ? Fid(node->fid.cid, node->fid.cinum, node->fid.uniq) : Fid();
  }

  // An equal number of entries, each with the type that the model gives its path, means that
  // neither side has a name that the other lacks. Only directories are entered, not links, so
  // circles of links do no harm.
  void CompareTrees(const std::string& directory, const Fid& fid) {
    std::vector<KivClntFileAttr> entries;
    ASSERT_EQ(client->Readdir(fid, &entries), 0);
    size_t below = 0;
    for (const std::string& path : model.Below(directory)) {
      // Counts the direct children only. Below "/a" the search starts at index 3: "/a/b" has no
      // further slash and counts, "/a/b/c" has one and does not.
      below += path.find('/', directory.size() + 1) == std::string::npos;
    }
    EXPECT_EQ(entries.size(), below) << directory;
    for (const KivClntFileAttr& entry : entries) {
      const std::string path = directory + '/' + entry.name;
      EXPECT_EQ(model.TypeOf(path), entry.fileType) << path;
      if (entry.fileType == FTDirectory) CompareTrees(path, entry.fid);
    }
  }

  FakeClock clock;
  standin::StandInCluster cluster{{.servers = 2, .replicas = 2, .spreadDirectories = true}};
  standin::KivoHome home{{&cluster}};
  // Opened after the clock, the cluster and the home are set up, and let go before them, because
  // members are made in the order in which they stand and destroyed in reverse. Keep that order.
  const std::shared_ptr<KivClient> client = OpenTestClient();
  standin::BareUser others[2] = {standin::BareUser(&cluster, 0), standin::BareUser(&cluster, 1)};

  std::mutex mutex;  // guards the model: one step at a time, of whichever thread
  standin::TreeModel model;
  // Whether the next call blocks or calls back. Where several threads step, it is used only under
  // `mutex`.
  bool callsBack = false;
};

// Four threads make up to 200 steps each, one at a time under the mutex, and four more ask without
// it. CompareTrees starts at the root, so the model must first be given the entries there that no
// step makes.
TEST_F(ModelTest, CachesAreNeverWrong) {
  cluster.AddVolume("vol", kVolume);
  ASSERT_EQ(model.Make(kVolume, FTDirectory), 0);
  ASSERT_EQ(model.Make("/kivo", FTDirectory), 0);
  ASSERT_EQ(model.Make("/kivo/standin", FTSymlink), 0);

  std::atomic<bool> isDone = false;
  std::vector<std::thread> stepping, asking;
  for (int i = 0; i < 4; ++i) {
    stepping.emplace_back([&, i] {
      Random random(i + 1);
      // A failed ASSERT only leaves the function it stands in, so the loop has to look for it and
      // stop.
      for (int steps = 0; steps < 200 && !HasFatalFailure(); ++steps) {
        std::lock_guard lock(mutex);
        // Steps 0, 16 and so on up to 192 are made in a crowd: 13 for each thread, with 64
        // look-ups every time.
        steps % 16 == 0 ? StepInACrowd(random) : Step(random);
      }
    });
    // These ask at any time, so that answers are under way while things change.
    asking.emplace_back([&, i] {
      Random random(i + 100);
      while (!isDone) {
        Fid fid;
        std::vector<KivClntFileAttr> entries;
        // Three in four go past what is remembered. None of the answers is compared: these threads
        // are there to bring replies into the caches while names change.
        const LookupOptions options{.skipCache = random() % 4 != 0};
        if (client->LookupFid(RandomPath(random), &fid, nullptr, nullptr, options) == 0 &&
            random() % 4 == 0) {
          (void)client->Readdir(fid, &entries, {.cacheFids = true});
        }
      }
    });
  }
  // The steps end first, then the asking. Only then is the model read without the mutex.
  for (std::thread& thread : stepping) thread.join();
  isDone = true;
  for (std::thread& thread : asking) thread.join();
  CompareTrees("", client->GetRootFid());
}

// Three volumes are mounted in and linked to one another. The clock stands still, so nothing that
// the client remembers expires.
TEST_F(ModelTest, VolumesAreWhereTheyWereLastPut) {
  struct Entry {
    int volume;
    bool isMount;
  };
  std::map<std::pair<int, std::string>, Entry> entries;  // of the root directory of a volume
  // Volume 0 is the root volume. The three made below are expected to get the next numbers, 2050
  // to 2052, in the order in which they are made.
  const auto root = [](int volume) { return Fid::VolumeRoot(2049 + volume); };
  const auto nameOf = [](int volume) { return "vol" + std::to_string(volume); };
  // Finds the one place where a volume is mounted, or end(). There is never a second, since a
  // volume that is already mounted gets a link instead.
  const auto mountOf = [&](int volume) {
    return std::ranges::find_if(
        entries, [&](auto& e) { return e.second.isMount && e.second.volume == volume; });
  };
  for (int volume = 1; volume <= 3; ++volume) cluster.MakeVolume(nameOf(volume));

  Random random(1);
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    const int volume = 1 + random() % 3, in = random() % volume;  // so that mounts make no circle
    const std::string name = random() % 2 ? "a" : "b";
    // A name that is taken is cleared, by unmounting or by removing the link, and a free one is
    // filled. So the same few names lead to different volumes in turn.
    if (const auto there = entries.find({in, name}); there != entries.end()) {
      EXPECT_EQ(there->second.isMount
                    ? client->UnmountVolume(root(in), name, nameOf(there->second.volume), nullptr)
                    : client->deleteVolLink(root(in), name),
                0);
      entries.erase(there);
    } else {
      const bool isMount = mountOf(volume) == entries.end();
      EXPECT_EQ(isMount ? client->MountVolume(root(in), name, name, nameOf(volume), nullptr, 0755)
                        : client->createVolLink(nameOf(volume), root(in), name, true, false),
                0);
      entries[{in, name}] = {volume, isMount};
    }

    for (const std::string path :
         {"/a", "/b", "/a/a", "/a/b", "/b/a", "/b/b", "/a/b/a", "/b/a/b"}) {
      int at = 0;
      // The names are single letters at the odd indexes, so "/a/b" is read at 1 and 3. `at` goes
      // from volume to volume and becomes -1 at the first name that is not there.
      for (size_t i = 1; i < path.size() && at >= 0; i += 2) {
        const auto next = entries.find({at, path.substr(i, 1)});
        at = next == entries.end() ? -1 : next->second.volume;
      }
      Fid fid;
      callsBack = random() % 2;
      EXPECT_EQ(Lookup(path, &fid, nullptr, true), at < 0 ? ENOENT : 0) << step << path;
      // After ENOENT the fid must still be empty.
      EXPECT_EQ(fid, at < 0 ? Fid() : root(at)) << step << path;
    }
    for (int asked = 1; asked <= 3; ++asked) {
      std::string expected, path;
      int at = asked;
      // Climbs from mount to mount and puts each name in front. With 2 mounted at "b" in 1 and 1
      // at "a" in the root, "/b" becomes "/a/b" and `at` ends at 0. Links don't count: a volume
      // whose climb ends anywhere but at 0 has no mount path. The climb ends because a volume is
      // only ever mounted in one with a lower number.
      for (auto mount = mountOf(at); mount != entries.end();
           mount = mountOf(at = mount->first.first)) {
        expected.insert(0, '/' + mount->first.second);
      }
      EXPECT_EQ(client->GetMountPath(root(asked), &path), at == 0 ? 0 : ENOENT) << step;
      EXPECT_EQ(path, at == 0 ? expected : "") << step;
    }
  }
}

}  // namespace
}  // namespace kivo::fs
