#include "pkg/services/contexthandler/auth_headers.h"

namespace lumeris::contexthandler {
namespace {

constexpr ContextKey<std::shared_ptr<AuthHTTPHeaderList>> ListKey;

}  // namespace

Context WithAuthHTTPHeader(const Context& ctx, std::string_view name) {
  const Context holder =
      ctx.Value(ListKey) != nullptr ? ctx : ctx.With(ListKey, std::make_shared<AuthHTTPHeaderList>());
  (*holder.Value(ListKey))->Items.emplace_back(name);
  return holder;
}

const AuthHTTPHeaderList* AuthHTTPHeaderListFromContext(const Context& ctx) {
  const auto* list = ctx.Value(ListKey);
  return list != nullptr ? list->get() : nullptr;
}

}  // namespace lumeris::contexthandler
