// Switches the RDMA transport on.
#pragma once

#include "fs/common/export.h"

namespace kivo::fs {

// Loads the RDMA libraries and fills g_RdmaHelper, if KIVO_RDMA_SUPPORT is set to anything but
// "false". Without the libraries the table gets the admin program's two entries only. Call it
// before the first RPC module starts; calling it again does no harm.
KIVO_EXPORT void InitRdmaHelper(bool useStdErrForTrace);

}  // namespace kivo::fs
