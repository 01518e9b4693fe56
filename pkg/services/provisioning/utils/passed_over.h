#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/text/unicode.h"

namespace lumeris::provisioning::utils {

/// The failures of entries that name an organisation or a data source which doesn't exist, whose uid another data
/// source has, or whose folder has the title or uid of a dashboard. Somebody may have deleted or renamed something in
/// the browser, so a run applies everything else before it fails with them. An error with this payload says that
/// everything else has been applied.
struct PassedOver {
  /// Notes the failure of such an entry. Returns any other failure, which ends the run.
  Result<> Note(const Error& failure);

  Result<> Outcome() const { return Failures.empty() ? Result<>() : errors::Of(*this); }

  /// A line for each failure.
  std::string Text() const;

  std::vector<Error> Failures;
};

/// Whether a file's deletion of `name` is left out, because the entry that would make it anew has a missing
/// organisation and so an `OrgID` of 0. The number may just be mistyped, which must not cost anything.
template <class Entry>
bool IsSpared(int64_t orgID, std::string_view name, const std::vector<Entry>& entries, std::string Entry::* nameOf) {
  return std::ranges::none_of(entries,
                              [&](const Entry& entry) { return entry.OrgID == orgID && entry.*nameOf == name; }) &&
         std::ranges::any_of(entries, [&](const Entry& entry) {
           return entry.OrgID == 0 && text::EqualFold(entry.*nameOf, name);  // As databases may compare them.
         });
}

}  // namespace lumeris::provisioning::utils
