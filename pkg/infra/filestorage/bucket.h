#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"

namespace lumeris::filestorage {

inline constexpr errors::Named ErrObjectNotFound{"object not found"};
inline constexpr errors::Named ErrInvalidKey{"invalid object key"};

using ObjectMetadata = std::map<std::string, std::string>;

struct ObjectAttributes {
  std::string ContentType;  ///< Empty when it is not known.
  ObjectMetadata Metadata;  ///< Other tools' objects may have none.
  Time Created;
  Time Modified;
  int64_t Size = 0;
};

struct BucketObject {
  ObjectAttributes Attributes;
  std::string Data;
};

struct BucketEntry {
  std::string Key;
  bool IsDirectory = false;  ///< It stands for all keys that begin with its own, which ends with "/".
};

/// Objects with metadata, under keys in which letter case counts. Safe to use from any thread; destroying it closes it.
/// Reading or deleting a missing object fails with `ErrObjectNotFound`.
class Bucket {
 public:
  virtual ~Bucket() = default;

  /// The attributes are those that were written with the data.
  virtual Result<BucketObject> ReadAll(const Context& ctx, std::string_view key) = 0;
  virtual Result<ObjectAttributes> Attributes(const Context& ctx, std::string_view key) = 0;
  virtual Result<> Delete(const Context& ctx, std::string_view key) = 0;

  /// Replaces the object whole: no reader sees a part of it. The content type is derived from the data.
  virtual Result<> WriteAll(const Context& ctx, std::string_view key, std::string_view data,
                            const ObjectMetadata& metadata) = 0;

  /// What lies directly below a prefix, which is empty or ends with "/", in byte order of the keys.
  virtual Result<std::vector<BucketEntry>> List(const Context& ctx, std::string_view prefix) = 0;
};

/// A bucket whose objects are the regular files below an existing directory, whoever put them there. A key is the path
/// from the directory, with or without a leading "/". Sub-directories come and go with the objects in them.
///
/// No key leaves the directory. One with an empty, "." or ".." part, or with a part that begins like the bucket's own
/// files ("~bucket."), fails with `ErrInvalidKey`; and links below the directory are neither followed nor listed.
///
/// The file system's limits show: an object cannot have the name of a sub-directory, nor one of more than 255 bytes.
Result<std::unique_ptr<Bucket>> OpenDirectoryBucket(std::string_view directory);

}  // namespace lumeris::filestorage
