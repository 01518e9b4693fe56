#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"

namespace lumeris::ngalert::channels {

/// What all kinds of contact points have in common.
class Base : public NotificationChannel {
 public:
  bool SendResolved() const final { return !disableResolveMessage; }

 protected:
  /// The logger is that of the kind, "alerting.notifier.webhook", and says which contact point it is.
  Base(const FactoryConfig& parts, std::string_view kind);

  const std::string name;
  /// Only for `Notify`: it is null in a contact point that is never notified.
  const std::shared_ptr<const Environment> environment;
  const log::Logger logger;

 private:
  const bool disableResolveMessage;
};

/// Several texts in one, separated by commas. Reading drops white space around them, and empty ones.
struct CommaSeparatedStrings : std::vector<std::string> {
  using vector::vector;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(CommaSeparatedStrings);

}  // namespace lumeris::ngalert::channels
