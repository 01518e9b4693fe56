#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "brelko/mapping/table.h"

/// The reader of the tag language that brelko/mapping/mapping.h describes.
namespace lumeris::brelko {

/// What the words of one field's tag say.
struct Tag {
  /// Without a name or an SQL type where the tag gives none.
  brelko::Column Column;
  /// An index that is named after the column.
  bool IsIndex = false;
  bool IsUnique = false;
  bool HasCacheTag = false;
  bool HasNoCacheTag = false;
};

/// The words of a tag: spaces between single quotes separate nothing.
std::vector<std::string_view> SplitTag(std::string_view tag);

/// Words take effect in their order, so a later one overrides an earlier one.
Result<Tag> ReadTag(std::string_view fieldName, std::span<const std::string_view> words);

}  // namespace lumeris::brelko
