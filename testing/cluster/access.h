// Who may do what with a file of a stand-in cluster.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace kivo::fs {
class CredentialsMsg;
}

namespace kivo::fs::standin {

struct Node;

inline constexpr int kReadAccess = 1;
inline constexpr int kLookupAccess = 2;
inline constexpr int kWriteAccess = 4;
inline constexpr int kExecuteAccess = 32;

inline constexpr char kAces[] = "ace";  // the attribute that holds access control expressions

// Those of the rights that the caller has: by the node's expression for a right, else by its mode.
uint32_t Granted(const Node& node, const CredentialsMsg& creds, uint32_t access);

// Whether a stored expression holds for a caller, whose only role is named like its user, and for a
// node of at least the age and size that it names. Nothing for a text that is no expression.
std::optional<bool> Holds(const std::string& stored, const CredentialsMsg& creds, const Node& node);

}  // namespace kivo::fs::standin
