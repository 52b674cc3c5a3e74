// Java's natives for files, through the shared library.
#include <future>
#include <random>
#include <thread>

#include "fs/jni/native.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/tables/tables.h"
#include "testing/java/java_test.h"
#include "testing/tree_model.h"

namespace kivo::fs::standin {
namespace {

#define LOADED(name) reinterpret_cast<decltype(&name)>(JavaVm::Symbol(#name))

TEST(Natives, AllThatJavaDeclaresAreExported) {
  ASSERT_GT(std::size(jni::kDeclarations), 100u);
  for (const jni::Declaration& native : jni::kDeclarations) {
    EXPECT_TRUE(native.symbol.empty() || JavaVm::Symbol(native.symbol.data())) << native.symbol;
  }
  EXPECT_TRUE(
      JavaVm::Symbol("_Z42Java_com_kivo_fs_jni_KivoClient_OpenClientP7JNIEnv_P8_jobjectP8_"
                     "jstringP13_jobjectArrayP10_jintArrayP11_jlongArrayS4_hS2_S2_"));
}

TEST_F(SecureJavaTest, CReadsWhatTheDemoHasWritten) {
  Java("FilesDemo.run", "standin");
  const hdfsFS fs = LOADED(hdfsConnect)("default", 0);
  const hdfsFile file = LOADED(hdfsOpenFile)(fs, "/demo/final", O_RDONLY, 0, 0, 0);
  ASSERT_TRUE(file);
  std::string expected(3 * 128 * 1024 + 1000, '\0'), read(1 << 20, '\0');
  for (size_t i = 0; i < expected.size(); ++i) expected[i] = static_cast<char>(i % 251);
  read.resize(std::max(LOADED(hdfsRead)(fs, file, read.data(), read.size()), 0));
  EXPECT_TRUE(read == expected);

  // Such a file is none of Java's, though a VM is there.
  EXPECT_EQ(LOADED(readDirect)(fs, file, read.data(), 1), -1);
  EXPECT_EQ(errno, EINVAL);
  EXPECT_FALSE(LOADED(hadoopReadZero)(file, LOADED(hadoopRzOptionsAlloc)(), 1));
  EXPECT_EQ(errno, EPROTONOSUPPORT);
  char* value;
  ASSERT_EQ(LOADED(hdfsConfGetStr)("java.specification.version", &value), 0);
  EXPECT_STREQ(value, "17");
}

class JavaModelTest : public JavaTest {
 protected:
  std::string RandomPath() {
    std::string path;
    for (int depth = 1 + random() % 3; depth > 0; --depth) path += {'/', "abc"[random() % 3]};
    return path;
  }

  // What the path leads to, which has to exist.
  int Existing(const std::string& path, bool resolveLast, std::string* place) {
    const int err = model.Find(path, resolveLast, place);
    return err == 0 && model.TypeOf(*place) == FTInval ? ENOENT : err;
  }

  int MakeDirectory(const std::string& path) {
    std::string place;
    if (int err = model.Find(path, false, &place)) return err;
    if (model.Make(place, FTDirectory) == 0) return 0;
    if (int err = Existing(path, true, &place)) return err;
    return model.TypeOf(place) == FTDirectory ? 0 : EEXIST;
  }

  int Put(const std::string& path, size_t offset, const std::string& text) {
    std::string place;
    if (int err = model.Find(path, false, &place)) return err;
    if (model.Make(place, FTRegular) != 0 && model.TypeOf(place) != FTRegular) return EEXIST;
    std::string& contents = model.ContentsOf(place);
    contents.resize(std::max(contents.size(), offset + text.size()), '.');
    contents.replace(offset, text.size(), text);
    return 0;
  }

  int Cut(const std::string& path, size_t size) {
    std::string place;
    if (int err = Existing(path, true, &place)) return err;
    if (model.TypeOf(place) != FTRegular) return EISDIR;
    if (size > model.ContentsOf(place).size()) return EPERM;
    model.ContentsOf(place).resize(size);
    return 0;
  }

  int Remove(const std::string& path, bool recursive) {
    std::string place;
    if (int err = Existing(path, false, &place)) return err;
    const bool isDirectory = model.TypeOf(place) == FTDirectory;
    return isDirectory && recursive ? model.RemoveTree(place) : model.Remove(place, isDirectory);
  }

  int Rename(const std::string& from, const std::string& to) {
    std::string source, place;
    if (int err = Existing(from, false, &source)) return err;
    if (Existing(to, true, &place) == 0 && model.TypeOf(place) == FTDirectory) {
      return model.Rename(source, place + '/' + NameOf(from));
    }
    const int err = model.Find(to, false, &place);
    return err != 0 ? err : model.Rename(source, place);
  }

