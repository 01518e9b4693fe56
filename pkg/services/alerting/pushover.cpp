/*
 * Reads the Pushover settings from a channel's JSON and writes the priority fields of a message to
 * a multipart form. Other fields, such as the sounds and the device, are only read here.
 */
#include "pkg/services/alerting/pushover.h"

#include "base/http/multipart/writer.h"
#include "base/text/numbers.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::alerting {
namespace {

constexpr int64_t EmergencyPriority = 2;

}  // namespace

Result<PushoverSettings> PushoverSettings::Read(const simplejson::Json& settings) {
  // Retry and Expire are parsed without a way to fail, unlike the priorities below, where a text
  // such as "high" makes the whole read fail. A missing priority counts as 0.
  PushoverSettings read{.Retry = text::ParseIntClamped(settings.Get("retry").MustString()),
                        .Expire = text::ParseIntClamped(settings.Get("expire").MustString()),
                        .Device = settings.Get("device").MustString(),
                        .AlertingSound = settings.Get("sound").MustString(),
                        .OKSound = settings.Get("okSound").MustString(),
                        .Upload = settings.Get("uploadImage").MustBool(true)};
  read.AlertingPriority = TRY_OR(text::ParseInt(settings.Get("priority").MustString("0")),
                                 errors::Format("failed to convert alerting priority to integer: %w", error));
  read.OKPriority = TRY_OR(text::ParseInt(settings.Get("okPriority").MustString("0")),
                           errors::Format("failed to convert OK priority to integer: %w", error));
  return read;
}

// Only an emergency carries the repetition fields. With an alerting priority of 2 and an OK
// priority of 0, a firing message gets priority, retry and expire, and the recovery only
// priority=0.
Result<> PushoverSettings::WritePriority(http::multipart::Writer& form, bool isFiring) const {
  const int64_t priority = isFiring ? AlertingPriority : OKPriority;
  TRY(form.WriteField("priority", std::to_string(priority)));
  if (priority == EmergencyPriority) {
    TRY(form.WriteField("retry", std::to_string(Retry)));
    TRY(form.WriteField("expire", std::to_string(Expire)));
  }
  return {};
}

}  // namespace lumeris::alerting
