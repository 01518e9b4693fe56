/*
 * Turns requests into files on disk and commits in a git repository, which share one root folder.
 * `New` opens that root both as a repository and as a directory. `InitOrg` then loads the members
 * and sets the organisation's folder, by which `PathOf` and `Add` go, so it has to come before
 * them. For a request, the author is chosen, each file is written, dated and added, and one commit
 * closes it. Names from the content pass through the free functions before a path is built from
 * them.
 */
#include "pkg/services/export/exportimpl/commit_helper.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/crypto/fnv.h"
#include "base/json/json.h"
#include "base/os/console.h"
#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::exporting {

DESCRIBE(UserInfo, FIELD(ID, .orm = "id"), FIELD(Login), FIELD(Email), FIELD(Name), FIELD(Theme), FIELD(Updated),
         FIELD(IsServiceAccount));

namespace {

const UserInfo FallbackAuthor{.Login = "admin", .Email = "admin@localhost"};

/// Leaves room for what is added to a name, such as "-playlist.json".
constexpr size_t MaxElementLength = 200;

// Gives "?" when all texts are empty, so that a signature is never left without a name or an
// address.
std::string_view FirstOf(std::initializer_list<std::string_view> texts) {
  const auto* found = std::ranges::find_if(texts, [](std::string_view text) { return !text.empty(); });
  return found == texts.end() ? "?" : *found;
}

/// Whether git would take the name for one of the files by which it goes itself, or refuse it because some file system
/// takes it for one: those that ignore characters outside ASCII or at the end, and those with short names ("GIT~1").
bool BelongsToGit(std::string_view name) {
  std::string known;
  // On some file systems a colon begins the name of a stream, so ".git::$INDEX_ALLOCATION" counts
  // as ".git". Bytes outside ASCII are dropped, and below also dots and spaces at the end, so
  // ".GiT. " comes out as ".git" too.
  for (const char byte : text::Cut(name, ":").Before) {
    if (text::IsAscii(byte)) {
      known += text::AsciiLower(byte);
    }
  }
  known = text::TrimRight(known, " .");
  return known == ".git" || known == ".gitattributes" || known == ".gitmodules" ||
         (known.starts_with("gi") && known.contains('~'));
}

}  // namespace

std::string OneElement(std::string_view name) {
  std::string element(name);
  std::ranges::replace_if(element, [](char byte) { return byte == '/' || byte == '\\' || byte == '\0'; }, '-');
  if (element == "." || element == "..") {
    return "-";
  }
  if (element.size() > MaxElementLength) {
    // The hash is taken from the whole original name, so two long names that begin alike stay
    // apart. The result has at most 200 + 1 + 16 = 217 bytes.
    element = text::Format("%s-%016x", text::FirstBytes(element, MaxElementLength), crypto::Fnv1aHash64(name));
  }
  return BelongsToGit(element) ? "_" + element : element;
}

std::string ElementsOf(std::string_view path) {
  return text::Join(text::FieldsBy(path, "/"), "/", OneElement);
}

git::Signature UserInfo::GetAuthor(const Time& now) const {
  return {.Name = std::string(FirstOf({Name, Login, Email})),
          .Email = std::string(FirstOf({Email, Login, Name})),
          .When = now};
}

CommitHelper::CommitHelper(Context ctx, Options options, git::Repository repository, os::Directory worktree)
    : ctx(std::move(ctx)),
      options(std::move(options)),
      repository(std::move(repository)),
      worktree(std::move(worktree)) {}

Result<CommitHelper> CommitHelper::New(Context ctx, Options options) {
  git::Repository repository = TRY(git::Repository::Init(options.RootDir));
  os::Directory worktree = TRY(os::Directory::Open(options.RootDir));
  return CommitHelper(std::move(ctx), std::move(options), std::move(repository), std::move(worktree));
}

