// What the library does in a VM where no native or call of C leads yet.
#include <fstream>
#include <thread>

#include "fs/client/fileclient/cc/java/admin_classes.h"
#include "fs/client/fileclient/cc/java/init_params.h"
#include "fs/client/fileclient/cc/java/status.h"
#include "fs/client/fileclient/cc/java/table_classes.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/libhdfs/java_vm.h"
#include "fs/jni/strings.h"
#include "fs/proto/common.pb.h"
#include "include/kivo/hdfs.h"
#include "testing/java/java_test.h"

namespace kivo::fs::java {
namespace {

class InsideTest : public standin::JavaTest {
 protected:
  InsideTest() : JavaTest({}, {.loadsLibrary = false}) {}

  static jobject New(const char* className) {
    jobject made = nullptr;
    EXPECT_FALSE(constructNewObjectOfClass(getJNIEnv(), &made, className, "()V"));
    return made;
  }

  template <class T>
  static T Ask(jobject object, const char* className, const char* method, T jvalue::* result,
               const char* signature) {
    jvalue value{};
    EXPECT_FALSE(findClassAndInvokeMethod(getJNIEnv(), &value, INSTANCE, object, className, method,
                                          signature));
    return value.*result;
  }

  static std::string TextOf(Env& env, jobject object) {
    const jobject text =
        Ask(object, "java/lang/Object", "toString", &jvalue::l, "()Ljava/lang/String;");
    return jni::Chars(env, static_cast<jstring>(text));
  }
};

// A table is listed once something uses it.
template <class... Tables>
bool Use(Env& env) {
  return (Tables::GetInfo(env) && ...);
}

TEST_F(InsideTest, EveryTableFitsItsClass) {
  Env env(vm->env());
  EXPECT_TRUE(
      (Use<KVFieldsInfo, PutFieldsInfo, GetFieldsInfo, ScanFieldsInfo, RCFieldsInfo, IncFieldsInfo,
           UpdateAndGetFieldsInfo, ResultFieldsInfo, IndexSyncStateTrackerFieldsInfo,
           KivoSecurityPolicyFieldsInfo, KivoDataMask>(env)));
  int tables = 0;
  for (auto* table = jni::Members::Listed::first; table; table = table->next, ++tables) {
    ASSERT_TRUE(table->resolve(env)) << table->descriptor;
  }
  EXPECT_GT(tables, 25);

  // One that does not fit is not given out, and spoils nothing for the next caller.
  EXPECT_FALSE(ErrorFields::GetInfo(env, New("com/kivo/fs/jni/IPPort")));
  EXPECT_TRUE(env.failed() && env.raw()->ExceptionCheck());
  env.Forgive();
  EXPECT_TRUE(ErrorFields::GetInfo(env, New("com/kivo/fs/jni/ErrorValue")));
  EXPECT_TRUE(ReadInitParams(env, static_cast<Settings>(New("com/kivo/fs/jni/ClientSettings"))) ==
              KivClientInitParams());
  // A class that lacks all of them, as one of another version may lack some.
  EXPECT_TRUE(ReadInitParams(env, static_cast<Settings>(New("com/kivo/fs/jni/IPPort"))) ==
              KivClientInitParams());
  EXPECT_FALSE(env.failed());
}

TEST_F(InsideTest, EachValueHasItsPlace) {
  Env env(vm->env());
  KivClntFileAttr attr{.fileType = FTKvstore,
                       .filesubType = FSTKvIndexTable,
                       .parentFid = {31, 32, 33},
                       .mode = 9,
                       .uid = 900010,
                       .gid = 900011,
                       .nlink = 28,
                       .fileSize = 1,
                       .ctime = 37,
                       .mtime = 7,
                       .atime = 8,
                       .nblocks = 36,
                       .chunkSize = 6,
                       .replication = 65541,
                       .major = 34,
                       .minor = 35,
                       .compressorType = 2,
                       .canCompress = false,
                       .hasAce = true,
                       .audit = true,
                       .fid = {18, 19, 20},
                       .name = {},
                       .offset = 38,
                       .volAttr = {}};
  attr.setVolAttr("21", {22, 23, 24}, VolLinkAttrTypeMirror);
  const std::string target = "13";
  const KivClient client("c");
  StatusMaker maker(env, client, "12", /*needSlashKivo=*/true);
  EXPECT_EQ(TextOf(env, maker.createJNIFileStatus("14", attr, &target)),
            "JNIFileStatus[size=1, isDirectory=false, isTable=true, isRegular=false, "
            "replication=5, chunkSize=6, mtime=7, atime=8, mode=9, owner=900010, group=900011, "
            "authority=12, target=13, path=/kivo/c/14, canCompress=false, compression=lz4, "
            "hasAce=true, cid=18, cinum=19, uniq=20, volume=21, linkCid=22, linkCinum=23, "
            "linkUniq=24, linkType=2, wireSecurity=false, audit=true, nlink=28, type=FTKvStore, "
            "subType=FSTKvIndexTable, parentCid=31, parentCinum=32, parentUniq=33, major=34, "
            "minor=35, blocks=36, ctime=37, cookie=0, diskFlush=false]");
  EXPECT_EQ(TextOf(env, createFileTierStatus(env, 1, nullptr, -3, 4, 5, "6", 7, 8, 9, 10)),
            "JNIFileTierStatus[status=1, gateway=null, shaHigh=-3, shaLow=4, uniq=5, message=6, "
            "completedFids=7, failedFids=8, totalFids=9, opcode=10]");
}

TEST_F(InsideTest, JavasStreamsAreRead) {
  const char* kStream = getClassName(JC_FS_DATA_INPUT_STREAM);
  hdfsFile_internal file{.file = {}, .stream = New(kStream)};
  char two[3] = "";
  EXPECT_EQ(readDirect(nullptr, &file, two, 2), 2);
  EXPECT_STREQ(two, "01");

  hadoopRzOptions* options = hadoopRzOptionsAlloc();
  const auto read = [&](int most) {
    hadoopRzBuffer* buffer = hadoopReadZero(&file, options, most);
    if (!buffer) return "error " + std::to_string(errno);
    const std::string bytes(std::string_view(static_cast<const char*>(hadoopRzBufferGet(buffer)),
                                             hadoopRzBufferLength(buffer)));
    hadoopRzBufferFree(&file, buffer);
    return bytes;
  };
  EXPECT_EQ(read(3), "error 93");
  EXPECT_EQ(hadoopRzOptionsSetSkipChecksum(options, 1), 0);
  EXPECT_EQ(read(3), "234");
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(options, "java/lang/Object"), -1);
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(options, "org/apache/hadoop/io/ByteBufferPool"), 0);
  EXPECT_EQ(read(9), "56789");
  EXPECT_EQ(read(9), "");
  EXPECT_EQ(readDirect(nullptr, &file, two, 2), 0);
  EXPECT_EQ(Ask(static_cast<jobject>(file.stream), kStream, "lent", &jvalue::i, "()I"), 0);
  hadoopRzOptionsFree(options);
}

