#pragma once

#include <map>
#include <string>
#include <string_view>
#include <type_traits>

#include "pkg/plugins/backendplugin/backend_plugin.h"

namespace lumeris::coreplugin {

/// What a built-in back end offers. Null for what it doesn't.
struct Handlers {
  backend::QueryDataHandler* QueryData = nullptr;
  backend::CallResourceHandler* CallResource = nullptr;
  backend::StreamHandler* Streams = nullptr;
  backend::CheckHealthHandler* CheckHealth = nullptr;

  /// The handlers that the service implements.
  template <class Service>
  static Handlers Of(Service& service) {
    Handlers handlers;
    Take(service, handlers.QueryData);
    Take(service, handlers.CallResource);
    Take(service, handlers.Streams);
    Take(service, handlers.CheckHealth);
    return handlers;
  }

 private:
  template <class Service, class Handler>
  static void Take(Service& service, Handler*& handler) {
    if constexpr (std::is_base_of_v<Handler, Service>) {
      handler = &service;
    }
  }
};

/// The back ends that run inside the server, by the ids of their plug-ins. Filled before the first plug-in is loaded.
class Registry {
 public:
  /// The service must outlive all plug-ins.
  template <class Service>
  void Add(std::string pluginID, Service& service) {
    store.emplace(std::move(pluginID), Handlers::Of(service));
  }

  /// Empty when there is none for that id.
  backendplugin::PluginFactoryFunc Get(std::string_view pluginID) const;

 private:
  std::map<std::string, Handlers, std::less<>> store;
};

}  // namespace lumeris::coreplugin