  void Look(const std::string& path) {
    std::string place;
    const int err = Existing(path, true, &place);
    std::string contents = std::to_string(err ? err : EINVAL),
                names = std::to_string(err ? err : ENOTDIR);
    if (err == 0 && model.TypeOf(place) == FTRegular)
      contents = '<' + model.ContentsOf(place) + '>';
    if (err == 0 && model.TypeOf(place) == FTDirectory) {
      names = "<";
      for (const std::string& below : model.Below(place)) {
        if (ParentOf(below) == place) names += NameOf(below);
      }
      names += '>';
    }
    ASSERT_TRUE(Java("Steps.get", path) == contents) << path;
    ASSERT_EQ(Java("Steps.list", path), names) << path;
  }

  std::minstd_rand random{1};
  TreeModel model;
};

TEST_F(JavaModelTest, RandomCallsAgree) {
  for (int step = 0; step < 300 && !HasFailure(); ++step) {
    const std::string path = RandomPath(), second = RandomPath();
    const size_t number = random() % 20000;
    const auto agree = [&](const std::string& found, int expected) {
      EXPECT_EQ(found, std::to_string(expected)) << step << ": " << path << ' ' << second;
    };
    std::string place;
    switch (random() % 9) {
      case 0:
      case 1:
        agree(Java("Steps.makeDirectory", path), MakeDirectory(path));
        break;
      case 2:
      case 3:
        agree(Java("Steps.put", path, number, second), Put(path, number, second));
        break;
      case 4: {
        const int err = model.Find(path, false, &place);
        agree(Java("Steps.link", second, path), err ? err : model.Make(place, FTSymlink, second));
        break;
      }
      case 5:
        agree(Java("Steps.cut", path, number), Cut(path, number));
        break;
      case 6:
        agree(Java("Steps.rename", path, second), Rename(path, second));
        break;
      default:
        agree(Java("Steps.remove", path, number % 3 == 0), Remove(path, number % 3 == 0));
    }
    Look(path);
    Look(second);
  }
}

TEST_F(JavaTest, PathsEndAtTheBorderOfTheCluster) {
  Java("Names.pathsEndAtTheBorder");
  EXPECT_EQ(other.diva(0).connections() + other.server(0).connections(), 0);
}

TEST_F(JavaTest, FilesAreReachedByFids) { Java("Names.byFids"); }

TEST_F(JavaTest, FilesGetMoreNames) { Java("Names.hardLinks"); }

TEST_F(JavaTest, LostAnswersAreNoFailures) {
  Java("Steps.link", "/nowhere", "/link");
  cluster.Inject(kFileServers, RenameProc, Fault::Drop());
  EXPECT_EQ(Java("Steps.rename", "/link", "/moved"), "0");
  cluster.Inject(kFileServers, UnlinkProc, Fault::Status(ENOENT));
  EXPECT_EQ(Java("Steps.remove", "/moved", false), "2");  // for it is still there
  cluster.Inject(kFileServers, UnlinkProc, Fault::Drop());
  EXPECT_EQ(Java("Steps.remove", "/moved", false), "0");
}

TEST_F(JavaTest, ListingsComeInPages) {
  const Fid root = FileTree::Root(2049);
  cluster.Fill(root, 5001);
  BareUser(&cluster, cluster.containers.at(2049).servers[0]).Create(root, "\xf0\x9f\x98\x80\xff!");
  ::testing::internal::CaptureStdout();
  const JavaVm::Outcome outcome = vm->Run("Names.listsInPages", 5003);
  const std::string printed = ::testing::internal::GetCapturedStdout();
  EXPECT_EQ(outcome.thrown, "");
  EXPECT_EQ(std::ranges::count(printed, '\n'), 5003);
  EXPECT_TRUE(printed.starts_with("d 2049.") && printed.find("\t/5000\n") != printed.npos);
}

TEST_F(JavaTest, TellsWhereThingsAre) {
  cluster.tables().Configure([](TableSettings& settings) {
    settings.gateways.set_source(GW_SOURCE_DIVA);
    for (const int port : {7001, 7002}) {
      IPPort* gateway = settings.gateways.add_ipports();
      gateway->set_port(port);
      gateway->add_hosts(0x7f000001);
    }
  });
  cluster.Inject(DivaProgramId, diva::ClusterInfoProc, Fault::Status(EPERM));
  Java("Names.places", cluster.server(0).port());
  const auto asked = cluster.requests<GatewayLookupRequest>(kTableServers, GatewayLookupProc);
  EXPECT_EQ(asked.at(0).clustername() + " " + asked.at(1).clustername(), "other standin");
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::GetZkConnectStringProc), 1u);

