#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/time/time.h"

/// Writes histories that the program `git` reads.
namespace lumeris::git {

inline constexpr errors::Named ErrRepositoryExists{"repository already exists"};

/// Who has made a commit, and when, in the zone of the time. Characters that a commit can't hold are left out.
struct Signature {
  std::string Name;
  std::string Email;
  Time When;
};

/// A new repository with a worktree, whose branch "main" grows commit by commit. For one task at a time.
///
/// The files of the worktree are the caller's to write. Commits reach the disk many at a time, and the last ones, with
/// the index by which `git status` goes, only with `WriteIndex`. The branch never leads to a commit not yet on disk.
class Repository {
 public:
  /// In a folder that exists. `ErrRepositoryExists` when it holds a repository.
  static Result<Repository> Init(std::string_view folder);

  Repository(Repository&&) noexcept;
  Repository& operator=(Repository&&) noexcept;
  ~Repository();

  /// Takes a file into the next commit, in place of an earlier one. The path is relative, and has no part that is
  /// empty, "." or "..", or that git keeps for itself.
  Result<> Add(std::string_view path, std::string_view content);

  /// Commits all files of the last commit, and those added since. Nothing need have changed.
  Result<> Commit(std::string_view message, const Signature& author);

  /// Brings the disk up to the last commit.
  Result<> WriteIndex();

  /// A line for each file of the worktree that differs from the last commit, such as " M a/b" or "?? c". It writes the
  /// index first.
  Result<std::string> Status();

 private:
  struct State;

  explicit Repository(std::unique_ptr<State> state);

  std::unique_ptr<State> state;
};

}  // namespace lumeris::git
