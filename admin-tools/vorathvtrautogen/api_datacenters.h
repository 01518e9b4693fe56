#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "admin-tools/vorathvtrautogen/api_application_services.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct Datacenter {
  std::string Id;
  std::string Name;
  std::string Description;
  std::map<std::string, std::string> Attributes;
};
RECORD(Datacenter);

/// Data centres, and the application services that are tied to them.
class DatacentersApiService {
 public:
  explicit DatacentersApiService(const restclient::APIClient& client) : client(client) {}

  Result<http::Response> AssociateApplicationServiceToDatacenter(const Context& ctx, std::string_view id,
                                                                 std::string_view applicationServiceId) const;
  Result<http::Response> CreateDatacenter(const Context& ctx, const Datacenter& datacenter) const;
  Result<http::Response> DeleteDatacenter(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<Datacenter>> GetDatacenter(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<ApplicationService>>> ListApplicationServicesAssociatedToDatacenter(
      const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<Datacenter>>> ListDatacenters(const Context& ctx) const;
  Result<http::Response> UnassociateApplicationServiceFromDatacenter(const Context& ctx, std::string_view id,
                                                                     std::string_view applicationServiceId) const;
  Result<http::Response> UpdateDatacenter(const Context& ctx, std::string_view id, const Datacenter& datacenter) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
