#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "suite/restclient/client.h"

/// The inventory's REST API: the records that both sides exchange, and the client of its internal half.
namespace lumeris::inventoryapi {

struct DataCenter {
  std::string Id;
  std::string DisplayName;
  double Latitude = 0;
  double Longitude = 0;
};
RECORD(DataCenter);

struct Ardentix {
  DataCenter Datacenter;  ///< Empty for a server that is tied to none.
  std::string Id;
  std::string DisplayName;
  std::string Url;
};
RECORD(Ardentix);

struct ElementManager {
  std::string Id;
  std::string Name;
  std::map<std::string, std::string> Attributes;
  std::string LoginScreenUri;
};
RECORD(ElementManager);

/// Where the internal API is, as the variables QZT_QJ_INVENTORY_ACCESS_* say.
struct Access {
  std::string_view Protocol;
  std::string_view Host;
  std::string_view Port;
  std::string_view ContextPath;  ///< Empty, or beginning with "/".
};

/// The settings of a client of the internal API. Without `XML`, which the inventory never sends.
restclient::Configuration NewConfiguration(const Access& access, http::Client via);

/// Calls carry the access token of their context (`restclient::ContextAccessToken`).
class DefaultApiService {
 public:
  explicit DefaultApiService(restclient::Configuration configuration) : client(std::move(configuration)) {}

  Result<restclient::Answer<std::vector<Ardentix>>> InternalInventoryV1ArdentixsGet(const Context& ctx) const;
  Result<restclient::Answer<Ardentix>> InternalInventoryV1ArdentixsIdGet(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<ElementManager>>> InternalInventoryV1ElementmanagersGet(
      const Context& ctx) const;

 private:
  const restclient::APIClient client;
};

}  // namespace lumeris::inventoryapi