TEST_F(InsideTest, ExceptionsBecomeErrorNumbers) {
  std::thread([] {
    int32_t value = 5;
    EXPECT_EQ(hdfsConfGetInt("unset", &value), 0);
    EXPECT_EQ(value, 5);
    EXPECT_FALSE(getLastTLSExceptionRootCause());
    EXPECT_EQ(hdfsConfGetInt("unsupported", &value), EOPNOTSUPP);
    EXPECT_STREQ(getLastTLSExceptionRootCause(), "UnsupportedOperationException: as asked for");
    const auto missing = static_cast<jthrowable>(New("java/io/FileNotFoundException"));
    EXPECT_EQ(printExceptionAndFree(getJNIEnv(), missing, 1, "quiet"), ENOENT);
  }).join();
  EXPECT_EQ(Java("Runner.threadsOfNatives"), "0");  // it was detached when it ended

  // The host's own thread stays attached.
  EXPECT_EQ(hdfsDisableDomainSocketSecurity(), 0);
  JavaVM* jvm;
  void* env;
  vm->env()->GetJavaVM(&jvm);
  EXPECT_EQ(jni::DetachThread(), JNI_OK);
  EXPECT_EQ(jvm->GetEnv(&env, JNI_VERSION_1_8), JNI_OK);

  const std::string folder = home.path() + "/conf/";
  for (const char* name : {"x.jar", "z.txt"}) std::ofstream(folder + name).put('x');
  EXPECT_EQ(ExpandClassPath("a.jar::" + folder + "*:/none/*"), "a.jar:" + folder + "x.jar:/none/*");
}

}  // namespace
}  // namespace kivo::fs::java
