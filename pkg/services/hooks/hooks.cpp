/*
 * Keeps two lists of callbacks and runs them on the caller's thread in the order of their adding.
 * All hooks of a run get the same two objects by reference, so a later one sees what an earlier
 * one changed.
 */
#include "pkg/services/hooks/hooks.h"

#include <utility>

namespace lumeris::hooks {

std::unique_ptr<HooksService> ProvideService() {
  return std::make_unique<HooksService>();
}

void HooksService::AddIndexDataHook(IndexDataHook hook) {
  indexDataHooks.push_back(std::move(hook));
}

void HooksService::AddLoginHook(LoginHook hook) {
  loginHooks.push_back(std::move(hook));
}

void HooksService::RunIndexDataHooks(dtos::IndexViewData& indexData, models::ReqContext& request) const {
  for (const IndexDataHook& hook : indexDataHooks) {
    hook(indexData, request);
  }
}

void HooksService::RunLoginHook(models::LoginInfo& loginInfo, models::ReqContext& request) const {
  for (const LoginHook& hook : loginHooks) {
    hook(loginInfo, request);
  }
}

}  // namespace lumeris::hooks
