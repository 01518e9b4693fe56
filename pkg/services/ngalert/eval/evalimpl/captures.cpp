/*
 * Finds the numbers behind a series by sorting them once into groups with the same label names,
 * then looking up the values of the names that a group shares with the series.
 */
#include "pkg/services/ngalert/eval/evalimpl/captures.h"

#include <algorithm>

namespace lumeris::ngalert::eval {

Captures::Captures(std::vector<NumberValueCapture> all) : captures(std::move(all)) {
  for (size_t i = 0; i < captures.size(); ++i) {
    groups[NamesOf(captures[i].Labels)].Members.push_back(i);
  }
}

std::vector<const NumberValueCapture*> Captures::Behind(const data::Labels& series) {
  const Texts names = NamesOf(series);
  Indexes found;
  for (auto& [groupNames, group] : groups) {
    // Needs both lists sorted by name. For the series {host=a, zone=1} the group {host} has fewer,
    // so its members with host=a are found.
    const bool hasFewer = std::ranges::includes(names, groupNames);
    if (!hasFewer && !std::ranges::includes(groupNames, names)) {
      continue;
    }
    const Texts& common = hasFewer ? groupNames : names;
    // If the series has fewer names, the key views the series' own texts, so the series must
    // outlive this object.
    const auto [index, isNew] = group.ByValues.try_emplace(common);
    if (isNew) {
      for (const size_t member : group.Members) {
        index->second[ValuesOf(captures[member].Labels, common)].push_back(member);
      }
    }
    if (const auto equal = index->second.find(ValuesOf(series, common)); equal != index->second.end()) {
      found.insert(found.end(), equal->second.begin(), equal->second.end());
    }
  }
  // Brings the finds of all groups back into the order of the given numbers.
  std::ranges::sort(found);
  std::vector<const NumberValueCapture*> behind;
  for (const size_t index : found) {
    behind.push_back(&captures[index]);
  }
  return behind;
}

Captures::Texts Captures::NamesOf(const data::Labels& labels) {
  Texts names;
  for (const auto& [name, value] : labels) {
    names.push_back(name);
  }
  return names;
}

Captures::Texts Captures::ValuesOf(const data::Labels& labels, const Texts& names) {
  Texts values;
  for (const std::string_view name : names) {
    values.push_back(labels.Get(name));
  }
  return values;
}

}  // namespace lumeris::ngalert::eval
