// Programs on a mount of the stand-in, against the same programs in a local directory.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "fs/common/files.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/daemons.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {
namespace {

const std::string kPrograms = KIVO_SOURCE "/testing/mount/programs.sh";

using Tree = std::map<std::string, std::string>;  // by path: owner, mode and what it holds

// The bytes go in as their size and hash, so a mismatch prints a short line instead of a file.
// Mode 0100644 with one link and 5 bytes, owned by user 0, gives "0 644 1 5" and the hash: the
// mask drops the file type.
std::string Summary(uint32_t uid, uint32_t mode, uint32_t links, const std::string& bytes) {
  return (std::ostringstream() << uid << ' ' << std::oct << (mode & 07777) << std::dec << ' '
                               << links << ' ' << bytes.size() << ' '
                               << std::hash<std::string>()(bytes))
      .str();
}

// Takes links as links: lstat does not follow them, and the iterator does not enter directories
// through them. Their mode and the link counts of directories are set to 0, here as in AddStored,
// since file systems differ in both.
Tree LocalTree(const std::filesystem::path& root) {
  Tree tree;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
    struct stat s;
    EXPECT_EQ(lstat(entry.path().c_str(), &s), 0);
    std::ostringstream bytes;
    // Only regular files are opened; opening a FIFO would block until it had a writer.
    if (S_ISREG(s.st_mode)) bytes << std::ifstream(entry.path()).rdbuf();
    if (S_ISLNK(s.st_mode)) bytes << std::filesystem::read_symlink(entry).string();
    tree['/' + entry.path().lexically_relative(root).string()] =
        Summary(s.st_uid, S_ISLNK(s.st_mode) ? 0 : s.st_mode, S_ISDIR(s.st_mode) ? 0 : s.st_nlink,
                bytes.str());
  }
  return tree;
}

void AddStored(StandInCluster& cluster, const Node& directory, const std::string& path,
               Tree* tree) {
  for (const auto& [serial, entry] : directory.entries) {
    const Node& node = *cluster.tree.Find(entry.fid);
    const AttrMsg& attr = *node.attr;
    (*tree)[path + '/' + entry.name] =
        Summary(attr.uid(), attr.type() == FTSymlink ? 0 : attr.mode(),
                attr.type() == FTDirectory ? 0 : attr.nlink(),
                attr.type() == FTRegular ? ReadFile(node, 0, attr.size()) : node.target);
    AddStored(cluster, node, path + '/' + entry.name, tree);
  }
}

// The parameter is the daemon's switch.
class Mount : public testing::TestWithParam<std::string> {
 protected:
  Mount() {
    // Users other than the owner have to get through this directory to reach the mount.
    std::filesystem::permissions(home.path(), std::filesystem::perms(0755));
    std::filesystem::create_directory(mount);
    std::filesystem::create_directory(local);
  }
  void SetUp() override {
    // Each mount ends with its command, but the directory stays in the cluster for the mounts that
    // follow.
    if (OnMount("mkdir " + work) == 77) GTEST_SKIP() << "nothing can be mounted here, see above";
  }

