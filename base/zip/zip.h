#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/io/io.h"

namespace lumeris::os {
class File;
}

/// Archives in the zip format, for reading.
namespace lumeris::zip {

struct Member {
  enum class Type { File, Directory, Link };

  std::string Name;  ///< As it stands in the archive: it may be anything.
  Type Kind = Type::File;
  unsigned Permissions = 0;  ///< As in chmod; 0 where the archive tells none.
};

/// For one task at a time.
class Archive {
 public:
  /// Goes on reading from the file, which may be closed or removed meanwhile.
  static Result<Archive> Open(const os::File& file);

  Archive(Archive&&) noexcept;
  Archive& operator=(Archive&&) noexcept;
  ~Archive();

  /// In the archive's order.
  const std::vector<Member>& Members() const;

  /// The content of a member; the target of a link. Damaged content fails where it is read. The archive must outlive
  /// the reader.
  Result<std::unique_ptr<io::Reader>> Read(size_t index) const;

 private:
  struct State;

  explicit Archive(std::unique_ptr<State> state);

  std::unique_ptr<State> state;
};

}  // namespace lumeris::zip
