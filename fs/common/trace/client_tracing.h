// The trace level that a user sets for the whole file client.
#pragma once

namespace kivo::fs {

// Gives the file client's trace modules the level of a name (FATAL, ERROR, WARN, INFO, DEBUG, in
// any case), or each its own with DEFAULT, and has their lines printed at once. Any other text, or
// null, changes nothing.
void SetClientTracing(const char* level);

}  // namespace kivo::fs
