#include "base/git/git.h"

#include <git2.h>

#include <algorithm>
#include <map>
#include <vector>

#include "base/crypto/encoding.h"
#include "base/git/pack.h"
#include "base/os/shared_library.h"
#include "base/text/strings.h"

namespace lumeris::git {
namespace {

constexpr const char* LibraryName = "libgit2.so." LIBGIT2_SOVERSION;
constexpr const char* Branch = "refs/heads/main";

/// The library would keep up to 256 MiB of trees that nobody reads again.
constexpr ssize_t CachedBytes = 8 << 20;

/// A pack is written when it is as large as all before it together, so there are few of them and yet a part of any
/// history is on the disk early.
constexpr size_t MinPackSize = size_t{64} << 10;

// clang-format off
#define FUNCTIONS(Each) \
  Each(git_error_last) Each(git_index_add) Each(git_index_clear) Each(git_index_free) Each(git_index_write) \
  Each(git_libgit2_init) Each(git_libgit2_opts) Each(git_reference_create) Each(git_reference_free) \
  Each(git_repository_free) Each(git_repository_index) Each(git_repository_init_ext) Each(git_repository_workdir) \
  Each(git_status_byindex) Each(git_status_list_entrycount) Each(git_status_list_free) Each(git_status_list_new) \
  Each(git_treebuilder_clear) Each(git_treebuilder_free) Each(git_treebuilder_insert) Each(git_treebuilder_new)
// clang-format on

struct Library {
  LIBRARY_FUNCTIONS(FUNCTIONS)

  Result<> Prepare() const {
    TRY(Check(git_libgit2_init()));
    // The user's and the machine's settings are for people, and the process may be unable to read them.
    for (const git_config_level_t level :
         {GIT_CONFIG_LEVEL_PROGRAMDATA, GIT_CONFIG_LEVEL_SYSTEM, GIT_CONFIG_LEVEL_XDG, GIT_CONFIG_LEVEL_GLOBAL}) {
      TRY(Check(git_libgit2_opts(GIT_OPT_SET_SEARCH_PATH, level, "")));
    }
    TRY(Check(git_libgit2_opts(GIT_OPT_SET_CACHE_MAX_SIZE, CachedBytes)));
    // Otherwise the library refuses entries whose object isn't written, such as that of `CheckName`.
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

/// A name or address as a commit can hold it: the signs around the address and the ends of lines have a meaning there.
std::string Plain(std::string_view text) {
  std::string plain(text);
  std::erase_if(plain, [](unsigned char byte) { return byte < ' ' || byte == '<' || byte == '>'; });
  const std::string_view trimmed = text::Trim(plain, " ");
  return trimmed.empty() ? "?" : std::string(trimmed);
}

/// The signature as a commit has it: who, the second, and the zone.
std::string Line(const Signature& signature) {
  const int minutesEast = signature.When.Offset() / 60;
  return text::Format("%s <%s> %d %s%02d%02d\n", Plain(signature.Name), Plain(signature.Email), signature.When.Unix(),
                      minutesEast < 0 ? "-" : "+", std::abs(minutesEast) / 60, std::abs(minutesEast) % 60);
}

git_oid LibraryID(const ObjectID& id) {
  git_oid copy;
  std::ranges::copy(id, copy.id);
  return copy;
}

char LetterOf(unsigned status) {
  if ((status & (GIT_STATUS_WT_NEW | GIT_STATUS_INDEX_NEW)) != 0) {
    return '?';
  }
  return (status & (GIT_STATUS_WT_DELETED | GIT_STATUS_INDEX_DELETED)) != 0 ? 'D' : 'M';
}

}  // namespace

/// A folder as the next commit will have it.
class Tree {
 public:
  /// A folder's name has a "/" at its end here, by which git sorts.
  bool Has(std::string_view name) const { return entries.contains(name); }

  /// The folder of this name, which is made if need be. The caller is about to change it.
  Tree& Folder(const std::string& name) {
    Entry& entry = Change(name);
    if (!entry.Folder) {
      entry.Folder = std::make_unique<Tree>();
    }
    return *entry.Folder;
  }

  void PutFile(const std::string& name, ObjectID id) { Change(name).File = std::move(id); }

  /// Calls `use` with the path of each file below `folder`, which ends with "/" unless it is empty, and with its id.
  template <class Use>
  Result<> ForEachFile(const std::string& folder, const Use& use) const {
    for (const auto& [name, entry] : entries) {
      const std::string path = folder + name;
      TRY(entry.Folder ? entry.Folder->ForEachFile(path, use) : use(path, entry.File));
    }
    return {};
  }

