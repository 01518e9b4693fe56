#include "alertmanager/notify/context_values.h"

#include "base/crypto/hash.h"

namespace lumeris::alertmanager::notify {

std::string Key::Hash() const {
  return crypto::Sha256Hex(*this);
}

Result<Key> ExtractGroupKey(const Context& ctx) {
  return *TRY(Need(ctx, GroupKey, "group key"));
}

Waiting::Waiting(const Context& ctx)
    : scope(ctx.WithCancel()),
      impatience(ctx.Value(Patience) != nullptr ? ctx.Value(Patience)->OnDone([this] { scope.Cancel(); })
                                                : Subscription()) {}

}  // namespace lumeris::alertmanager::notify
