/*
 * Asks the server for its version and for an open-ended report on the system, with GETs that take
 * no parameters.
 */
#include "admin-tools/vorathvtrautogen/api_system_information.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(VersionInformation, FIELD(Version, .json = "version,omitempty"), FIELD(Build, .json = "build,omitempty"),
         FIELD(Vendor, .json = "vendor,omitempty"), FIELD(Domain, .json = "domain,omitempty"));

Result<restclient::Answer<std::map<std::string, json::Value>>> SystemInformationApiService::GetSystemInformation(
    const Context& ctx) const {
  // The values stay json::Value because their shape is not fixed here, so new keys need no change
  // to this code.
  return client.Call<std::map<std::string, json::Value>>(ctx, {"GET", "/system/v1/system-information"});
}

Result<restclient::Answer<VersionInformation>> SystemInformationApiService::GetVersionInformation(
    const Context& ctx) const {
  return client.Call<VersionInformation>(ctx, {"GET", "/system/v1/version"});
}

}  // namespace lumeris::vorathvtrautogen
