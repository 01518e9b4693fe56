/*
 * Loads the storage configuration from its JSON file, creates or completes that file where this is
 * allowed, and prepares copies of the settings that can be shown. Loading starts from defaults,
 * lets the file override them, then merges the server's own setting and saves last, so a saved
 * file holds the merged values. Masking finds the password inside the remote's URL and replaces
 * just that part, which leaves the host and path readable.
 */
#include "pkg/services/store/storeimpl/config.h"

#include "base/json/json.h"
#include "base/os/staged_file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"

namespace lumeris::store {
namespace {

constexpr std::string_view Mask = "xxxxx";

/// It points into `remote`, and is empty when there is none.
std::string_view PasswordIn(std::string_view remote) {
  const std::string_view rest = text::Cut(remote, "://").After;
  const std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
  // The last "@" separates the host, so a password that itself contains "@" is still found whole.
  const auto [user, host, hasUser] = text::CutLast(authority, "@");
  return hasUser ? text::Cut(user, ":").After : "";
}

Result<> Save(const GlobalStorageConfig& config, std::string_view path) {
  const std::string text = TRY(json::Marshal(config, {.Indent = true}));
  // On a first start the folder may not exist. Both it and the file are open to their owner only,
  // since the configuration can hold tokens and keys.
  TRY(os::MakeDirectories(path::Dir(path), 0700));
  return os::ReplaceFile(path, text, {.Permissions = 0600});
}

}  // namespace

DESCRIBE(StorageLocalDiskConfig, FIELD(Path, .json = "path"), FIELD(Roots, .json = "roots,omitempty"));
DESCRIBE(StorageGitConfig, FIELD(Remote, .json = "remote"), FIELD(Branch, .json = "branch"),
         FIELD(Root, .json = "root"), FIELD(RequirePullRequest, .json = "requirePullRequest"),
         FIELD(PullInterval, .json = "pullInterval"), FIELD(AccessToken, .json = "accessToken,omitempty"));
DESCRIBE(StorageSQLConfig);
DESCRIBE(StorageS3Config, FIELD(Bucket, .json = "bucket"), FIELD(Folder, .json = "folder"),
         FIELD(AccessKey, .json = "accessKey,omitempty"), FIELD(SecretKey, .json = "secretKey,omitempty"),
         FIELD(Region, .json = "region"));
DESCRIBE(StorageGCSConfig, FIELD(Bucket, .json = "bucket"), FIELD(Folder, .json = "folder"),
         FIELD(CredentialsFile, .json = "credentialsFile"));
DESCRIBE(RootStorageConfig, FIELD(Type, .json = "type"), FIELD(Prefix, .json = "prefix"),
         FIELD(UnderContentRoot, .json = "underContentRoot"), FIELD(Name, .json = "name"),
         FIELD(Description, .json = "description"), FIELD(Disabled, .json = "disabled,omitempty"),
         FIELD(Disk, .json = "disk,omitempty"), FIELD(Git, .json = "git,omitempty"),
         FIELD(SQL, .json = "sql,omitempty"), FIELD(S3, .json = "s3,omitempty"), FIELD(GCS, .json = "gcs,omitempty"));
DESCRIBE(GlobalStorageConfig, FIELD(AllowUnsanitizedSvgUpload, .json = "allowUnsanitizedSvgUpload"),
         FIELD(AddDevEnv, .json = "addDevEnv"), FIELD(Roots, .json = "roots"));

std::string StorageGitConfig::ShownRemote() const {
  const std::string_view password = PasswordIn(Remote);
  return password.empty() ? Remote
                          : std::string(Remote).replace(password.data() - Remote.data(), password.size(), Mask);
}

std::string StorageGitConfig::WithoutPassword(std::string_view text) const {
  return text::ReplaceAll(text::ReplaceAll(text, Remote, ShownRemote()), PasswordIn(Remote), Mask);
}

RootStorageConfig RootStorageConfig::WithoutSecrets() const {
  // Works on a copy, because the original still needs its credentials. The cleared fields are
  // marked omitempty and so disappear from the JSON altogether.
  RootStorageConfig shown = *this;
  if (shown.Git) {
    shown.Git->Remote = shown.Git->ShownRemote();
    shown.Git->AccessToken.clear();
  }
  if (shown.S3) {
    shown.S3->AccessKey.clear();
    shown.S3->SecretKey.clear();
  }
  return shown;
}

LoadedStorageConfig LoadStorageConfig(const setting::Cfg& cfg, const featuremgmt::FeatureToggles& features) {
  const std::string path = path::Join(cfg.DataPath, "storage", "storage.json");
  const bool exists = os::Stat(path).Ok();
  // AddDevEnv starts as true only for a new file. For an existing one it is false unless the file
  // says otherwise.
  GlobalStorageConfig config{.AddDevEnv = !exists};
  if (exists) {
    const Result<std::string> text = os::ReadFile(path);
    const Result<> read = text ? json::Unmarshal(*text, config) : Result<>(text.Err());
    if (!read) {
      // Returning here keeps a file that couldn't be read or parsed from being overwritten below.
      return {std::move(config), errors::Format("reading %s: %w", path, read.Err())};
    }
  }
  // Either side can turn this on, and neither can turn off what the other allows.
  config.AllowUnsanitizedSvgUpload |= cfg.Storage.AllowUnsanitizedSvgUpload;
  // This asks whether the list is absent, not whether it is empty: a file with "roots": [] is left
  // alone.
  const bool isToBeWritten = !exists || (!config.Roots && features.IsEnabled(featuremgmt::FlagDashboardsFromStorage));
  const bool mayWrite = setting::Process().Env != setting::Prod;
  // Saving has to come before config is moved into the result. If it fails, the caller still gets
  // the complete configuration along with the error.
  Result<> outcome = isToBeWritten && mayWrite ? Save(config, path) : Result<>();
  return {std::move(config), std::move(outcome)};
}

}  // namespace lumeris::store
