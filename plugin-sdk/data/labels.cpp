/*
 * Looks up, compares and writes out labels, which the map keeps sorted by name.
 */
#include "plugin-sdk/data/labels.h"

#include <algorithm>

#include "base/json/json.h"

namespace lumeris::data {

DESCRIBE_AS(Labels, std::map<std::string, std::string, std::less<>>);

std::string_view Labels::Get(std::string_view name) const {
  const auto found = find(name);
  // The view points into the map, so it ends with the label's entry.
  return found != end() ? std::string_view(found->second) : std::string_view();
}

bool Labels::Contains(const Labels& subset) const {
  // One pass is enough because both maps are sorted. Pairs are compared by name and then by value,
  // so {b=1} is not within {a=1, b=2}.
  return std::includes(begin(), end(), subset.begin(), subset.end());
}

std::string Labels::String() const {
  std::string text;
  for (const auto& [name, value] : *this) {
    text.append(text.empty() ? "" : ", ").append(name).append("=").append(value);
  }
  return text;
}

Result<> Labels::WriteJSON(json::Writer& writer) const {
  writer.BeginObject();
  for (const auto& [name, value] : *this) {
    writer.Key(name, json::Escaping::Plain).String(value, json::Escaping::Plain);
  }
  return writer.EndObject().Status();
}

std::string Labels::MarshalJSON() const {
  return MUST(json::Marshal(*this));
}

}  // namespace lumeris::data
