/*
 * Hashes a group's key with SHA-256, and copies that key out of a notification's context.
 */
#include "alertmanager/notify/context_values.h"

#include "base/crypto/hash.h"

namespace lumeris::alertmanager::notify {

std::string Key::Hash() const {
  return crypto::Sha256Hex(*this);
}

Result<Key> ExtractGroupKey(const Context& ctx) {
  return *TRY(Need(ctx, GroupKey, "group key"));
}

}  // namespace lumeris::alertmanager::notify
