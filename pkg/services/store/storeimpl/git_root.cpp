/*
 * Serves a folder of a cloned git repository as a storage root. NewGitStorage checks the
 * configuration and returns either a plain root that carries the complaints or a RootStorageGit,
 * whose sleeper runs Work: the first run clones if needed, opens the folder and may ask GitHub
 * about the repository. Whoever needs the storage waits in AwaitOpened until that run is over or
 * EndWaits is called. What goes wrong while opening becomes a notice in `opened`, which is filled
 * before isOpened is set.
 */
#include <algorithm>

#include "base/http/client.h"
#include "base/json/json.h"
#include "base/os/child_process.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/tasks/signal.h"
#include "base/tasks/sleeper.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/services/store/storeimpl/log.h"
#include "pkg/services/store/storeimpl/root.h"
#include "pkg/setting/process.h"

namespace lumeris::store {

struct GitHubRepository {
  std::string DefaultBranch;
};
RECORD(GitHubRepository);
DESCRIBE(GitHubRepository, FIELD(DefaultBranch, .json = "default_branch"));

namespace {

/// How long a silent server may keep those waiting who ask for the root.
constexpr Duration Timeout = 30s;
constexpr size_t MaxRepositorySize = size_t{1} << 20;
constexpr size_t MaxMessageSize = size_t{1} << 12;

/// Hides the repository's own folder. Whoever could read it would see the remote's password; whoever could write there
/// would have the next `git` run what he likes.
filestorage::PathFilterPtr WithoutRepository() {
  // Both entries are needed: the prefix covers what lies inside the folder, the path covers the
  // folder itself. A name such as /.github matches neither.
  return filestorage::NewPathFilter(
      {.AllowedPrefixes = {{"/"}}, .DisallowedPrefixes = {"/.git/"}, .DisallowedPaths = {"/.git"}});
}

/// Ours, with what keeps git from asking anybody, and from running programs that a remote names.
std::vector<std::string> GitEnvironment() {
  // The list of protocols leaves out ext, with which a remote can name a command to run. BatchMode
  // makes ssh fail where it would ask for a passphrase.
  std::vector<std::string> environment = {"GIT_TERMINAL_PROMPT=0",
                                          "GIT_ASKPASS=", "GIT_SSH_COMMAND=ssh -o BatchMode=yes",
                                          "GIT_ALLOW_PROTOCOL=file:http:https:ssh:git"};
  for (std::string& variable : os::AllEnv()) {
    // Inherited GIT_ variables are dropped, so that none competes with those above and a GIT_DIR
    // of the server cannot point git elsewhere.
    if (!variable.starts_with("GIT_")) {
      environment.push_back(std::move(variable));
    }
  }
  return environment;
}

Result<> RunGit(const Context& ctx, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), "git");
  const std::unique_ptr<os::ChildProcess> git = TRY(os::ChildProcess::Start(
      {.Arguments = std::move(arguments), .Environment = GitEnvironment(), .MergeErrors = true}));
  std::string said;
  // Reading goes on after the limit is reached, since git would block on a full pipe and not exit.
  // Two pieces of 3000 bytes leave the first 4096.
  while (std::optional<os::ChildProcess::Output> piece = TRY(git->Read(ctx))) {
    said += piece->Text;
    said.resize(std::min(said.size(), MaxMessageSize));
  }
  const int status = TRY(git->Wait(ctx));
  return status == 0 ? Result<>() : errors::Format("git: %s", text::TrimSpace(said));
}

/// A clone that is there is left as it is. A new one takes its place only when it is whole.
Result<> OpenOrClone(const Context& ctx, const std::string& remote, const std::string& folder) {
  // The folder alone proves nothing, as NewGitStorage creates it empty; .git inside it tells that
  // a clone was finished.
  if (os::Stat(path::Join(folder, ".git"))) {
    return {};
  }
  const std::string unfinished = folder + ".unfinished";
  // git clone refuses a target that is not empty, so the remains of an interrupted run must go
  // first.
  TRY(os::RemoveAll(unfinished));
  // The empty helper keeps git from using configured credential stores, and "--" keeps a remote
  // that starts with a dash from being read as an option.
  const Result<> cloned = RunGit(ctx, {"-c", "credential.helper=", "clone", "--quiet", "--", remote, unfinished});
  if (!cloned) {
    os::RemoveAll(unfinished).Ignore();
    return cloned;
  }
  return os::Rename(unfinished, folder);
}

/// The token is a secret that only GitHub may see, and another server's repositories are nothing that it knows.
bool IsAtGitHub(const url::URL& remote) {
  return text::AsciiEqualFold(remote.Hostname(), "github.com");
}

/// What the path of a remote begins with at GitHub.
Result<std::string> OwnerAndName(std::string_view remote) {
  const url::URL address = TRY(url::Parse(remote));
  const std::string_view path = text::TrimSuffix(text::TrimPrefix(address.Path, "/"), ".git");
  // From /acme/site.git comes acme/site. A lone name has no slash, and an empty owner, as in
  // //site, leaves one in front; both are refused.
  if (path.find('/') == 0 || !path.contains('/')) {
    return errors::New("invalid url");
  }
  return std::string(path);
}

Result<GitHubRepository> GetRepo(const Context& ctx, std::string_view gitHubURL, std::string_view ownerAndName,
                                 std::string_view token) {
  url::URL address = TRY(url::Parse(gitHubURL));
  address.Path = text::Concat("/repos/", ownerAndName);
  http::Request request = TRY(http::NewRequest(ctx, "GET", address.String()));
  request.Header.Set("Accept", "application/vnd.github+json");
  request.Header.Set("Authorization", text::Concat("Bearer ", token));
  const http::Response response = TRY(http::Client{.Timeout = Timeout}.Do(std::move(request)));
  if (response.StatusCode != http::StatusOK) {
    return errors::Format("GET %s: %s", address.String(), response.Status);
  }
  return json::Unmarshal<GitHubRepository>(TRY(io::ReadAll(*response.Body, MaxRepositorySize)));
}

