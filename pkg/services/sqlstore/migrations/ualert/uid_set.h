#pragma once

#include <set>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::ualert {

/// The uids that an upgrade has given to rules and contact points.
class UidSet {
 public:
  /// On MySQL, uids that differ only in letter case are equal.
  explicit UidSet(bool caseInsensitive) : caseInsensitive(caseInsensitive) {}

  bool Contains(std::string_view uid) const { return set.contains(Key(uid)); }

  /// A new uid, which the set then holds.
  Result<std::string> GenerateUid();

 private:
  std::string Key(std::string_view uid) const;

  const bool caseInsensitive;
  std::set<std::string, std::less<>> set;
};

}  // namespace lumeris::ualert
