// Which build of the library this is.
#pragma once

#include "fs/common/export.h"

extern "C" {

// Four numbers, the time of the sources, and ".GA".
KIVO_EXPORT const char* getKivoBuildVersion();

// The same with the revision of the sources: "$Id: kivo-version: VERSION REVISION $".
KIVO_EXPORT const char* getKivoBuildVersionId();
}
