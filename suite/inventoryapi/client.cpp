#include "suite/inventoryapi/client.h"

#include "base/text/strings.h"
#include "suite/addresses/addresses.h"

namespace lumeris::inventoryapi {

DESCRIBE(DataCenter, FIELD(Id, .json = "id,omitempty"), FIELD(DisplayName, .json = "display_name,omitempty"),
         FIELD(Latitude, .json = "latitude,omitempty"), FIELD(Longitude, .json = "longitude,omitempty"));

DESCRIBE(Ardentix, FIELD(Datacenter, .json = "datacenter"), FIELD(Id, .json = "id,omitempty"),
         FIELD(DisplayName, .json = "display_name,omitempty"), FIELD(Url, .json = "url,omitempty"));

DESCRIBE(ElementManager, FIELD(Id, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Attributes, .json = "attributes,omitempty"), FIELD(LoginScreenUri, .json = "loginScreenUri,omitempty"));

restclient::Configuration NewConfiguration(const Access& access, http::Client via) {
  return {.BasePath = text::Concat("http://localhost:25083", access.ContextPath),
          .Host = text::Concat(addresses::BracketedHost(access.Host), ":", access.Port),
          .Scheme = std::string(access.Protocol),
          .HTTPClient = std::move(via)};
}

Result<restclient::Answer<std::vector<Ardentix>>> DefaultApiService::InternalInventoryV1ArdentixsGet(
    const Context& ctx) const {
  return client.Call<std::vector<Ardentix>>(ctx, {"GET", "/internal/inventory/v1/ardentixs"});
}

Result<restclient::Answer<Ardentix>> DefaultApiService::InternalInventoryV1ArdentixsIdGet(const Context& ctx,
                                                                                          std::string_view id) const {
  return client.Call<Ardentix>(ctx, {"GET", "/internal/inventory/v1/ardentixs/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<ElementManager>>> DefaultApiService::InternalInventoryV1ElementmanagersGet(
    const Context& ctx) const {
  return client.Call<std::vector<ElementManager>>(ctx, {"GET", "/internal/inventory/v1/elementmanagers"});
}

}  // namespace lumeris::inventoryapi
