#include "launch-service/servicemanager/service_manager.h"

#include <csignal>

#include "launch-service/servicemanager/foreground.h"

namespace lumeris::servicemanager {
namespace {

constexpr errors::Named ErrNoManager{"this system has no service manager"};

}  // namespace

Result<linelog::Report> OpenEvents(std::string_view) {
  return EventsToStandardError();
}

Result<> Control(const Service&, Verb) {
  return ErrNoManager;
}

Result<Status> QueryStatus(const Service&) {
  return ErrNoManager;
}

Result<> Run(const Service& service) {
  std::signal(SIGPIPE, SIG_IGN);  // The service goes on when nobody reads its standard error any more.
  return RunInForeground(service);
}

}  // namespace lumeris::servicemanager
