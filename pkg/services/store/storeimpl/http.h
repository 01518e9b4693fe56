/*
 * Connects the routes to handlers that share a storage service and the feature toggles but keep no
 * state of their own between requests.
 */
#pragma once

#include "pkg/api/response/response.h"
#include "pkg/services/store/storeimpl/service.h"

// clang-format off
namespace lumeris {
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::store {

/// The routes under /api/storage. There are none while the toggle "storage" is off.
class StorageAPI {
 public:
  // Both are references, so the toggles and the storage must outlive the API.
  struct Services {
    const featuremgmt::FeatureToggles& Features;
    StandardStorageService& Storage;
  };

  explicit StorageAPI(const Services& services) : services(services) {}

  // Registers handlers bound to `this`, so the object must stay in place for as long as the routes
  // are served.
  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  // The handlers are const and take what they need from the request.
  response::Response List(models::ReqContext& c) const;
  response::Response Read(models::ReqContext& c) const;
  response::Response GetOptions(models::ReqContext& c) const;
  response::Response DoWrite(models::ReqContext& c) const;
  response::Response DoDelete(models::ReqContext& c) const;
  response::Response DoUpload(models::ReqContext& c) const;
  response::Response DoCreateFolder(models::ReqContext& c) const;
  response::Response DoDeleteFolder(models::ReqContext& c) const;
  response::Response GetConfig(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::store
