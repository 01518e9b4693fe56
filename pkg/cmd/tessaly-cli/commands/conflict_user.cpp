#include "pkg/cmd/tessaly-cli/commands/conflict_user.h"

#include <fcntl.h>

#include <algorithm>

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

/// Only users who are in some conflict are compared with all others.
constexpr std::string_view ConflictingUserEntriesSQL = R"(
SELECT id, email, login, conflict_email, conflict_login FROM (
  SELECT DISTINCT u1.id AS id, u1.email AS email, u1.login AS login,
    CASE WHEN LOWER(u1.email) = LOWER(u2.email) AND u1.email <> u2.email THEN 1 ELSE 0 END AS conflict_email,
    CASE WHEN LOWER(u1.login) = LOWER(u2.login) AND u1.login <> u2.login THEN 1 ELSE 0 END AS conflict_login
  FROM {user} u1 INNER JOIN {user} u2
    ON (LOWER(u1.email) = LOWER(u2.email) AND u1.email <> u2.email)
    OR (LOWER(u1.login) = LOWER(u2.login) AND u1.login <> u2.login)
  WHERE {not service account} AND (
    LOWER(u1.email) IN (SELECT LOWER(email) FROM {user} GROUP BY LOWER(email) HAVING COUNT(DISTINCT email) > 1)
    OR LOWER(u1.login) IN (SELECT LOWER(login) FROM {user} GROUP BY LOWER(login) HAVING COUNT(DISTINCT login) > 1))
) conflicts ORDER BY conflict_email, conflict_login, id)";

std::string NotServiceAccount(const migrator::Dialect& dialect) {
  return text::Format("u1.is_service_account = %s", dialect.BooleanStr(false));
}

/// Nothing, after it was told, when there are no conflicts.
Result<ConflictingUsers> FindConflicts(db::DB& db) {
  ConflictingUsers users = TRY_OR(GetUsersWithConflictingEmailsOrLogins(db),
                                  errors::Format("failed to get users with conflicting logins: %w", error));
  if (users.empty()) {
    os::Print("%s", os::Paint(os::Color::Green, "No Conflicting users found.\n\n"));
  }
  return users;
}

/// Writes a new file into the temporary folder, and answers its path.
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
  const std::string sql = text::ReplaceAll(text::ReplaceAll(ConflictingUserEntriesSQL, "{user}", dialect.Quote("user")),
                                           "{not service account}", NotServiceAccount(dialect));
  const auto rows =
      TRY(db.FromSession({}, [&](db::DBSession& session) { return session.SQL(sql).QuerySliceString(); }));
  ConflictingUsers users;
  for (const std::vector<std::string>& row : rows) {
    users.push_back({row.at(0), row.at(1), row.at(2), row.at(3) == "1", row.at(4) == "1"});
  }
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
