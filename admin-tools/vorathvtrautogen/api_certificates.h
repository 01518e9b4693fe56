#pragma once

#include <string>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct KeySettings {
  std::string LastRunDate;
  int32_t Interval = 0;
  int32_t Warning = 0;
};
RECORD(KeySettings);

struct Interval {
  int32_t Interval = 0;
};
RECORD(Interval);

/// The server's keys and their renewal.
class CertificatesApiService {
 public:
  explicit CertificatesApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<KeySettings>> GetKeySettings(const Context& ctx) const;
  Result<http::Response> SetIntervalToUpdateKeys(const Context& ctx, const Interval& interval) const;
  Result<http::Response> UpdateKeys(const Context& ctx) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