  cluster.AddVolume("old", "/v");
  const int id = cluster.FindVolume(0, "old")->id;
  EXPECT_EQ(Java("Names.volume", id, true), "old");
  if (std::lock_guard lock(cluster.mutex); true) cluster.FindVolume(id, "")->name = "new";
  EXPECT_EQ(Java("Names.volume", id, true), "old");
  EXPECT_EQ(Java("Names.volume", id, false), "new");
}

TEST_F(JavaTest, UsersAreKnownToTheHostOrTheCluster) {
  cluster.users = {{"far", {71001, 72001}}, {"lonely", {71002}}};
  cluster.groups = {{"faraway", 72001}};
  Java("Names.usersOfHostAndCluster");
}

TEST_F(JavaTest, PagesAreRead) {
  setenv("KIVO_CLIENT_RASHARE", "10", 1);
  Java("Data.readsTellTheEnd");
  Java("Data.pagesGoBackWhereTheyCameFrom");
  EXPECT_EQ(Java("Data.readByName", true), "20 true");
  EXPECT_EQ(Java("Data.readByName", false), "20 false");
  cluster.Inject(kFileServers, FileReadMCProc, Fault::Status(EACCES), Procedures::kAlways,
                 /*skip=*/1);
  EXPECT_EQ(Java("Data.readByName", true), "2147483647 false");

  // A link is no file, also where a server reads it like one.
  cluster.Heal();
  if (std::lock_guard lock(cluster.mutex); true) cluster.Walk("/f")->attr->set_type(FTSymlink);
  EXPECT_EQ(Java("Data.readByName", true), "2147483647 false");
}

TEST_F(JavaTest, EachOpenAndEachFileKeepsItsClient) {
  Java("Data.opensAreCounted", cluster.diva(0).port());
  EXPECT_EQ(cluster.Contents("/still/f"), "kept");
}

TEST_F(JavaTest, ARefusalStaysWithTheHandleThatWrote) {
  cluster.Inject(kFileServers, FileWriteMCProc, Fault::Status(EPERM));
  Java("Data.aRefusalStaysWithItsHandle");
  EXPECT_EQ(cluster.Contents("/refused"), "c");
}

TEST_F(JavaTest, AppendsBeginBehindWhatWasWrittenDuringTheOpen) {
  EXPECT_EQ(Java("Data.sizeToAppendTo", "/log"), "0");
  std::function<void()> answer;
  std::promise<void> isAsked;
  cluster.Inject(kFileServers, CreateProc, {.after = [&](Call& call) {
                   answer = call.Hold(std::chrono::minutes(1), [](Call&) {});
                   isAsked.set_value();
                 }});
  std::jthread other([&] {
    isAsked.get_future().wait();
    const hdfsFS fs = LOADED(hdfsConnect)("default", 0);
    const hdfsFile log = LOADED(hdfsOpenFile)(fs, "/log", O_WRONLY | O_APPEND, 0, 0, 0);
    EXPECT_EQ(LOADED(hdfsWrite)(fs, log, "x", 1), 1);
    EXPECT_EQ(LOADED(hdfsCloseFile)(fs, log), 0);
    answer();
  });
  EXPECT_EQ(Java("Data.sizeToAppendTo", "/log"), "1");
}

TEST_F(JavaTest, BadCallsChangeNothing) {
  Java("Data.prepareBadCalls");
  Java("Data.badCalls");
  EXPECT_EQ(cluster.Contents("/f"), std::string(100, '\0'));
  EXPECT_EQ(Java("Steps.list", "/d"), "<e>");
  EXPECT_EQ(cluster.Walk("/")->entries.size(), 3u);  // with /kivo
}

TEST_F(SecureJavaTest, UsersTakeTurnsUnderATicketThatJavaHasMade) {
  unlink((home.path() + "/ticket").c_str());
  cluster.Walk("/")->attr->set_uid(1234);
  Java("Calls.makesItsOwnTicket", cluster.options().serverKey);
  Java("Data.usersTakeTurns");
  std::string seen;
  for (const auto& request : cluster.requests<MkdirRequest>(kFileServers, MkdirSUProc)) {
    const CredentialsMsg& creds = request.creds();
    seen += std::to_string(creds.uid()) + ':' + std::to_string(creds.gids(0)) + ' ';
  }
  EXPECT_EQ(seen, "5000:6000 5001:6001 5000:6000 5001:6001 1234:5 ");
  Java("Data.nobodySpoilsAnothersFile");
  EXPECT_EQ(cluster.Contents("/own"), "ab");
}

}  // namespace
}  // namespace kivo::fs::standin
