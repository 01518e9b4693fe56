#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct KerberosRealm {
  std::string Id;
  std::string Realm;
  std::vector<std::string> Kdcs;
};
RECORD(KerberosRealm);

struct KerberosConnectoinSetting {
  bool DnsLookupKdc = false;
  int32_t Clockskew = 0;
};
RECORD(KerberosConnectoinSetting);

/// Kerberos realms, and how the server connects to them.
class KerberosApiService {
 public:
  explicit KerberosApiService(const restclient::APIClient& client) : client(client) {}

  Result<http::Response> CreateKerberosRealm(const Context& ctx, const KerberosRealm& kerberosRealm) const;
  Result<http::Response> DeleteKerberosRealm(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<KerberosConnectoinSetting>> GetKerberosConnectionSetting(const Context& ctx) const;
  Result<restclient::Answer<KerberosRealm>> GetKerberosRealm(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<KerberosRealm>>> ListKerberosRealms(const Context& ctx) const;
  Result<http::Response> UpdateKerberosConnectionSetting(
      const Context& ctx, const KerberosConnectoinSetting& kerberosConnectoinSetting) const;
  Result<http::Response> UpdateKerberosRealm(const Context& ctx, std::string_view id,
                                             const KerberosRealm& kerberosRealm) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
