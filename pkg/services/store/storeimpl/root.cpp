#include "pkg/services/store/storeimpl/root.h"

#include "base/text/strings.h"
#include "pkg/infra/filestorage/blob_storage.h"
#include "pkg/infra/filestorage/db_storage.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/store/storeimpl/log.h"

namespace lumeris::store {

DESCRIBE(RootStorageMeta, FIELD(ReadOnly, .json = "editable,omitempty"), FIELD(Builtin, .json = "builtin,omitempty"),
         FIELD(Ready, .json = "ready"), FIELD(Notice, .json = "notice,omitempty"), FIELD(Config, .json = "config"));
DESCRIBE(WriteValueResponse, FIELD(Code, .json = "code,omitempty"));

Result<RootStorageMeta> StorageRuntime::Meta(const Context& ctx) const {
  TRY(AwaitOpened(ctx));
  return RootStorageMeta{.ReadOnly = traits.ReadOnly,
                         .Builtin = traits.Builtin,
                         .Ready = opened.Store != nullptr,
                         .Notice = opened.Notices,
                         .Config = config.WithoutSecrets()};
}

Result<filestorage::FileStorage*> StorageRuntime::Store(const Context& ctx) const {
  TRY(AwaitOpened(ctx));
  if (!opened.Store) {
    return ErrStoreNotReady;
  }
  return opened.Store.get();
}

Result<WriteValueResponse> StorageRuntime::Write(const Context& ctx, std::string_view path, std::string body) const {
  if (config.Type == "git") {
    return errors::New("github client not initialized");
  }
  filestorage::FileStorage* store = TRY(Store(ctx));
  TRY(store->Upsert(ctx, {.Path = std::string(path), .Contents = std::move(body)}));
  return WriteValueResponse{.Code = 200};
}

data::Notice ErrorNotice(std::string text) {
  return {.Severity = data::NoticeSeverity::Error, .Text = std::move(text)};
}

data::Notice WarningNotice(std::string text) {
  return {.Severity = data::NoticeSeverity::Warning, .Text = std::move(text)};
}

std::vector<data::Notice> NoticesOf(std::initializer_list<std::pair<bool, std::string_view>> problems) {
  std::vector<data::Notice> notices;
  for (const auto& [isThere, text] : problems) {
    if (isThere) {
      notices.push_back(ErrorNotice(std::string(text)));
    }
  }
  return notices;
}

data::Notice DisabledNotice() {
  return WarningNotice("folder is disabled (in configuration)");
}

void OpenDirectory(OpenedRoot& root, const RootStorageConfig& config, std::string_view directory,
                   const filestorage::PathFilterPtr& filter) {
  Result<std::unique_ptr<filestorage::Bucket>> bucket = filestorage::OpenDirectoryBucket(directory);
  if (!bucket) {
    Logger().Warn("error loading storage", "prefix", config.Prefix, "err", bucket.Err());
    root.Notices.push_back(ErrorNotice("Failed to initialize storage"));
    return;
  }
  root.Store = filestorage::NewBlobStorage(Logger(), *std::move(bucket), filter, "");
}

RootStorage NewDiskStorage(RootStorageConfig config, RootTraits traits) {
  config.Type = "disk";
  const StorageLocalDiskConfig disk = config.Disk.value_or(StorageLocalDiskConfig());
  traits.Filter = filestorage::NewPathFilter({.AllowedPrefixes = disk.Roots});
  OpenedRoot opened{.Notices = NoticesOf({{config.Prefix.empty(), "Missing prefix"},
                                          {disk.Path.empty(), "Missing path configuration"}})};
  if (config.Disabled) {
    opened.Notices.push_back(DisabledNotice());
  }
  if (opened.Notices.empty()) {
    OpenDirectory(opened, config, disk.Path, traits.Filter);
  }
  return std::make_unique<StorageRuntime>(std::move(config), std::move(traits), std::move(opened));
}

RootStorage NewSQLStorage(RootStorageConfig config, db::DB& db, const tasks::Clock& clock, int64_t orgID) {
  config.Type = "sql";
  config.SQL.emplace();
  const std::string folder = filestorage::Join({std::to_string(orgID), config.Prefix + "/"});
  OpenedRoot opened{.Store = filestorage::NewDBStorage(Logger(), db, clock, nullptr, folder)};
  return std::make_unique<StorageRuntime>(std::move(config), RootTraits{.Builtin = true}, std::move(opened));
}

Result<RootStorage> NewStorage(std::string localFolder, RootStorageConfig config, tasks::Clock& clock) {
  if (config.Type == "git") {
    return NewGitStorage(std::move(localFolder), std::move(config), clock);
  }
  if (config.Type == "disk") {
    return NewDiskStorage(std::move(config));
  }
  return errors::New("unsupported store: " + config.Type);
}

}  // namespace lumeris::store
