#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/json/value.h"
#include "pkg/infra/filestorage/filestorage.h"
#include "pkg/services/store/storeimpl/config.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::store {

inline constexpr errors::Named ErrStoreNotReady{"store not ready"};

/// What people are told about a root.
struct RootStorageMeta {
  bool ReadOnly = false;
  bool Builtin = false;
  bool Ready = false;
  std::vector<data::Notice> Notice;
  RootStorageConfig Config;  ///< Without its secrets.
};
RECORD(RootStorageMeta);

struct WriteValueResponse {
  int64_t Code = 0;
};
RECORD(WriteValueResponse);

struct RootTraits {
  bool ReadOnly = false;
  bool Builtin = false;
  filestorage::PathFilterPtr Filter = filestorage::AllowAllPathFilter();  ///< What of the root there is to see.
};

/// What the opening of a root came to.
struct OpenedRoot {
  std::unique_ptr<filestorage::FileStorage> Store;  ///< Null when it failed. The notices say why.
  std::vector<data::Notice> Notices;
};

/// A folder at the top of the tree, and where its files are. Safe to use from any thread.
class StorageRuntime {
 public:
  StorageRuntime(RootStorageConfig config, RootTraits traits, OpenedRoot opened = {})
      : config(std::move(config)), traits(std::move(traits)), opened(std::move(opened)) {}
  virtual ~StorageRuntime() = default;

  const RootStorageConfig& Config() const { return config; }
  bool IsReadOnly() const { return traits.ReadOnly; }
  const filestorage::PathFilter& Filter() const { return *traits.Filter; }

  /// From now on nobody waits for a root that is still being fetched. Doesn't wait itself.
  virtual void EndWaits() {}

  // These wait for a root that is still being fetched, until `EndWaits`.

  Result<RootStorageMeta> Meta(const Context& ctx) const;

  /// `ErrStoreNotReady` for a root that could not be opened.
  Result<filestorage::FileStorage*> Store(const Context& ctx) const;

  /// Stores a document under a path inside the root.
  Result<WriteValueResponse> Write(const Context& ctx, std::string_view path, std::string body) const;

 protected:
  virtual Result<> AwaitOpened(const Context& /*ctx*/) const { return {}; }

  const RootStorageConfig config;
  const RootTraits traits;
  OpenedRoot opened;  ///< Fixed once `AwaitOpened` has succeeded.
};

using RootStorage = std::unique_ptr<StorageRuntime>;

// None of these fails: what goes wrong becomes a notice.

RootStorage NewDiskStorage(RootStorageConfig config, RootTraits traits = {});

/// A part of the database's files that belongs to one organisation.
RootStorage NewSQLStorage(RootStorageConfig config, db::DB& db, const tasks::Clock& clock, int64_t orgID);

/// A clone in `localFolder`, which is made in the background.
RootStorage NewGitStorage(std::string localFolder, RootStorageConfig config, tasks::Clock& clock,
                          std::string gitHubURL = "https://api.github.com");

/// Of what storage.json says. Fails for a type that can't be configured.
Result<RootStorage> NewStorage(std::string localFolder, RootStorageConfig config, tasks::Clock& clock);

// For the functions above.

data::Notice ErrorNotice(std::string text);
data::Notice WarningNotice(std::string text);
data::Notice DisabledNotice();

/// Opens a directory. A failure is logged, and becomes a notice.
void OpenDirectory(OpenedRoot& root, const RootStorageConfig& config, std::string_view directory,
                   const filestorage::PathFilterPtr& filter);

/// A notice for each text whose condition holds.
std::vector<data::Notice> NoticesOf(std::initializer_list<std::pair<bool, std::string_view>> problems);

}  // namespace lumeris::store
