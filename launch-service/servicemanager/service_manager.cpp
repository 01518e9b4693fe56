#include "launch-service/servicemanager/service_manager.h"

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
  return RunInForeground(service);
}

}  // namespace lumeris::servicemanager
