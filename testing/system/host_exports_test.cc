// What hosts and tools written in C++ find in the shared library. Nothing else is linked here.
#include <gtest/gtest.h>

#include "baseutils/src/cc/security_helper.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_open.h"
#include "fs/client/fileclient/cc/names/composite_id.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/compress/compress.h"
#include "fs/common/net/nodeutil.h"
#include "fs/common/security/lp_ciphers.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/gtrace.h"
#include "fs/proto/nodeutil_wire.h"
#include "fs/queues/thread_id_db.h"

namespace kivo::fs {
namespace {

// Checks that the listed entry points of several headers can be linked from C++: four are called
// with small inputs and compared, the others only have their addresses taken. Storing each address
// in a volatile local is a side effect that the optimizer must keep, so a symbol the library lacks
// stops the test at linking or loading.
template <class... Name>
void Links(Name... names) {
  auto use = [](auto name) { [[maybe_unused]] volatile auto kept = name; };
  (use(names), ...);
}

TEST(HostExports, Link) {
  EXPECT_EQ(GTraceSingleThread().SetBuffer(nullptr, 0, 0), EINVAL);
  // The length leaves out the NUL: 2 + 1 + 8 + 1 = 12 bytes.
  EXPECT_STREQ(ClusterConfParser("c1 10.0.0.1\n", 12).GetDefaultClusterName(), "c1");
  EXPECT_EQ(getFileTypeFromFlags(O_RDWR | O_APPEND), 3);
  EXPECT_EQ(getKivoAccessBits(O_WRONLY), 4);
  // Writing out the member's type selects one signature, which deduction could not do if the name
  // were overloaded.
  FCClusterConfEntry* (FCClusterConfParser::*lookup)(const char*, uint16_t) =
      &FCClusterConfParser::LookupCluster;
  Links(lookup);
  Links(&LookupFmtStr, &DumpFmts, &GetTracingInfo, &zlibDeflateCount, &zlibInflateCount, &ConvertIP,
        &DIVAHost::ResolveName, &FCClusterConfParser::isFileModified, &safe_itoa,
        &CheckLogFileRollOver, &GetHostIpStringFromServerProto, &GetNodeIsFips, &CopyHostIPAddress,
        &ThreadIdDBInit, &ThreadIdDBSetYormPID, &Security::GetSecurityInstance,
        &Security::DecryptImpersonationMsg, &Security::GetTierTokenKey, &rijndaelKeySetupEnc,
        &SecurityHelper::AddNewKivoServerTicketEntries, &SecurityHelper::PopulateKivoServerKey,
        &SecurityHelper::PopulateKivoServerTicket, &hdfsOpenFileInternal, &CompositeIdHash,
        &CompositeIdCompare);
}

}  // namespace
}  // namespace kivo::fs
