// Marks what programs that load the shared library may call. All else is hidden.
#pragma once

#define KIVO_EXPORT __attribute__((visibility("default")))
