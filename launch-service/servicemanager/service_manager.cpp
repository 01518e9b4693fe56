#include "launch-service/servicemanager/service_manager.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::servicemanager {
namespace {

constexpr errors::Named ErrNoManager{"this system has no service manager"};

}  // namespace

Result<linelog::Report> OpenEventLog(std::string_view) {
  static linelog::StreamSink standardError(stderr);
  static const linelog::LineWriter events(standardError);
  return linelog::Report([](linelog::Level level, std::string_view text) { events.Write(level, text); });
}

Result<> Control(const Service& service, std::string_view verb) {
  constexpr std::string_view Verbs[] = {"install", "uninstall", "start", "stop", "restart"};
  const std::string reason =
      std::ranges::count(Verbs, verb) > 0 ? std::string(ErrNoManager.Text) : text::Concat("Unknown action ", verb);
  return errors::Format("Failed to %s %s: %s", verb, service.DisplayName, reason);
}

Result<Status> QueryStatus(const Service&) {
  return ErrNoManager;
}

void Run(const Service& service) {
  const linelog::Report events = MUST(OpenEventLog(service.Name));
  if (service.Start(events)) {
    service.Wait();
    service.Stop(events);
  }
}

}  // namespace lumeris::servicemanager
