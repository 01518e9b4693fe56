/*
 * Turns names of users and groups into numbers. One template serves both look-ups, which differ
 * only in the type of the entry and the member that holds the number.
 */
#include "base/os/accounts.h"

#include <grp.h>
#include <pwd.h>

#include <cerrno>

namespace lumeris::os {
namespace {

/// The number in the entry that one of the system's look-ups finds.
template <class Entry, class LookUp>
Result<unsigned> FindNumber(LookUp lookUp, unsigned Entry::* number, std::string_view kind, std::string_view name) {
  Entry entry{};
  Entry* found = nullptr;
  std::string texts(4096, '\0');
  // ERANGE means that the entry's texts do not fit the buffer, so it is doubled, from 4096 to 8192
  // and so on, and the look-up repeated.
  while (lookUp(std::string(name).c_str(), &entry, texts.data(), texts.size(), &found) == ERANGE) {
    texts.resize(texts.size() * 2);
  }
  if (found == nullptr) {
    return errors::Format("unknown %s %s", kind, name);
  }
  return entry.*number;
}

}  // namespace

Result<Owner> LookupOwner(std::string_view user, std::string_view group) {
  const unsigned userID = TRY(FindNumber(getpwnam_r, &passwd::pw_uid, "user", user));
  const unsigned groupID = TRY(FindNumber(getgrnam_r, &::group::gr_gid, "group", group));
  return Owner{.User = userID, .Group = groupID};
}

}  // namespace lumeris::os
