#include "admin-tools/vorathvtrautogen/api_kerberos.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(KerberosRealm, FIELD(Id, .json = "id,omitempty"), FIELD(Realm, .json = "realm,omitempty"),
         FIELD(Kdcs, .json = "kdcs,omitempty"));

DESCRIBE(KerberosConnectoinSetting, FIELD(DnsLookupKdc, .json = "dnsLookupKdc,omitempty"),
         FIELD(Clockskew, .json = "clockskew,omitempty"));

Result<http::Response> KerberosApiService::CreateKerberosRealm(const Context& ctx,
                                                               const KerberosRealm& kerberosRealm) const {
  return client.Call(ctx, {"POST", "/security/v1/kerberos-realm", {400, 409, 500}}, {.Body = kerberosRealm});
}

Result<http::Response> KerberosApiService::DeleteKerberosRealm(const Context& ctx, std::string_view id) const {
  return client.Call(ctx, {"DELETE", "/security/v1/kerberos-realm/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<KerberosConnectoinSetting>> KerberosApiService::GetKerberosConnectionSetting(
    const Context& ctx) const {
  return client.Call<KerberosConnectoinSetting>(ctx, {"GET", "/security/v1/kerberos-connection-settings"});
}

Result<restclient::Answer<KerberosRealm>> KerberosApiService::GetKerberosRealm(const Context& ctx,
                                                                               std::string_view id) const {
  return client.Call<KerberosRealm>(ctx, {"GET", "/security/v1/kerberos-realm/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<KerberosRealm>>> KerberosApiService::ListKerberosRealms(
    const Context& ctx) const {
  return client.Call<std::vector<KerberosRealm>>(ctx, {"GET", "/security/v1/kerberos-realm", {400, 500}});
}

Result<http::Response> KerberosApiService::UpdateKerberosConnectionSetting(
    const Context& ctx, const KerberosConnectoinSetting& kerberosConnectoinSetting) const {
  return client.Call(ctx, {"PUT", "/security/v1/kerberos-connection-settings", {400, 500}},
                     {.Body = kerberosConnectoinSetting});
}

Result<http::Response> KerberosApiService::UpdateKerberosRealm(const Context& ctx, std::string_view id,
                                                               const KerberosRealm& kerberosRealm) const {
  return client.Call(ctx, {"PUT", "/security/v1/kerberos-realm/{id}", {400, 500}},
                     {.Path = {id}, .Body = kerberosRealm});
}

}  // namespace lumeris::vorathvtrautogen
