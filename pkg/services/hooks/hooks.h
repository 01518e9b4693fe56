#pragma once

#include <functional>
#include <memory>
#include <vector>

namespace lumeris::dtos {
struct IndexViewData;
}

namespace lumeris::models {
struct LoginInfo;
class ReqContext;
}  // namespace lumeris::models

namespace lumeris::hooks {

/// May change the boot data of a page that is about to be rendered.
using IndexDataHook = std::function<void(dtos::IndexViewData&, models::ReqContext&)>;

/// Learns of each attempt to sign in, successful or not.
using LoginHook = std::function<void(models::LoginInfo&, models::ReqContext&)>;

/// Lets services take part in requests that are not theirs. Hooks are added while the services are constructed, on one
/// thread; afterwards they run in the order in which they were added, in any number of requests at once.
class HooksService {
 public:
  void AddIndexDataHook(IndexDataHook hook);
  void AddLoginHook(LoginHook hook);

  void RunIndexDataHooks(dtos::IndexViewData& indexData, models::ReqContext& request) const;
  void RunLoginHook(models::LoginInfo& loginInfo, models::ReqContext& request) const;

 private:
  std::vector<IndexDataHook> indexDataHooks;
  std::vector<LoginHook> loginHooks;
};

std::unique_ptr<HooksService> ProvideService();

}  // namespace lumeris::hooks
