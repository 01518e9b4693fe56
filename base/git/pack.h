#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::git {

/// The SHA-1 by which an object is known, in 20 bytes.
using ObjectID = std::string;

/// With the numbers that stand in packs.
enum class ObjectType : uint8_t { Commit = 1, Tree = 2, Blob = 3 };

/// An object that begins and ends like a new one of the same type.
struct Likeness {
  ObjectID ID;
  size_t Size = 0;
  size_t Before = 0;  ///< The bytes that both begin with.
  size_t After = 0;   ///< The bytes that both end with, beyond `Before`.
};

/// Objects on their way into a repository. They gather in memory, and git finds them once they are written, all in one
/// file: one for each would take many times as long. For one task at a time.
class Pack {
 public:
  /// At this size the pack should be written.
  static constexpr size_t GoodSize = size_t{8} << 20;

  /// For a repository's folder objects/pack, which exists.
  explicit Pack(std::string folder);
  Pack(const Pack&) = delete;
  Pack& operator=(const Pack&) = delete;
  ~Pack();

  /// If the earlier object is in this pack too, the new one takes up only the difference.
  ObjectID Add(ObjectType type, std::string_view content, const Likeness& earlier = {});

  /// What has gathered, in bytes.
  size_t Size() const { return data.size(); }

  /// Writes what has gathered, and begins anew.
  Result<> Write();

 private:
  struct Compressor;

  struct Entry {
    size_t Offset = 0;
    uint32_t Checksum = 0;
    int Differences = 0;  ///< That lead from a whole object to this one.
  };

  std::string Index(std::string_view checksum) const;

  const std::string folder;
  const std::unique_ptr<Compressor> compressor;
  std::string data;
  std::map<ObjectID, Entry> entries;
};

}  // namespace lumeris::git