/// Its one task first opens the repository, and then wakes at every pull interval.
class RootStorageGit final : public StorageRuntime {
 public:
  // `settings` must refer to the config held by the base, since the parameter of the same name has
  // been moved from by then.
  RootStorageGit(std::string localFolder, RootStorageConfig config, tasks::Clock& clock, std::string gitHubURL)
      : StorageRuntime(std::move(config), {.Filter = WithoutRepository()}),
        settings(*this->config.Git),
        localFolder(std::move(localFolder)),
        gitHubURL(std::move(gitHubURL)),
        work(clock, [this](const Context& ctx) { Work(ctx); }) {
    work.Wake();
  }

  void EndWaits() override { isEnding.Set(); }

 private:
  Result<> AwaitOpened(const Context& ctx) const override {
    TRY(tasks::WaitForAny(ctx, {&isOpened, &isEnding}));
    // An opened root wins over the end of waiting, so it stays usable after EndWaits.
    return isOpened.IsSet() ? Result<>() : ErrCanceled;
  }

  void Work(const Context& ctx) {
    if (isOpened.IsSet()) {
      Logger().Info("try git pull");
    } else {
      Open(ctx);
      // Set after a failure too, or those waiting would hang; they then find the notices. Nothing
      // in this class changes `opened` afterwards.
      isOpened.Set();
    }
    // The interval is still zero after a failed clone, so no further run is arranged then either.
    if (pullInterval > Duration::zero()) {
      work.WakeAfter(pullInterval);
    }
  }

  void Open(const Context& ctx) {
    if (const Result<> found = OpenOrClone(ctx.WithTimeout(Timeout), settings.Remote, localFolder); !found) {
      AddNotice(found.Err().Text());
      return;
    }
    OpenDirectory(opened, config, path::Join(localFolder, settings.Root), traits.Filter);
    if (opened.Store) {
      AskGitHub(ctx);
    }
    if (!settings.PullInterval.empty()) {
      // Text that cannot be parsed becomes zero and so gets the same notice as an interval of zero
      // or less.
      pullInterval = ParsePlainDuration(settings.PullInterval).Or(Duration::zero());
      if (pullInterval <= Duration::zero()) {
        AddNotice("Invalid pull interval " + settings.PullInterval);
      }
    }
  }

  void AskGitHub(const Context& ctx) {
    std::string token = settings.AccessToken;
    // With "$TOKEN" the variable TOKEN is read. The notice repeats the configured text, not a
    // secret.
    if (token.starts_with("$")) {
      token = os::GetEnv(token.substr(1));
      if (token.empty()) {
        AddNotice("Unable to find token environment variable: " + settings.AccessToken);
      }
    }
    if (token.empty()) {
      return;
    }
    // A remote that cannot be parsed passes this test, but OwnerAndName parses the same text and
    // fails, so the token is not sent.
    if (const Result<url::URL> remote = url::Parse(settings.Remote); remote && !IsAtGitHub(*remote)) {
      opened.Notices.push_back(WarningNotice("The access token is only for remotes on github.com, and not used here"));
      return;
    }
    const Result<std::string> name = OwnerAndName(settings.Remote);
    if (!name) {
      AddNotice(text::Concat("error creating github client: ", name.Err().Text()));
      return;
    }
    const Result<GitHubRepository> repository = GetRepo(ctx, gitHubURL, *name, token);
    if (!repository) {
      AddNotice(repository.Err().Text());
      return;
    }
    Logger().Info("default branch", "branch", repository->DefaultBranch);
  }

  // What git or a failed request says may repeat the remote, so the password is taken out of the
  // text first.
  void AddNotice(std::string_view text) { opened.Notices.push_back(ErrorNotice(settings.WithoutPassword(text))); }

  const StorageGitConfig& settings;
  const std::string localFolder;
  const std::string gitHubURL;
  Duration pullInterval{};
  tasks::Signal isOpened;
  tasks::Signal isEnding;
  // Declared last, so that whatever its task uses is built before it and destroyed after it.
  tasks::Sleeper work;
};

}  // namespace

RootStorage NewGitStorage(std::string localFolder, RootStorageConfig config, tasks::Clock& clock,
                          std::string gitHubURL) {
  config.Type = "git";
  if (!config.Git) {
    config.Git.emplace();
  }
  // Complaints add up, so that one start shows them together. The test of the length refuses an
  // empty folder name and "/".
  std::vector<data::Notice> notices = NoticesOf({{config.Prefix.empty(), "Missing prefix"},
                                                 {config.Git->Remote.empty(), "Missing remote path configuration"},
                                                 {localFolder.size() < 2, "Invalid local root folder"}});
  if (notices.empty()) {
    if (const Result<> made = os::MakeDirectories(localFolder, 0750); !made) {
      notices.push_back(ErrorNotice(std::string(made.Err().Text())));
    }
  }
  // A disabled root gets only this notice of the two, also in production.
  if (config.Disabled) {
    notices.push_back(DisabledNotice());
  } else if (setting::Process().Env == setting::Prod) {
    notices.push_back(ErrorNotice("git is only supported in dev mode (for now)"));
  }
  if (notices.empty()) {
    return std::make_unique<RootStorageGit>(std::move(localFolder), std::move(config), clock, std::move(gitHubURL));
  }
  return std::make_unique<StorageRuntime>(std::move(config), RootTraits(), OpenedRoot{.Notices = std::move(notices)});
}

}  // namespace lumeris::store
