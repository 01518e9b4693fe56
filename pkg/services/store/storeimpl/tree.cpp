/*
 * Finds the root that a path leads to, then reads a file or lists a folder there. `RootsOf`
 * supplies an organisation's indexed roots, building them on first use, and `Find` searches those
 * before the global ones. `GetRoot` uses `Find` to split a path into a root and a path inside it,
 * which `GetFile` and `ListFolder` hand to that root's store. Roots nested under the content root
 * are keyed beneath its name, and `ListFolder` merges them into the content root's own listing.
 */
#include "pkg/services/store/storeimpl/tree.h"

#include "pkg/services/store/storeimpl/log.h"
#include "pkg/services/store/storeimpl/names.h"
#include "plugin-sdk/data/field.h"
#include "plugin-sdk/data/field_config.h"

namespace lumeris::store {
namespace {

using StorageList = std::vector<const StorageRuntime*>;

// `Index` and `GetRoot` must form this key alike, or nested roots would not be found.
std::string KeyUnderContentRoot(std::string_view prefix) {
  return text::Concat(RootContent, "/", prefix);
}

bool IsTop(std::string_view path) {
  return path.empty() || path == "/";
}

StorageListFrame DirectoryListing(std::vector<data::FieldPtr> fields, json::Value custom) {
  data::FramePtr frame = data::NewFrame("", std::move(fields));
  frame->SetMeta({.Type = data::FrameType("directory-listing"), .Custom = std::move(custom)});
  return {.Frame = std::move(frame)};
}

// The `name` column carries the prefix, which is what paths use, and `title` the configured name.
StorageListFrame RootListing(const StorageList& storages) {
  const auto name = data::NewField<std::string>("name");
  const auto title = data::NewField<std::string>("title");
  const auto description = data::NewField<std::string>("description");
  const auto mediaType = data::NewField<std::string>("mediaType");
  for (const StorageRuntime* storage : storages) {
    name->Push(storage->Config().Prefix);
    title->Push(storage->Config().Name);
    description->Push(storage->Config().Description);
    mediaType->Push(std::string(filestorage::DirectoryMimeType));
  }
  return DirectoryListing({name, title, description, mediaType}, {});
}

// Every row needs one push to each column, or the columns would differ in length. Nested roots
// come first, as directories of size 0, and `HasMore` speaks only of what the store returned.
StorageListFrame FolderListing(const StorageList& nested, const filestorage::ListResponse& found) {
  const auto name = data::NewField<std::string>("name");
  const auto mediaType = data::NewField<std::string>("mediaType");
  const auto size = data::NewField<int64_t>("size");
  size->EnsureConfig().Unit = "bytes";
  for (const StorageRuntime* storage : nested) {
    name->Push(storage->Config().Prefix);
    mediaType->Push(std::string(filestorage::DirectoryMimeType));
    size->Push(int64_t{0});
  }
  for (const filestorage::File& file : *found.Files) {
    name->Push(file.Name);
    mediaType->Push(file.MimeType);
    size->Push(file.Size);
  }
  return DirectoryListing({name, mediaType, size}, json::Value::Object({{"HasMore", found.HasMore}}));
}

/// Hides the entries of the content root in whose place a nested root is shown.
filestorage::PathFilterPtr CreatePathFilterForContentRoot(const StorageList& nested) {
  filestorage::PathRules rules{.AllowedPrefixes = {{"/"}}};
  for (const StorageRuntime* storage : nested) {
    // For a nested root `a`, the path rule hides "/a" itself and the prefix rule what lies below
    // it, such as "/a/b". The closing slash keeps "/ab" visible.
    rules.DisallowedPaths.push_back("/" + storage->Config().Prefix);
    rules.DisallowedPrefixes.push_back("/" + storage->Config().Prefix + "/");
  }
  Logger().Info("Created a path filter for the content root", "disallowedPrefixes", rules.DisallowedPrefixes,
                "disallowedPaths", rules.DisallowedPaths);
  return filestorage::NewPathFilter(rules);
}

}  // namespace

// Inside the initialisers both names mean the parameters, not the members.
NestedTree::NestedTree(Roots global, std::function<Roots(int64_t orgID)> rootsOfOrg)
    : rootsOfOrg(std::move(rootsOfOrg)), global(Index(std::move(global))) {}

void NestedTree::EndWaits() const {
  for (const RootStorage& root : global.InOrder) {
    root->EndWaits();
  }
}

NestedTree::OrgRoots NestedTree::Index(Roots roots) {
  OrgRoots indexed{.InOrder = std::move(roots)};
  for (const RootStorage& root : indexed.InOrder) {
    const RootStorageConfig& config = root->Config();
    // The plain pointer stays good when `indexed` is moved, because moving the vector leaves the
    // roots themselves where they are.
    indexed.ByKey[config.UnderContentRoot ? KeyUnderContentRoot(config.Prefix) : config.Prefix] = root.get();
  }
  return indexed;
}

const NestedTree::OrgRoots& NestedTree::RootsOf(int64_t orgID) {
  // `global` is const, so reading it takes no lock.
  if (orgID == 0) {
    return global;
  }
  // Held while `rootsOfOrg` runs, so that two first callers cannot both build the roots. That
  // function must not ask this tree for an organisation's roots, since the mutex is not recursive.
  // The returned reference outlives the lock because map entries keep their addresses.
  const std::lock_guard lock(mutex);
  auto found = byOrg.find(orgID);
  if (found == byOrg.end()) {
    found = byOrg.emplace(orgID, Index(rootsOfOrg(orgID))).first;
  }
  return found->second;
}

const StorageRuntime* NestedTree::Find(int64_t orgID, std::string_view key) {
  // The order lets an organisation's own root win over a global one with the same key.
  for (const OrgRoots* roots : {&RootsOf(orgID), &global}) {
    if (const auto found = roots->ByKey.find(key); found != roots->ByKey.end()) {
      return found->second;
    }
  }
  return nullptr;
}

NestedTree::Place NestedTree::GetRoot(int64_t orgID, std::string_view path) {
  if (path.empty()) {
    return {};
  }
  const auto [name, rest, _] = SplitFirstSegment(path);
  const StorageRuntime* root = Find(orgID, name);
  // A nested root wins over a folder of the content root with the same name. With `a` nested,
  // "a/b.json" below the content root gives that root and "/b.json"; otherwise it gives the
  // content root and "/a/b.json". Nested roots cannot be reached when there is no content root.
  if (root != nullptr && name == RootContent && !IsTop(rest)) {
    const auto [nestedName, nestedRest, hasMore] = SplitFirstSegment(rest);
    if (const StorageRuntime* nested = Find(orgID, KeyUnderContentRoot(nestedName))) {
      return {nested, text::Concat("/", nestedRest)};
    }
  }
  // An unknown first segment gives a null root with a filled path, so callers must test `Root`.
  return {root, text::Concat("/", rest)};
}

std::vector<const StorageRuntime*> NestedTree::GetStorages(int64_t orgID) {
  const OrgRoots& own = RootsOf(orgID);
  StorageList storages;
  for (const RootStorage& root : own.InOrder) {
    storages.push_back(root.get());
  }
  // For organisation 0 `own` is `global` itself, whose roots are already in the list.
  if (&own != &global) {
    for (const RootStorage& root : global.InOrder) {
      if (!own.ByKey.contains(root->Config().Prefix)) {
        storages.push_back(root.get());
      }
    }
  }
  return storages;
}

Result<std::optional<filestorage::File>> NestedTree::GetFile(const Context& ctx, int64_t orgID, std::string_view path) {
  const Place place = GetRoot(orgID, path);
  if (place.Root == nullptr) {
    return std::nullopt;
  }
  // Failing to get the store is an error, whereas an unknown root gives an empty result.
  filestorage::FileStorage* store = TRY(place.Root->Store(ctx));
  return store->Get(ctx, place.Path);
}

Result<std::optional<StorageListFrame>> NestedTree::ListFolder(const Context& ctx, int64_t orgID, std::string_view path,
                                                               const filestorage::PathFilterPtr& filter) {
  if (IsTop(path)) {
    const StorageList storages = GetStorages(orgID);
    Logger().Info("Listing root folder", "path", path, "storageCount", storages.size());
    return RootListing(storages);
  }
  const Place place = GetRoot(orgID, path);
  if (place.Root == nullptr) {
    return std::nullopt;
  }
  const std::string& prefix = place.Root->Config().Prefix;
  StorageList nested;
  // Nested roots appear only at the top of the content root, where `GetRoot` leaves "/" as the
  // path.
  if (prefix == RootContent && IsTop(place.Path)) {
    nested = GetStorages(orgID);
    std::erase_if(nested, [](const StorageRuntime* storage) { return !storage->Config().UnderContentRoot; });
  }
  Logger().Info("Listing folder", "path", place.Path, "storageCount", nested.size(), "root", prefix);
  filestorage::FileStorage* store = TRY(place.Root->Store(ctx));
  // The caller's filter stays in force beside the one for nested roots. Without the latter, a
  // stored folder "/a" and a nested root `a` would both be listed.
  const filestorage::ListOptions options{
      .WithFiles = true,
      .WithFolders = true,
      .Filter =
          nested.empty() ? filter : filestorage::AllOfPathFilter({filter, CreatePathFilterForContentRoot(nested)})};
  return FolderListing(nested, TRY(store->List(ctx, place.Path, {}, options)));
}

}  // namespace lumeris::store
