/*
 * Draws short uids until one is new to the set, comparing them in lower case if case does not
 * count, and fails after five collisions in a row.
 */
#include "pkg/services/sqlstore/migrations/ualert/uid_set.h"

#include "base/text/unicode.h"
#include "pkg/util/shortid.h"

namespace lumeris::ualert {

std::string UidSet::Key(std::string_view uid) const {
  return caseInsensitive ? text::ToLower(uid) : std::string(uid);
}

Result<std::string> UidSet::GenerateUid() {
  constexpr int Attempts = 5;
  for (int i = 0; i < Attempts; ++i) {
    std::string uid = util::GenerateShortUID();
    if (set.insert(Key(uid)).second) {
      return uid;
    }
  }
  return errors::New("failed to generate UID");
}

}  // namespace lumeris::ualert
