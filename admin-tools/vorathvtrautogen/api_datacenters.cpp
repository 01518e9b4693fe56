#include "admin-tools/vorathvtrautogen/api_datacenters.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(Datacenter, FIELD(Id, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Attributes, .json = "attributes,omitempty"));

Result<http::Response> DatacentersApiService::AssociateApplicationServiceToDatacenter(
    const Context& ctx, std::string_view id, std::string_view applicationServiceId) const {
  return client.Call(ctx, {"PUT", "/app/v1/datacenters/{id}/application-services/{application-service-id}", {400, 500}},
                     {.Path = {id, applicationServiceId}});
}

Result<http::Response> DatacentersApiService::CreateDatacenter(const Context& ctx, const Datacenter& datacenter) const {
  return client.Call(ctx, {"POST", "/app/v1/datacenters", {400, 409, 500}}, {.Body = datacenter});
}

Result<http::Response> DatacentersApiService::DeleteDatacenter(const Context& ctx, std::string_view id) const {
  return client.Call(ctx, {"DELETE", "/app/v1/datacenters/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<Datacenter>> DatacentersApiService::GetDatacenter(const Context& ctx,
                                                                            std::string_view id) const {
  return client.Call<Datacenter>(ctx, {"GET", "/app/v1/datacenters/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<ApplicationService>>>
DatacentersApiService::ListApplicationServicesAssociatedToDatacenter(const Context& ctx, std::string_view id) const {
  return client.Call<std::vector<ApplicationService>>(ctx, {"GET", "/app/v1/datacenters/{id}/application-services"},
                                                      {.Path = {id}});
}

Result<restclient::Answer<std::vector<Datacenter>>> DatacentersApiService::ListDatacenters(const Context& ctx) const {
  return client.Call<std::vector<Datacenter>>(ctx, {"GET", "/app/v1/datacenters"});
}

Result<http::Response> DatacentersApiService::UnassociateApplicationServiceFromDatacenter(
    const Context& ctx, std::string_view id, std::string_view applicationServiceId) const {
  return client.Call(ctx, {"DELETE", "/app/v1/datacenters/{id}/application-services/{application-service-id}"},
                     {.Path = {id, applicationServiceId}});
}

Result<http::Response> DatacentersApiService::UpdateDatacenter(const Context& ctx, std::string_view id,
                                                               const Datacenter& datacenter) const {
  return client.Call(ctx, {"PUT", "/app/v1/datacenters/{id}", {400, 500}}, {.Path = {id}, .Body = datacenter});
}

}  // namespace lumeris::vorathvtrautogen
