#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct ApplicationServiceSummary {
  std::string Id;
  std::string Name;
  std::string Type;
  std::string DisplayType;
  std::string AbbreviatedDisplayType;
  std::string Description;
};
RECORD(ApplicationServiceSummary);

struct ApplicationServiceResourcePresentation {
  std::string ReferencePageUri;
};
RECORD(ApplicationServiceResourcePresentation);

struct ApplicationServiceResource {
  std::string ReferenceId;
  std::string ReferenceType;
  std::string ReferenceName;
  std::string CommonType;
  std::optional<std::map<std::string, std::string>> Attributes;
  ApplicationServiceResourcePresentation Presentation;
};
RECORD(ApplicationServiceResource);

struct DeviceResourceAssociatedApplicationServiceResource {
  vorathvtrautogen::ApplicationServiceSummary ApplicationServiceSummary;
  std::optional<std::vector<ApplicationServiceResource>> ApplicationServiceResources;
};
RECORD(DeviceResourceAssociatedApplicationServiceResource);

struct DeviceResource {
  std::string Id;
  std::string Name;
  std::string Description;
  std::string Type;
  std::map<std::string, std::string> Attributes;
  std::vector<DeviceResourceAssociatedApplicationServiceResource> AssociatedApplicationServiceResources;
};
RECORD(DeviceResource);

/// Devices, with what application services hold for them.
class ResourcesApiService {
 public:
  explicit ResourcesApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<DeviceResource>> GetDeviceResource(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<DeviceResource>>> ListDeviceResources(const Context& ctx) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