  // The exit status; the output is in `printed`.
  int Run(const std::string& command) {
    const std::string file = home.path() + "/printed";
    const int status = system((command + " >" + file).c_str());
    EXPECT_EQ(fs::ReadFile(file, &printed), 0);
    // The library's own line, which comes when the daemon ends.
    printed.resize(std::min(printed.size(), printed.rfind("shm key uses port")));
    // A shell ended by a signal gives -1, which differs from every status the tests expect.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  // The script stands in single quotes, so it must contain none; its `$` and double quotes reach
  // the inner bash untouched. With -e the first plain command that fails ends it, and the daemon
  // passes that status on. What is in `around` goes before the daemon's own command line.
  int OnMount(const std::string& script, const std::string& around = "") {
    return Run(around + " " KIVO_BUILD "/testing/mount/kivo_mount " + GetParam() + " " + mount +
               " -- bash -ec '" + script + "'");
  }

  void ExpectStored(const Tree& expected) {
    std::lock_guard lock(cluster.mutex);
    Tree stored, hidden;
    AddStored(cluster, *cluster.Walk("/work"), "", &stored);
    EXPECT_EQ(stored, expected);
    // Files removed while open are kept here, so anything left after the daemon's end is a file
    // that was never really deleted.
    if (const Node* phantoms = cluster.Walk("/.kivo_phantom_files_dir")) {
      AddStored(cluster, *phantoms, "", &hidden);
    }
    EXPECT_EQ(hidden, Tree());
  }

  // Starts from an empty directory, so that a second attempt finds nothing of the first.
  int RunLocally(const std::string& program) {
    std::filesystem::remove_all(local);
    std::filesystem::create_directory(local);
    return Run(kPrograms + " " + program + " " + local);
  }

  // Only the output is compared with the local run. The tree is copied through the mount while it
  // lasts, and that copy is compared with what the servers hold, so both views of the same files
  // must agree.
  void Compare(const std::string& program) {
    // What fails on the local disk says nothing about the library.
    ASSERT_TRUE(RunLocally(program) == 0 || RunLocally(program) == 0);
    // The next run overwrites `printed`.
    const std::string expected = printed, seen = home.path() + "/seen";
    ASSERT_EQ(OnMount(kPrograms + " " + program + " " + work + "; cp -a " + work + " " + seen), 0);
    EXPECT_EQ(printed, expected);
    ExpectStored(LocalTree(seen));
  }

  // The order of these members matters: the home takes the cluster's address, and the paths are
  // made from the home's.
  StandInCluster cluster{{.servers = 2, .chunkSize = 1 << 20}};
  KivoHome home{{&cluster}};
  const std::string mount = home.path() + "/mount", work = mount + "/work";
  const std::string local = home.path() + "/local";
  std::string printed;
};

TEST_P(Mount, Git) { Compare("git"); }
TEST_P(Mount, Tar) { Compare("tar"); }
TEST_P(Mount, Compiler) { Compare("compile"); }
TEST_P(Mount, Sqlite) { Compare("sqlite"); }
TEST_P(Mount, Fio) { Compare("fio"); }
TEST_P(Mount, StressNg) {
  // Those of links make many thousands at the least, which takes minutes under a sanitizer.
  if (*KIVO_SANITIZE) setenv("LINK_STRESSORS", "", 1);
  Compare("stress");
}
TEST_P(Mount, Dbench) { Compare("dbench"); }

TEST_P(Mount, RandomCallsOfTwoUsers) {
  // Here the local directory is itself the expectation, without a copy through the mount.
  ASSERT_EQ(OnMount(KIVO_BUILD "/testing/system/random_calls " + local + " " + work), 0);
  ExpectStored(LocalTree(local));
}

TEST_P(Mount, FioWhileServersComeAndGo) {
  const std::string loops = *KIVO_SANITIZE ? "LOOPS=1 " : "LOOPS=3 ";
  // Only the exit status counts. The program gets the mount's root, because SetUp made the work
  // directory without this wrapper.
  EXPECT_EQ(OnMount(loops + kPrograms + " fio " + mount,
                    KIVO_BUILD "/testing/cluster --servers 3 --replicas 3 --divas 3 --unrest --"),
            0);
}

TEST_P(Mount, WritesAreThoseOfTheirUser) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
  const std::string write = "head -c 300000 /dev/urandom >" + work + "/$u";
  // The loop's bash puts in `$u` before setpriv starts, so each user writes a file of his own
  // name.
  ASSERT_EQ(OnMount("chmod 777 " + work +
                    "; for u in 1 2; do u=$u setpriv --reuid $u --regid $u "
                    "--clear-groups sh -c \"" +
                    write + "\" & done; wait"),
            0);
  std::map<uint32_t, uint64_t> bytes;  // by user
  for (const int procedure : {FileWriteProc, FileWriteMCProc}) {
    for (const auto& request : cluster.requests<WriteFileRequest>(kFileServers, procedure)) {
      bytes[request.creds().uid()] += request.count();
    }
  }
  // Equality also rules out a third user, such as root, and bytes that were sent twice.
  EXPECT_EQ(bytes, (std::map<uint32_t, uint64_t>{{1, 300000}, {2, 300000}}));
}

