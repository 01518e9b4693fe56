#pragma once

#include <vector>

#include "base/context/context.h"
#include "pkg/services/tag/model.h"

namespace lumeris::tag {

/// Keeps each pair of key and value once, so that other tables can refer to it by id. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Returns the tags with the ids of their rows, which it adds where they are missing. Of two callers who add the same
  /// pair at the same moment, one fails on the unique index.
  virtual Result<std::vector<Tag>> EnsureTagsExist(const Context& ctx, std::vector<Tag> tags) = 0;
};

}  // namespace lumeris::tag
