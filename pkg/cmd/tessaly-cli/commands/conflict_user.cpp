#include "pkg/cmd/tessaly-cli/commands/conflict_user.h"

#include <fcntl.h>

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "base/crypto/random.h"
#include "base/os/console.h"
#include "base/os/file.h"
#include "base/os/paint.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::cli::commands {
namespace {

struct Account {
  std::string Id;
  std::string Email;
  std::string Login;
  bool IsServiceAccount = false;
};

/// The accounts by their addresses, or logins, in lower case.
class Spellings {
 public:
  Spellings(const std::vector<Account>& accounts, std::string Account::* field) : field(field) {
    for (const Account& account : accounts) {
      byLowerCase[text::ToLower(account.*field)].push_back(&account);
    }
  }

  /// The other accounts that collide with this one.
  std::vector<const Account*> OthersOf(const Account& account) const {
    std::vector<const Account*> others = byLowerCase.at(text::ToLower(account.*field));
    std::erase_if(others, [&](const Account* other) { return other->*field == account.*field; });
    return others;
  }

 private:
  std::string Account::* const field;
  std::unordered_map<std::string, std::vector<const Account*>> byLowerCase;
};

/// Empty when there are no conflicts, which is then printed.
Result<ConflictingUsers> FindConflicts(db::DB& db) {
  ConflictingUsers users = TRY_OR(GetUsersWithConflictingEmailsOrLogins(db),
                                  errors::Format("failed to get users with conflicting logins: %w", error));
  if (users.empty()) {
    os::Print("%s", os::Paint(os::Color::Green, "No Conflicting users found.\n\n"));
  }
  return users;
}

/// Writes a new file into the temporary folder, and returns its path.
Result<std::string> GenerateConflictUsersFile(std::string_view content) {
  while (true) {
    uint32_t number = 0;
    crypto::FillRandom(std::as_writable_bytes(std::span(&number, 1)));
    const std::string path = path::Join(os::TemporaryDirectory(), text::Format("conflicting_user_%d.diff", number));
    Result<os::File> file = os::File::Open(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
    if (file.Is(os::ErrExist)) {
      continue;
    }
    TRY(file.Status());
    TRY(file->Write(content));
    TRY(file->Close());
    return path;
  }
}

}  // namespace

Result<ConflictingUsers> GetUsersWithConflictingEmailsOrLogins(db::DB& db) {
  const migrator::Dialect& dialect = db.GetDialect();
  const std::string sql =
      text::Format("SELECT id, email, login, CASE WHEN is_service_account = %s THEN 0 ELSE 1 END FROM %s ORDER BY id",
                   dialect.BooleanStr(false), dialect.Quote("user"));
  const auto rows =
      TRY(db.FromSession({}, [&](db::DBSession& session) { return session.SQL(sql).QuerySliceString(); }));
  std::vector<Account> accounts;
  for (const std::vector<std::string>& row : rows) {
    accounts.push_back({row.at(0), row.at(1), row.at(2), row.at(3) == "1"});
  }

  // Compared here, as databases differ in what they take for a letter's lower case.
  const Spellings emails(accounts, &Account::Email);
  const Spellings logins(accounts, &Account::Login);
  ConflictingUsers users;
  for (const Account& account : accounts) {
    if (account.IsServiceAccount) {
      continue;
    }
    // By the other user: whether the address collides, and whether the login does.
    std::map<const Account*, std::pair<bool, bool>> collisions;
    for (const Account* other : emails.OthersOf(account)) {
      collisions[other].first = true;
    }
    for (const Account* other : logins.OthersOf(account)) {
      collisions[other].second = true;
    }
    std::set<std::pair<bool, bool>> kinds;
    for (const auto& [other, kind] : collisions) {
      kinds.insert(kind);
    }
    for (const auto& [byEmail, byLogin] : kinds) {
      users.push_back({account.Id, account.Email, account.Login, byEmail, byLogin});
    }
  }
  std::ranges::stable_sort(
      users, {}, [](const ConflictingUser& user) { return std::pair(user.ConflictEmail, user.ConflictLogin); });
  return users;
}

ConflictResolver::ConflictResolver(const ConflictingUsers& users, const Formatter& format) {
  std::map<std::string, std::string> firstBlocks;  // By the users' ids.
  for (const ConflictingUser& user : users) {
    const std::string name =
        format(text::Concat("conflict: ", text::ToLower(user.ConflictEmail ? user.Email : user.Login)));
    if (firstBlocks.try_emplace(user.Id, name).first->second != name) {
      discardedBlocks.insert(name);
    }
    ConflictingUsers& block = blocks[name];
    if (std::ranges::find(block, user.Id, &ConflictingUser::Id) == block.end()) {
      block.push_back(user);
    }
  }
}

std::string ConflictResolver::ToStringPresentation() const {
  std::string presentation;
  for (const auto& [name, users] : blocks) {
    if (discardedBlocks.contains(name)) {
      continue;
    }
    presentation += name + "\n";
    for (const ConflictingUser& user : users) {
      presentation += text::Format("%s id: %s, email: %s, login: %s\n", &user == &users.front() ? "+" : "-", user.Id,
                                   user.Email, user.Login);
    }
  }
  return presentation;
}

void ConflictResolver::LogDiscardedUsers() const {
  std::vector<std::string> ids;
  for (const std::string& name : discardedBlocks) {
    for (const ConflictingUser& user : blocks.at(name)) {
      ids.push_back(user.Id);
    }
  }
  if (!ids.empty()) {
    os::Print(
        "\n%s\n\nusers discarded with more than one conflict:\nids: %s\n\nSolve conflicts and run the command again to "
        "see other conflicts.\n",
        os::Paint(os::Color::Yellow,
                  "Note: We discarded some conflicts that have multiple conflicting types involved."),
        text::Join(ids, ","));
  }
}

Result<> RunListConflictUsers(db::DB& db) {
  const ConflictingUsers users = TRY(FindConflicts(db));
  if (!users.empty()) {
    const ConflictResolver resolver(users, [](std::string_view name) { return os::Paint(os::Color::WhiteBold, name); });
    os::Print("\n\nShowing Conflicts\n\n%s\n", resolver.ToStringPresentation());
    resolver.LogDiscardedUsers();
  }
  return {};
}

Result<> RunGenerateConflictUsersFile(db::DB& db) {
  const ConflictingUsers users = TRY(FindConflicts(db));
  if (!users.empty()) {
    const ConflictResolver resolver(users, [](std::string_view name) { return std::string(name); });
    const std::string file = TRY_OR(GenerateConflictUsersFile(resolver.ToStringPresentation()),
                                    errors::Format("generating file return error: %w", error));
    os::Print(
        "\n\ngenerated file\n%s\n\nonce the file is edited and resolved conflicts, you can either validate or ingest "
        "the file\n\n",
        file);
    resolver.LogDiscardedUsers();
  }
  return {};
}

}  // namespace lumeris::cli::commands
