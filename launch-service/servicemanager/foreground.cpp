#include "launch-service/servicemanager/foreground.h"

namespace lumeris::servicemanager {

linelog::Report EventsToStandardError() {
  static linelog::StreamSink standardError(stderr);
  static const linelog::LineWriter events(standardError);
  return [](linelog::Level level, std::string_view text) { events.Write(level, text); };
}

Result<> RunInForeground(const Service& service) {
  const linelog::Report events = EventsToStandardError();
  TRY(service.Start(events));
  service.Wait();
  service.Stop(events);
  return {};
}

}  // namespace lumeris::servicemanager
