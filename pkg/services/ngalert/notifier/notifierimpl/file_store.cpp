/*
 * Moves alert manager state between the key-value store, where it is Base64 text, and files in a
 * working directory. `FilepathFor` goes from store to disk at the start, and `Persist` goes from
 * memory to the store without touching the disk. The store's namespace and the directory are both
 * bound to one organisation's id, so the same filename can serve every organisation.
 */
#include "pkg/services/ngalert/notifier/notifierimpl/file_store.h"

#include "alertmanager/cluster/cluster_peer.h"
#include "base/crypto/encoding.h"
#include "base/os/file.h"
#include "base/text/path.h"

namespace lumeris::ngalert::notifier {
namespace {

// Decoding comes first, so text that isn't Base64 fails before the state is touched.
Result<> Merge(std::string_view saved, alertmanager::cluster::State& state) {
  return state.Merge(TRY(crypto::Base64Decode(saved)));
}

}  // namespace

std::string WorkingDirsPath(std::string_view dataPath) {
  return path::Join(dataPath, "alerting");
}

FileStore::FileStore(int64_t orgID, kvstore::KVStore& store, std::string_view dataPath)
    : kv(kvstore::WithNamespace(store, orgID, std::string(KVNamespace))),
      workingDirPath(path::Join(WorkingDirsPath(dataPath), std::to_string(orgID))),
      logger(log::New("filestore").New("org", orgID)) {}

Result<FileStore::StateFile> FileStore::FilepathFor(const Context& ctx, std::string_view filename) const {
  const std::optional<std::string> saved =
      TRY_OR(kv.Get(ctx, filename), errors::Format("error reading file '%s' from database: %w", filename, error));
  std::string path = path::Join(workingDirPath, filename);
  if (!saved) {
    // Only a refused permission leads to the empty state. A file that is simply missing still
    // yields its path, so the caller has to check for it.
    if (const Result<os::FileInfo> present = os::Stat(path); present.Is(os::ErrPermission)) {
      logger.Warn("beginning with an empty state, as the folder of its file is closed", "err", present.Err());
      return StateFile{.Unwritten = ""};
    }
    return StateFile{.Path = std::move(path)};
  }
  std::string content =
      TRY_OR(crypto::Base64Decode(*saved), errors::Format("error decoding file '%s': %w", filename, error));
  // A disk failure isn't passed on as an error: the decoded bytes are returned in memory.
  if (const Result<> written = WriteFileToDisk(path, content); !written) {
    logger.Error("error writing file", "file", filename, "err", written.Err());
    return StateFile{.Unwritten = std::move(content)};
  }
  return StateFile{.Path = std::move(path), .IsSaved = true};
}

Result<> FileStore::WriteFileToDisk(const std::string& path, std::string_view content) const {
  TRY_OR(os::MakeDirectories(workingDirPath, 0750),
         errors::Format("unable to create the working directory %q: %w", workingDirPath, error));
  return os::WriteFile(path, content);
}

Result<size_t> FileStore::Persist(const Context& ctx, std::string_view filename,
                                  alertmanager::cluster::State& state) const {
  size_t size = 0;
  // Merging happens inside the update, so the value taken in is the one about to be replaced.
  TRY(kv.Update(ctx, filename, [&](const std::optional<std::string>& saved) -> Result<std::string> {
    if (const Result<> merged = saved ? Merge(*saved, state) : Result<>(); !merged) {
      logger.Error("replacing a saved state that can't be read", "file", filename, "err", merged.Err());
    }
    const std::string content = TRY(state.MarshalBinary());
    // Counted before encoding: a state of 300 bytes gives 300, though 400 characters are stored.
    size = content.size();
    return crypto::Base64Encode(content);
  }));
  return size;
}

void FileStore::CleanUp() const {
  if (const Result<> removed = os::RemoveAll(workingDirPath); removed) {
    logger.Info("successfully deleted working directory", "dir", workingDirPath);
  } else {
    logger.Warn("unable to delete the local working directory", "dir", workingDirPath, "err", removed.Err());
  }
}

}  // namespace lumeris::ngalert::notifier
