#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::db {
class DB;
}

// Users whose logins or e-mail addresses differ only in letter case.

namespace lumeris::cli::commands {

/// A user, and whether his e-mail address, his login or both collide with those of one other user.
struct ConflictingUser {
  std::string Id;
  std::string Email;
  std::string Login;
  bool ConflictEmail = false;
  bool ConflictLogin = false;
};

using ConflictingUsers = std::vector<ConflictingUser>;

/// First the conflicts of logins alone, then those of addresses, each by the users' ids. Service accounts are not among
/// them, but others may collide with one.
Result<ConflictingUsers> GetUsersWithConflictingEmailsOrLogins(db::DB& db);

/// Puts the users that share a login or an address into one block. Where a user would stand in two blocks the second is
/// left out, since settling the first changes it.
class ConflictResolver {
 public:
  /// Makes a heading of a block's name.
  using Formatter = std::function<std::string(std::string_view name)>;

  ConflictResolver(const ConflictingUsers& users, const Formatter& format);

  /// A block's heading, the user to keep and those to merge into him.
  std::string ToStringPresentation() const;

  /// Tells which users are in blocks that are left out, if there are any.
  void LogDiscardedUsers() const;

 private:
  std::map<std::string, ConflictingUsers> blocks;
  std::set<std::string> discardedBlocks;
};

Result<> RunListConflictUsers(db::DB& db);
Result<> RunGenerateConflictUsersFile(db::DB& db);

}  // namespace lumeris::cli::commands
