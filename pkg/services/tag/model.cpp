/*
 * Turns written tags into pairs in the order given, leaving each `Id` at 0.
 */
#include "pkg/services/tag/model.h"

#include <set>

#include "base/text/strings.h"

namespace lumeris::tag {

DESCRIBE(Tag, FIELD(Id), FIELD(Key), FIELD(Value));

std::vector<Tag> ParseTagPairs(std::span<const std::string> texts) {
  std::vector<Tag> tags;
  // Holds views into `texts`, so repeated pairs are found without copying. "a" and "a: " both give
  // key `a` with an empty value, and the second is dropped.
  std::set<std::pair<std::string_view, std::string_view>> taken;
  for (const std::string& written : texts) {
    const std::vector<std::string_view> pieces = text::SplitViews(written, ":");
    const std::string_view key = text::Trim(pieces.front(), " ");
    const std::string_view value = pieces.size() > 1 ? text::Trim(pieces[1], " ") : "";
    if (!key.empty() && taken.emplace(key, value).second) {
      tags.push_back({.Key = std::string(key), .Value = std::string(value)});
    }
  }
  return tags;
}

}  // namespace lumeris::tag
