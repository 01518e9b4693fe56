/*
 * Offers two views of the server: a fixed version record, and an open map from key to JSON value.
 */
#pragma once

#include <map>
#include <string>

#include "base/json/value.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct VersionInformation {
  std::string Version;
  std::string Build;
  // Vendor and Domain are numbers, whatever their names suggest, and a zero may just mean that the
  // key was absent.
  int32_t Vendor = 0;
  int32_t Domain = 0;
};
RECORD(VersionInformation);

/// Versions and the state of the system.
class SystemInformationApiService {
 public:
  explicit SystemInformationApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<std::map<std::string, json::Value>>> GetSystemInformation(const Context& ctx) const;
  Result<restclient::Answer<VersionInformation>> GetVersionInformation(const Context& ctx) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
