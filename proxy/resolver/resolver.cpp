/*
 * Finds the address that a call goes to and the headers that identify the user there. `ResolveAPI`
 * chooses by the type alone: "ardentix" takes a request to the inventory with the user's token,
 * while the two proxied types are put together from the gateway's port without any request. Other
 * types are an error.
 */
#include "proxy/resolver/resolver.h"

#include "base/text/strings.h"
#include "proxy/answers/defined_error.h"
#include "suite/addresses/addresses.h"

namespace lumeris::resolver {

using answers::ErrorID;

// In the initialisers `inventory` means the argument, not the member of that name, so the host and
// port come from the access data.
Resolver::Resolver(const inventoryapi::Access& inventory, const transport::Transports& transports,
                   const linelog::LineWriter& log)
    : inventoryHost(inventory.Host),
      gatewayPort(inventory.Port),
      inventory(inventoryapi::NewConfiguration(inventory, {.Transport = transports.For(inventory.Host)})),
      log(log) {}

Result<APIAccessInfo> Resolver::ResolveAPI(const Context& ctx, std::string_view apiType, std::string_view id,
                                           const std::string& accessToken) const {
  if (apiType == "ardentix") {
    return ResolveArdentix(ctx, apiType, id, accessToken);
  }
  if (apiType == "ujrw-launcher" || apiType == "inventory") {
    return ResolveProxy(apiType, accessToken);
  }
  return answers::Get(ErrorID::UnknownAPITypeError, {apiType});
}

Result<APIAccessInfo> Resolver::ResolveArdentix(const Context& ctx, std::string_view apiType, std::string_view id,
                                                const std::string& accessToken) const {
  // Another host only leads to a warning, and the request is made all the same.
  if (inventoryHost != transport::LocalHost) {
    log.Print(linelog::Level::Warn, "%s is not %s: the default transport is used.", inventoryHost,
              transport::LocalHost);
  }
  const auto found =
      inventory.InternalInventoryV1ArdentixsIdGet(ctx.With(restclient::ContextAccessToken, accessToken), id);
  if (found) {
    return APIAccessInfo{.URL = found->Value.Url, .AuthHeaders = {{"Authorization", "Bearer " + accessToken}}};
  }
  const auto* answer = found.Err().As<restclient::GenericOpenAPIError>();
  // A failure without an HTTP answer counts as status 0 and so ends in the default case, as a 500
  // does.
  switch (answer != nullptr ? answer->StatusCode : 0) {
    case http::StatusUnauthorized:
      return answers::Get(ErrorID::InvalidAccessTokenError);
    case http::StatusNotFound:
      return answers::Get(ErrorID::APIInstanceNotFoundError, {apiType, id});
    default:
      return answers::Get(ErrorID::ArdentixInventoryAccessError, {found.Err()});
  }
}

APIAccessInfo Resolver::ResolveProxy(std::string_view apiType, const std::string& accessToken) const {
  return {.URL = text::Concat(addresses::GatewayURL(transport::LocalHost, gatewayPort), "/", apiType, "/v1"),
          .AuthHeaders = {{"X-Access-Token", accessToken}}};
}

}  // namespace lumeris::resolver