TEST_P(Mount, ARefusedWriteFailsTheSyncOrTheClose) {
  for (const int procedure : {FileWriteProc, FileWriteMCProc}) {
    cluster.Inject(kFileServers, procedure, Fault::Status(EDQUOT), Procedures::kAlways);
  }
  for (const auto& [how, message] :
       {std::pair("conv=fsync", "fsync failed"), {"", "closing output"}}) {
    // The messages are matched in English, and dd writes them to stderr, which Run does not
    // capture by itself.
    EXPECT_EQ(
        OnMount("LC_ALL=C dd if=/dev/zero of=" + work + "/f bs=1000 count=1 " + how + " 2>&1"), 1);
    EXPECT_NE(printed.find(message), printed.npos) << printed;
    EXPECT_NE(printed.find("quota"), printed.npos) << printed;
  }
}

// The cut takes 300 ms and the append comes after about 100. Were it placed at the old end, offset
// 4 after "old" and its newline, the cut to 0 would leave four zero bytes before "new".
TEST_P(Mount, AppendsWaitForACut) {
  cluster.Inject(kFileServers, SetattrSUProc, Fault::Delay(std::chrono::milliseconds(300)));
  const std::string log = work + "/log";
  ASSERT_EQ(OnMount("echo old >" + log + "; exec 3>>" + log + "; : >" + log +
                    " & sleep 0.1; echo new >&3; wait; cat " + log),
            0);
  EXPECT_EQ(printed.find('\0'), printed.npos) << printed.size();
}

TEST_P(Mount, ListsANameOnceWhoseFileIsReplacedMeanwhile) {
  // The first readdir fetches entries before the rename, the rest come after it. If "a" were told
  // again in its new place, "aabnew" would be printed.
  const std::string list =
      "opendir D, q(.); readdir D; rename q(new), q(a) or die; print sort grep /^[a-z]/, readdir D";
  ASSERT_EQ(OnMount("cd " + work + "; touch a b new; perl -e \"" + list + "\""), 0);
  EXPECT_EQ(printed, "abnew");
}

TEST_P(Mount, ServesSpecialFilesAndRegistersAgainWhenTold) {
  const auto registrations = [&] {
    return cluster.requests<diva::FileServerRegisterRequest>(DivaProgramId,
                                                             diva::FileServerRegisterProc);
  };
  // Set after SetUp's mount has ended, so it meets a heartbeat of the daemon below, whose script
  // waits for the file and so keeps the mount alive until then.
  cluster.Inject(
      DivaProgramId, diva::FileServerHeartbeatProc,
      Fault::Alter<diva::FileServerHeartbeatResponse>([&](auto& reply, auto&) {
        reply.add_fileservercmds()->set_work(diva::FileServerCommand::SERVER_REGISTRATION);
        std::ofstream(local + "/told");
      }));
  ASSERT_EQ(OnMount("until [ -e " + local + "/told ]; do sleep 0.05; done; cat " + work +
                    "/.dfs_attributes"),
            0);
  EXPECT_EQ(printed, "Compression=false\nChunkSize=1048576\n");
  // One is from SetUp's daemon, two are from this one: at its start and after the heartbeat.
  ASSERT_EQ(registrations().size(), 3u);
  for (const auto& request : registrations()) {
    EXPECT_EQ(request.fileserverid(), registrations()[0].fileserverid());
  }
}

// Every test runs once with calls that block and once with callbacks. The names are spelled out
// because a test's name may not be empty or contain dashes.
INSTANTIATE_TEST_SUITE_P(, Mount, testing::Values("", "--callbacks"), [](const auto& info) {
  return info.param.empty() ? "Blocking" : "Callbacks";
});

}  // namespace
}  // namespace kivo::fs::standin
