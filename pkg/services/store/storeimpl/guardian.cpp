/*
 * Turns a user and the name of a storage into two path filters, one for viewing and one for
 * changing. The constructor chooses them once, and Can then tests each path against the filter it
 * is given. A filter left null refuses every path without a log entry, while a refusal by a filter
 * is logged.
 */
#include "pkg/services/store/storeimpl/guardian.h"

#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/store/storeimpl/names.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::store {
namespace {

const filestorage::PathFilterPtr& Everything() {
  static const auto filter = filestorage::NewPathFilter({.AllowedPrefixes = {{"/"}}});
  return filter;
}

const filestorage::PathFilterPtr& Nothing() {
  static const auto filter = filestorage::DenyAllPathFilter();
  return filter;
}

const filestorage::PathFilterPtr& EverythingButDevEnv() {
  // The prefix covers what is inside the folder and the path covers the folder itself; without the
  // latter an Admin could delete it as a whole.
  static const auto filter = filestorage::NewPathFilter({.AllowedPrefixes = {{"/"}},
                                                         .DisallowedPrefixes = {text::Concat("/", RootDevEnv, "/")},
                                                         .DisallowedPaths = {text::Concat("/", RootDevEnv)}});
  return filter;
}

}  // namespace

FileGuardian::FileGuardian(const user::SignedInUser* user, std::string_view storage) : storage(storage) {
  if (storage == RootPublicStatic) {
    viewed = Everything();
    changed = Nothing();
  } else if (user != nullptr && storage == RootContent) {
    viewed = Everything();
    // This branch comes before the one for server admins, so a server admin who is no Admin of the
    // organisation may read here but not write.
    changed = user->OrgRole == roletype::RoleAdmin ? EverythingButDevEnv() : Nothing();
  } else if (user != nullptr && user->IsZephrinAdmin) {
    viewed = changed = Everything();
  }
}

filestorage::PathFilterPtr FileGuardian::OrNothing(const filestorage::PathFilterPtr& filter) {
  return filter ? filter : Nothing();
}

bool FileGuardian::Can(std::string_view action, const filestorage::PathFilterPtr& filter, std::string_view path) const {
  static const log::Logger logger = log::New("staticStorageAuthService");
  if (!filter) {
    return false;
  }
  // In the storage "content", "/content/devenv/a.json" becomes "/devenv/a.json", the form the
  // filters expect. "content" alone leaves nothing and is asked about as "/".
  const std::string_view inside = text::TrimPrefix(text::TrimPrefix(path, "/"), storage);
  const bool allowed = filter->IsAllowed(inside.empty() ? "/" : inside);
  if (!allowed) {
    logger.Warn("denying", "action", action, "path", path);
  }
  return allowed;
}

}  // namespace lumeris::store
