#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/git/git.h"
#include "base/os/directory.h"
#include "plugin-sdk/data/frame.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::exporting {

/// A member of the organisation.
struct UserInfo {
  int64_t ID = 0;
  std::string Login;
  std::string Email;
  std::string Name;
  std::string Theme;
  Time Updated;
  bool IsServiceAccount = false;

  /// The author of a commit that the user made at that time.
  git::Signature GetAuthor(const Time& now) const;
};
RECORD(UserInfo);

struct CommitBody {
  std::string Fpath;  ///< As `CommitHelper::PathOf` returns it.
  std::string Body;
  data::FramePtr Frame;  ///< Takes the place of the body, as JSON.
};

struct CommitRequest {
  std::vector<CommitBody> Body;
  Time When;           ///< Now, if it is the zero time.
  int64_t UserID = 0;  ///< 0 and whoever is no member: the fallback author.
  std::string Comment;
};

/// Writes the files of one export, and makes its commits. For one task.
class CommitHelper {
 public:
  struct Options {
    tasks::Clock& Clock;
    std::string RootDir;
    const std::atomic<bool>& StopRequested;
    /// Called for each commit with the path of its first file below the root, which begins with "/".
    std::function<void(std::string_view path)> Broadcast;
  };

  /// Makes the repository.
  static Result<CommitHelper> New(Context ctx, Options options);

  /// Goes on with an organisation, whose content lies in a folder of the root, or in the root itself.
  Result<> InitOrg(db::DB& db, int64_t organisation, std::string_view folder);

  const Context& Ctx() const { return ctx; }
  int64_t OrgID() const { return orgID; }
  const std::map<int64_t, UserInfo>& Users() const { return users; }
  Time Now() const;

  /// How many files have been added.
  int64_t Counter() const { return counter; }

  /// Where a file of the organisation lies, from what is known of its name. A file that would need the place of a
  /// folder, or the other way round, gets a "_" at the end.
  std::string PathOf(std::string_view path) const;

  /// Commits the files, or does nothing when there are none. Fails once a stop is requested.
  Result<> Add(const CommitRequest& request);

  /// Writes the files of all commits into git's index, with which it compares the worktree.
  Result<> Finish() { return repository.WriteIndex(); }

 private:
  CommitHelper(Context ctx, Options options, git::Repository repository, os::Directory worktree);

  Result<> AddFile(const CommitBody& file, const Time& when);

  Context ctx;
  Options options;
  git::Repository repository;
  os::Directory worktree;
  std::string orgDir;
  int64_t orgID = 0;
  std::map<int64_t, UserInfo> users;
  int64_t counter = 0;
};

// Names from the content, as parts of paths.

/// One element, whatever the name: without "/" and "\", never "." or "..", nothing that git keeps for itself, and no
/// longer than a file's name may be.
std::string OneElement(std::string_view name);

/// A path of such elements.
std::string ElementsOf(std::string_view path);

}  // namespace lumeris::exporting