  /// Adds the object, unless nothing has changed, and returns its id.
  const ObjectID& AddTo(Pack& pack) {
    if (!id.empty() && changed.empty()) {
      return id;
    }
    Likeness last{.ID = id, .Size = content.size()};
    if (hasNewNames) {
      const std::string before = std::exchange(content, "");
      content.reserve(before.size() + 128);
      for (auto& [name, entry] : entries) {
        content += entry.Folder ? "40000 " : "100644 ";
        content += text::TrimSuffix(name, "/");
        content += '\0';
        entry.Place = content.size();
        content += entry.Folder ? entry.Folder->AddTo(pack) : entry.File;
      }
      const size_t shorter = std::min(before.size(), content.size());
      while (last.Before < shorter && before[last.Before] == content[last.Before]) {
        ++last.Before;
      }
      while (last.After < shorter - last.Before && before.end()[-1 - last.After] == content.end()[-1 - last.After]) {
        ++last.After;
      }
    } else {
      last.Before = content.size();
      size_t end = 0;
      for (const Entry* entry : changed) {
        const ObjectID& now = entry->Folder ? entry->Folder->AddTo(pack) : entry->File;
        content.replace(entry->Place, now.size(), now);
        last.Before = std::min(last.Before, entry->Place);
        end = std::max(end, entry->Place + now.size());
      }
      last.After = content.size() - end;
    }
    id = pack.Add(ObjectType::Tree, content, last);
    changed.clear();
    hasNewNames = false;
    return id;
  }

 private:
  struct Entry {
    ObjectID File;
    std::unique_ptr<Tree> Folder;
    size_t Place = 0;  ///< Of its id in the content.
  };

  Entry& Change(const std::string& name) {
    const auto [entry, isNew] = entries.try_emplace(name);
    hasNewNames |= isNew;
    changed.push_back(&entry->second);
    return entry->second;
  }

  std::map<std::string, Entry, std::less<>> entries;
  std::vector<const Entry*> changed;  ///< Since the object was added.
  bool hasNewNames = true;
  std::string content;  ///< Of the object.
  ObjectID id;
};

struct Repository::State {
  State(const Library& library, Owned<git_repository> repository, const std::string& folder)
      : library(library), repository(std::move(repository)), pack(folder + "/.git/objects/pack") {}

  /// Fails for a name that git keeps for itself, or that some file system takes for one.
  Result<> CheckName(std::string_view name) const {
    constexpr git_oid any{.id = {1}};
    const Result<> taken = library.Check(
        library.git_treebuilder_insert(nullptr, names.get(), std::string(name).c_str(), &any, GIT_FILEMODE_BLOB));
    library.git_treebuilder_clear(names.get());
    return taken;
  }

  /// Writes the commits so far, and moves the branch to the last one.
  Result<> Publish() {
    if (lastCommit.empty()) {
      return {};
    }
    written += pack.Size();
    TRY(pack.Write());
    git_reference* made = nullptr;
    const git_oid id = LibraryID(lastCommit);
    TRY(library.Check(library.git_reference_create(&made, repository.get(), Branch, &id, 1, "commit")));
    library.git_reference_free(made);
    return {};
  }

  const Library& library;
  const Owned<git_repository> repository;
  Owned<git_treebuilder> names{nullptr, library.git_treebuilder_free};
  Pack pack;
  size_t written = 0;  ///< In earlier packs.
  Tree root;
  ObjectID lastCommit;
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
  auto state = std::make_unique<State>(library, std::move(repository), std::string(folder));
  git_treebuilder* names = nullptr;
  TRY(library.Check(library.git_treebuilder_new(&names, made, nullptr)));
  state->names.reset(names);
  return Repository(std::move(state));
}

Result<> Repository::Add(std::string_view path, std::string_view content) {
  std::vector<std::string> names = text::Split(path, "/");
  for (std::string& name : names) {
    TRY(state->CheckName(name));
    name += '/';
  }
  const std::string file(text::TrimSuffix(names.back(), "/"));
  names.pop_back();

  Tree* tree = &state->root;
  for (const std::string& folder : names) {
    if (tree->Has(text::TrimSuffix(folder, "/"))) {
      return errors::Format("%q holds a folder that is a file already", path);
    }
    tree = &tree->Folder(folder);
  }
  if (tree->Has(file + "/")) {
    return errors::Format("%q is a folder already", path);
  }
  tree->PutFile(file, state->pack.Add(ObjectType::Blob, content));
  return {};
}

Result<> Repository::Commit(std::string_view message, const Signature& author) {
  std::string commit = text::Format("tree %s\n", crypto::HexEncode(state->root.AddTo(state->pack)));
  if (!state->lastCommit.empty()) {
    commit += text::Format("parent %s\n", crypto::HexEncode(state->lastCommit));
  }
  const std::string who = Line(author);
  commit += text::Concat("author ", who, "committer ", who, "\n", message);
  std::erase(commit, '\0');
  state->lastCommit = state->pack.Add(ObjectType::Commit, commit);
  if (state->pack.Size() >= std::clamp(state->written, MinPackSize, Pack::GoodSize)) {
    return state->Publish();
  }
  return {};
}

Result<> Repository::WriteIndex() {
  if (state->lastCommit.empty()) {
    return {};
  }
  TRY(state->Publish());
  const Library& library = state->library;
  git_index* opened = nullptr;
  TRY(library.Check(library.git_repository_index(&opened, state->repository.get())));
  const Owned<git_index> index(opened, library.git_index_free);
  TRY(library.Check(library.git_index_clear(opened)));
  TRY(state->root.ForEachFile("", [&](const std::string& path, const ObjectID& id) {
    const git_index_entry entry{.mode = GIT_FILEMODE_BLOB, .id = LibraryID(id), .path = path.c_str()};
    return library.Check(library.git_index_add(opened, &entry));
  }));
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
