#pragma once

#include <functional>
#include <memory>

#include "plugin-sdk/backend/instancemgmt/instance_manager.h"

namespace lumeris::backend::datasource {

inline constexpr errors::Named ErrNoInstanceSettings{"data source instance settings cannot be nil"};

/// The context is that of the call which happens to be first: it is for waiting, not for keeping.
template <class Instance>
using InstanceFactoryFunc =
    std::function<Result<std::shared_ptr<Instance>>(const Context& ctx, const DataSourceInstanceSettings& settings)>;

/// One instance for each data source id, renewed whenever a call brings another `Updated` time, be it an earlier one.
template <class Instance>
class InstanceProvider final : public instancemgmt::InstanceProvider<Instance> {
 public:
  explicit InstanceProvider(InstanceFactoryFunc<Instance> factory) : factory(std::move(factory)) {
    if (!this->factory) {
      errors::Fail("fn cannot be nil");
    }
  }

  Result<int64_t> GetKey(const PluginContext& call) const override {
    if (!call.DataSourceInstanceSettings) {
      return ErrNoInstanceSettings;
    }
    return call.DataSourceInstanceSettings->ID;
  }

  bool NeedsUpdate(const PluginContext& call, const instancemgmt::CachedInstance<Instance>& cached) const override {
    return call.DataSourceInstanceSettings->Updated != cached.PluginContext.DataSourceInstanceSettings->Updated;
  }

  Result<std::shared_ptr<Instance>> NewInstance(const Context& ctx, const PluginContext& call) const override {
    return factory(ctx, *call.DataSourceInstanceSettings);
  }

 private:
  const InstanceFactoryFunc<Instance> factory;
};

/// For a member of the back end: `instances(datasource::NewInstanceManager<Connection>(Connect))`.
template <class Instance>
instancemgmt::InstanceManager<Instance> NewInstanceManager(InstanceFactoryFunc<Instance> factory) {
  return instancemgmt::InstanceManager<Instance>(std::make_unique<InstanceProvider<Instance>>(std::move(factory)));
}

}  // namespace lumeris::backend::datasource
