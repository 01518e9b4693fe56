#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/store/storeimpl/guardian.h"
#include "pkg/services/store/storeimpl/names.h"
#include "pkg/services/store/storeimpl/tree.h"
#include "pkg/services/user/signed_in_user.h"

// What the rules allow for a path, they allow for the plain name of the place to which it leads.

using namespace lumeris::store;

static RootStorage Root(std::string_view name, bool underContentRoot) {
  return std::make_unique<StorageRuntime>(
      RootStorageConfig{.Prefix = std::string(name), .UnderContentRoot = underContentRoot}, RootTraits());
}

static NestedTree::Roots GlobalRoots() {
  NestedTree::Roots roots;
  roots.push_back(Root(RootPublicStatic, false));
  roots.push_back(Root(RootDevEnv, true));
  roots.push_back(Root("files", true));
  return roots;
}

static NestedTree::Roots OrgRoots(int64_t /*orgID*/) {
  NestedTree::Roots roots;
  roots.push_back(Root(RootContent, false));
  roots.push_back(Root(RootResources, false));
  return roots;
}

static std::string PlainName(const NestedTree::Place& place) {
  const RootStorageConfig& config = place.Root->Config();
  const std::string_view around = config.UnderContentRoot ? RootContent : "";
  return lumeris::filestorage::Join({around, config.Prefix, place.Path}).substr(1);
}

static bool MayWrite(std::string_view path) {
  static const lumeris::user::SignedInUser admin{.OrgID = 1, .OrgRole = lumeris::roletype::RoleAdmin};
  return FileGuardian(&admin, SplitFirstSegment(path).Before).CanWrite(path);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static NestedTree tree(GlobalRoots(), OrgRoots);
  const std::string_view path(reinterpret_cast<const char*>(data), size);
  const NestedTree::Place place = tree.GetRoot(1, path);
  if (HasEmptySegment(path) || place.Root == nullptr || !lumeris::filestorage::ValidatePath(place.Path)) {
    return 0;
  }
  const std::string plain = PlainName(place);
  const NestedTree::Place found = tree.GetRoot(1, plain);
  if (found.Root != place.Root || found.Path != place.Path || MayWrite(path) != MayWrite(plain)) {
    lumeris::errors::Fail("%q is not treated like %q", path, plain);
  }
  return 0;
}
