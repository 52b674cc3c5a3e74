// The settings that a Java host brings.
#pragma once

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/java/classes.h"

namespace kivo::fs::java {

// What the object has no field for keeps its default. Not to be used when `env` has failed.
KivClientInitParams ReadInitParams(Env& env, Settings settings);

}  // namespace kivo::fs::java
