// What a capability of KivClient derives from. A capability is a base class of the client, with a
// header in its own folder and its own state:
//
//   class Volumes : public Capability<Volumes> { ... };
//   int Volumes::Mount(...) { return client().cidCache_->...; }   // includes kivclient.h
#pragma once

namespace kivo::fs {

class KivClient;

template <class Self>
class Capability {
 protected:
  Capability() = default;
  Capability(const Capability&) = delete;
  Capability& operator=(const Capability&) = delete;

  // The client that this is a part of. Not for constructors and destructors: what the client owns
  // is made after its capabilities, and gone before them.
  KivClient& client() { return static_cast<KivClient&>(static_cast<Self&>(*this)); }
  const KivClient& client() const {
    return static_cast<const KivClient&>(static_cast<const Self&>(*this));
  }
};

}  // namespace kivo::fs
