#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::http::multipart {
class Writer;
}
namespace lumeris::simplejson {
class Json;
}

namespace lumeris::alerting {

/// What the form for Pushover asks for besides its secrets, for both kinds of alerting.
struct PushoverSettings {
  static Result<PushoverSettings> Read(const simplejson::Json& settings);

  /// Writes the fields that go with the priority of a message.
  Result<> WritePriority(http::multipart::Writer& form, bool isFiring) const;

  int64_t AlertingPriority = 0;
  int64_t OKPriority = 0;
  int64_t Retry = 0;  ///< The seconds between repetitions of an emergency, and those until they end.
  int64_t Expire = 0;
  std::string Device;  ///< All of the user's when empty.
  std::string AlertingSound;
  std::string OKSound;
  bool Upload = true;
};

}  // namespace lumeris::alerting
