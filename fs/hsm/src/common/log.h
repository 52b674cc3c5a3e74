// How the key store writes to its log. Each source defines kSource, the name that its lines carry.
// Never log a PIN or a key.
#pragma once

#include <syslog.h>

#include "include/kivo/kivo_hsm.h"

// A line in the name of another function: the one that the user has called.
#define HSM_LOG_AS(function, level, ...) \
  kivoHSMLog(true, true, level, function, kSource, __LINE__, __VA_ARGS__)

#define HSM_LOG(level, ...) HSM_LOG_AS(__func__, level, __VA_ARGS__)

// A line that ends with the module's code and its name.
#define HSM_LOG_RV(function, level, rv, format, ...)           \
  HSM_LOG_AS(function, level, format ", rv=0x%08X. Error: %s", \
             __VA_ARGS__ __VA_OPT__(, ) static_cast<unsigned>(rv), get_p11_error_string(rv))
