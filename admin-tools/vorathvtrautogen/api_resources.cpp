#include "admin-tools/vorathvtrautogen/api_resources.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(ApplicationServiceSummary, FIELD(Id, .json = "id"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Type, .json = "type"), FIELD(DisplayType, .json = "displayType"),
         FIELD(AbbreviatedDisplayType, .json = "abbreviatedDisplayType"), FIELD(Description, .json = "description"));

DESCRIBE(ApplicationServiceResourcePresentation, FIELD(ReferencePageUri, .json = "referencePageUri,omitempty"));

DESCRIBE(ApplicationServiceResource, FIELD(ReferenceId, .json = "referenceId"),
         FIELD(ReferenceType, .json = "referenceType"), FIELD(ReferenceName, .json = "referenceName"),
         FIELD(CommonType, .json = "commonType"), FIELD(Attributes, .json = "attributes"),
         FIELD(Presentation, .json = "presentation"));

DESCRIBE(DeviceResourceAssociatedApplicationServiceResource,
         FIELD(ApplicationServiceSummary, .json = "applicationServiceSummary"),
         FIELD(ApplicationServiceResources, .json = "applicationServiceResources"));

DESCRIBE(DeviceResource, FIELD(Id, .json = "id,omitempty"), FIELD(Name, .json = "name"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Type, .json = "type"),
         FIELD(Attributes, .json = "attributes,omitempty"),
         FIELD(AssociatedApplicationServiceResources, .json = "associatedApplicationServiceResources,omitempty"));

Result<restclient::Answer<DeviceResource>> ResourcesApiService::GetDeviceResource(const Context& ctx,
                                                                                  std::string_view id) const {
  return client.Call<DeviceResource>(ctx, {"GET", "/resource/v1/devices/{id}", {400, 500}}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<DeviceResource>>> ResourcesApiService::ListDeviceResources(
    const Context& ctx) const {
  return client.Call<std::vector<DeviceResource>>(ctx, {"GET", "/resource/v1/devices", {400, 500}});
}

}  // namespace lumeris::vorathvtrautogen
