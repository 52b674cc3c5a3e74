// Where a path goes on, for callers who get it as a C string.
#pragma once

#include <cstring>
#include <string>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/proto/braskcommon.pb.h"

namespace kivo::fs {

// Hands out a copy if the error is one that comes with a path. Returns the error.
inline int GiveTrailPath(int err, const std::string& trail, char** trailpath) {
  if (!trailpath || (err != kErrPathInOtherCluster && err != ES3Bucket)) return err;
  *trailpath = strdup(trail.c_str());
  return *trailpath ? err : ENOMEM;
}

}  // namespace kivo::fs
