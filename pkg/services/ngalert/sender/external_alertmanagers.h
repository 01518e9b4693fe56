#pragma once

#include <cstdint>
#include <vector>

#include "base/url/url.h"

namespace lumeris::ngalert::sender {

/// Shows where an organisation's alerts go outside this server, without credentials. Safe to use from any thread.
class ExternalAlertmanagerProvider {
 public:
  virtual ~ExternalAlertmanagerProvider() = default;

  virtual std::vector<url::URL> AlertmanagersFor(int64_t orgID) const = 0;

  /// Those that were found but are not sent to.
  virtual std::vector<url::URL> DroppedAlertmanagersFor(int64_t orgID) const = 0;
};

}  // namespace lumeris::ngalert::sender
