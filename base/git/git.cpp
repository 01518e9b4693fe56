#include "base/git/git.h"

#include <git2.h>
#include <git2/sys/commit.h>
#include <git2/sys/odb_backend.h>
#include <git2/sys/repository.h>

#include <map>
#include <optional>
#include <vector>

#include "base/os/shared_library.h"
#include "base/text/strings.h"

namespace lumeris::git {
namespace {

constexpr const char* LibraryName = "libgit2.so.1.5";

/// The library would keep up to 256 MiB of trees that nobody reads again.
constexpr ssize_t CachedBytes = 8 << 20;

// clang-format off
#define FUNCTIONS(Each) \
  Each(git_blob_create_from_buffer) Each(git_commit_create_from_ids) Each(git_error_last) Each(git_index_free) \
  Each(git_index_read_tree) Each(git_index_write) Each(git_libgit2_init) Each(git_libgit2_opts) \
  Each(git_odb_add_backend) Each(git_odb_backend_loose) Each(git_odb_free) Each(git_odb_new) \
  Each(git_repository_free) Each(git_repository_index) Each(git_repository_init_ext) Each(git_repository_set_odb) \
  Each(git_repository_workdir) \
  Each(git_status_byindex) Each(git_status_list_entrycount) Each(git_status_list_free) Each(git_status_list_new) \
  Each(git_tree_create_updated) Each(git_tree_free) Each(git_tree_lookup)
// clang-format on

struct Library {
  LIBRARY_FUNCTIONS(FUNCTIONS)

  Result<> Prepare() const {
    TRY(Check(git_libgit2_init()));
    // What the user's or the machine's settings say is for people, and they may be out of the process's reach.
    for (const git_config_level_t level :
         {GIT_CONFIG_LEVEL_PROGRAMDATA, GIT_CONFIG_LEVEL_SYSTEM, GIT_CONFIG_LEVEL_XDG, GIT_CONFIG_LEVEL_GLOBAL}) {
      TRY(Check(git_libgit2_opts(GIT_OPT_SET_SEARCH_PATH, level, "")));
    }
    TRY(Check(git_libgit2_opts(GIT_OPT_SET_CACHE_MAX_SIZE, CachedBytes)));
    // All that is referred to was written a moment before.
    return Check(git_libgit2_opts(GIT_OPT_ENABLE_STRICT_OBJECT_CREATION, 0));
  }

  Result<> Check(int status) const {
    if (status >= 0) {
      return {};
    }
    const git_error* last = git_error_last();
    return errors::New(last != nullptr ? last->message : "unknown error");
  }
};

template <class Handle>
using Owned = std::unique_ptr<Handle, void (*)(Handle*)>;

/// Has the repository look for objects in files of their own alone. It has no others, but by default the library lists
/// the folder for packs before it writes one.
Result<> UseLooseObjects(const Library& library, git_repository* repository, const std::string& folder) {
  git_odb* made = nullptr;
  TRY(library.Check(library.git_odb_new(&made)));
  const Owned<git_odb> objects(made, library.git_odb_free);
  git_odb_backend* files = nullptr;
  constexpr int DefaultCompression = -1;
  TRY(library.Check(
      library.git_odb_backend_loose(&files, (folder + "/.git/objects").c_str(), DefaultCompression, 0, 0, 0)));
  TRY(library.Check(library.git_odb_add_backend(made, files, 1)));
  return library.Check(library.git_repository_set_odb(repository, made));
}

/// A name or address as a commit can hold it: the signs around the address and the ends of lines have a meaning there.
std::string Plain(std::string_view text) {
  std::string plain(text);
  std::erase_if(plain, [](unsigned char byte) { return byte < ' ' || byte == '<' || byte == '>'; });
  const std::string_view trimmed = text::Trim(plain, " ");
  return trimmed.empty() ? "?" : std::string(trimmed);
}

char LetterOf(unsigned status) {
  if ((status & (GIT_STATUS_WT_NEW | GIT_STATUS_INDEX_NEW)) != 0) {
    return '?';
  }
  return (status & (GIT_STATUS_WT_DELETED | GIT_STATUS_INDEX_DELETED)) != 0 ? 'D' : 'M';
}

}  // namespace

struct Repository::State {
  Result<Owned<git_tree>> LastTree() const {
    git_tree* found = nullptr;
    if (lastTree) {
      TRY(library.Check(library.git_tree_lookup(&found, repository.get(), &*lastTree)));
    }
    return Owned<git_tree>(found, library.git_tree_free);
  }

