#include "admin-tools/vorathvtrautogen/api_certificates.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(KeySettings, FIELD(LastRunDate, .json = "lastRunDate,omitempty"),
         FIELD(Interval, .json = "interval,omitempty"), FIELD(Warning, .json = "warning,omitempty"));

DESCRIBE(Interval, FIELD(Interval, .json = "interval,omitempty"));

Result<restclient::Answer<KeySettings>> CertificatesApiService::GetKeySettings(const Context& ctx) const {
  return client.Call<KeySettings>(ctx, {"GET", "/certificate/v1/key-setting", {400, 500}});
}

Result<http::Response> CertificatesApiService::SetIntervalToUpdateKeys(const Context& ctx,
                                                                       const Interval& interval) const {
  return client.Call(ctx, {"PUT", "/certificate/v1/key-setting/update-interval", {400, 500}}, {.Body = interval});
}

Result<http::Response> CertificatesApiService::UpdateKeys(const Context& ctx) const {
  return client.Call(ctx, {"PUT", "/certificate/v1/key-setting"});
}

}  // namespace lumeris::vorathvtrautogen