Result<> CommitHelper::InitOrg(db::DB& db, int64_t organisation, std::string_view folder) {
  const auto members = TRY(db.FromSession(ctx, [&](db::DBSession& session) {
    return session.Table("user")
        .Alias("u")
        .Select("u.id, u.login, u.email, u.name, u.theme, u.updated, u.is_service_account")
        .Join("INNER", "org_user", "org_user.user_id = u.id")
        .Where("org_user.org_id = ?", organisation)
        .OrderBy("u.id")
        .Find<UserInfo>();
  }));
  // Reached only when the query has succeeded; after a failure the former organisation stays in
  // force. The counter is not reset, so it runs on from one organisation to the next.
  users.clear();
  for (const UserInfo& member : members) {
    users.emplace(member.ID, member);
  }
  orgID = organisation;
  orgDir = path::Join(options.RootDir, folder);
  return {};
}

Time CommitHelper::Now() const {
  return options.Clock.Now();
}

std::string CommitHelper::PathOf(std::string_view path) const {
  std::string reached = orgDir;
  // `Found` is set at the start so that the loop runs at least once. After each cut it tells
  // whether more elements follow, and so whether this one has to be a folder. With a file "c" on
  // the disk, "c/d" becomes "c_/d". An element that exists and is of the right kind is kept, so a
  // file exported again gets its old path.
  for (text::Halves next{.After = path, .Found = true}; next.Found;) {
    next = text::Cut(next.After, "/");
    reached = path::Join(reached, next.Before);
    for (auto there = os::StatLink(reached); there.Ok() && there->IsDirectory() != next.Found;) {
      reached += '_';
      there = os::StatLink(reached);
    }
  }
  return reached;
}

Result<> CommitHelper::Add(const CommitRequest& request) {
  if (options.StopRequested) {
    return errors::New("stop requested");
  }
  if (request.Body.empty()) {
    return {};
  }
  const auto member = users.find(request.UserID);
  git::Signature author = (member == users.end() ? FallbackAuthor : member->second).GetAuthor(Now());
  // Times up to 100 seconds after the start of 1970 count as not set: 101 is kept, 100 gives way
  // to the present.
  if (request.When.Unix() > 100) {
    author.When = request.When;
  }
  for (const CommitBody& file : request.Body) {
    TRY(AddFile(file, author.When));
    ++counter;
  }
  options.Broadcast(std::string_view(request.Body.front().Fpath).substr(options.RootDir.size()));
  return repository.Commit(request.Comment, author);
}

Result<> CommitHelper::AddFile(const CommitBody& file, const Time& when) {
  // The added slash keeps "/org_10/x" from passing as part of "/org_1". A path that `Clean` would
  // change, such as "/org_1/a/../x", is refused even when it leads back inside.
  if (!file.Fpath.starts_with(orgDir + "/") || path::Clean(file.Fpath) != file.Fpath) {
    return errors::New("invalid path, must be within the root folder");
  }
  const std::string relative = file.Fpath.substr(options.RootDir.size() + 1);
  std::string frame;
  if (file.Frame) {
    const std::string compact = TRY(file.Frame->MarshalJSON());
    frame = TRY(json::Marshal(json::Raw{compact}, {.Indent = true}));
  }
  const std::string& content = file.Frame ? frame : file.Body;
  const auto open = [&] { return worktree.OpenFile(relative, O_WRONLY | O_CREAT | O_TRUNC, 0644); };
  Result<os::File> opened = open();
  if (!opened) {  // Most folders are there already.
    TRY(worktree.MakeDirectories(path::Dir(relative), 0750));
    opened = open();
  }
  os::File written = TRY(std::move(opened));
  TRY(written.Write(content));
  const timespec changed{.tv_sec = when.Unix(), .tv_nsec = when.Nanosecond()};
  const timespec times[] = {changed, changed};
  // Has to follow the write, which would set the modification time anew, and needs the descriptor
  // still open.
  if (futimens(written.GetDescriptor(), times) < 0) {
    return os::LastError("utimens", file.Fpath);
  }
  TRY(written.Close());

  if (const Result<> added = repository.Add(relative, content); !added) {
    // The status is only printed. If it can't be read either, the error names the file together
    // with that second failure.
    const std::string status =
        TRY_OR(repository.Status(), errors::Format("error adding: %s (invalud work status: %s)", relative, error));
    os::Print("STATUS: %s\n", status);
    return errors::Format("unable to add file: %s (%d)", relative, file.Body.size());
  }
  return {};
}

}  // namespace lumeris::exporting