  const Library& library;
  const Owned<git_repository> repository;
  std::map<std::string, git_oid> added;  ///< By path.
  std::optional<git_oid> lastTree;
  std::optional<git_oid> lastCommit;
};

Repository::Repository(std::unique_ptr<State> state) : state(std::move(state)) {}
Repository::Repository(Repository&&) noexcept = default;
Repository& Repository::operator=(Repository&&) noexcept = default;
Repository::~Repository() = default;

Result<Repository> Repository::Init(std::string_view folder) {
  const Library& library = *TRY(os::FunctionsOf<Library>(LibraryName, &Library::Prepare));
  git_repository_init_options options = GIT_REPOSITORY_INIT_OPTIONS_INIT;
  options.flags = GIT_REPOSITORY_INIT_NO_REINIT;
  options.initial_head = "main";
  git_repository* made = nullptr;
  const int status = library.git_repository_init_ext(&made, std::string(folder).c_str(), &options);
  if (status == GIT_EEXISTS) {
    return ErrRepositoryExists;
  }
  TRY(library.Check(status));
  Owned<git_repository> repository(made, library.git_repository_free);
  if (library.git_repository_workdir(made) == nullptr) {
    return errors::New("worktree not available in a bare repository");
  }
  TRY(UseLooseObjects(library, made, std::string(folder)));
  return Repository(std::make_unique<State>(library, std::move(repository)));
}

Result<> Repository::Add(std::string_view path, std::string_view content) {
  git_oid blob;
  TRY(state->library.Check(
      state->library.git_blob_create_from_buffer(&blob, state->repository.get(), content.data(), content.size())));
  state->added[std::string(path)] = blob;
  return {};
}

Result<> Repository::Commit(std::string_view message, const Signature& author) {
  const Library& library = state->library;
  git_repository* repository = state->repository.get();
  std::vector<git_tree_update> updates;
  for (const auto& [path, blob] : state->added) {
    updates.push_back(
        {.action = GIT_TREE_UPDATE_UPSERT, .id = blob, .filemode = GIT_FILEMODE_BLOB, .path = path.c_str()});
  }
  git_oid tree;
  const Owned<git_tree> baseline = TRY(state->LastTree());
  TRY(library.Check(
      library.git_tree_create_updated(&tree, repository, baseline.get(), updates.size(), updates.data())));

  std::string name = Plain(author.Name);
  std::string email = Plain(author.Email);
  const int minutesEast = author.When.Offset() / 60;
  const git_signature signature{
      .name = name.data(),
      .email = email.data(),
      .when = {.time = author.When.Unix(), .offset = minutesEast, .sign = minutesEast < 0 ? '-' : '+'}};
  std::string text(message);
  std::erase(text, '\0');
  const git_oid* parent = state->lastCommit ? &*state->lastCommit : nullptr;
  git_oid commit;
  TRY(library.Check(library.git_commit_create_from_ids(&commit, repository, "HEAD", &signature, &signature, nullptr,
                                                       text.c_str(), &tree, parent != nullptr ? 1 : 0, &parent)));
  state->lastTree = tree;
  state->lastCommit = commit;
  state->added.clear();
  return {};
}

Result<> Repository::WriteIndex() {
  const Library& library = state->library;
  const Owned<git_tree> tree = TRY(state->LastTree());
  if (!tree) {
    return {};
  }
  git_index* opened = nullptr;
  TRY(library.Check(library.git_repository_index(&opened, state->repository.get())));
  const Owned<git_index> index(opened, library.git_index_free);
  TRY(library.Check(library.git_index_read_tree(opened, tree.get())));
  return library.Check(library.git_index_write(opened));
}

Result<std::string> Repository::Status() {
  TRY(WriteIndex());
  const Library& library = state->library;
  git_status_options options = GIT_STATUS_OPTIONS_INIT;
  options.flags = GIT_STATUS_OPT_INCLUDE_UNTRACKED | GIT_STATUS_OPT_RECURSE_UNTRACKED_DIRS;
  git_status_list* made = nullptr;
  TRY(library.Check(library.git_status_list_new(&made, state->repository.get(), &options)));
  const Owned<git_status_list> list(made, library.git_status_list_free);
  std::string lines;
  for (size_t index = 0; index < library.git_status_list_entrycount(made); ++index) {
    const git_status_entry& entry = *library.git_status_byindex(made, index);
    if (const git_diff_delta* delta = entry.index_to_workdir) {
      const char letter = LetterOf(entry.status);
      lines += text::Concat(std::string{letter == '?' ? '?' : ' ', letter, ' '}, delta->new_file.path, "\n");
    }
  }
  return lines;
}

}  // namespace lumeris::git
