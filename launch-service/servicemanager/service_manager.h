#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "suite/linelog/line_writer.h"

/// How the system runs programs in the background, and what they tell its administrators. Linux has nothing of the kind
/// here: there a service runs in the foreground, its events go to standard error, and every verb fails.
namespace lumeris::servicemanager {

struct Service {
  std::string Name;  ///< Also the source of its events.
  std::string DisplayName;
  std::string Description;

  /// Must return soon. The service counts as running from then on.
  std::function<Result<>(const linelog::Report& events)> Start;
  /// Waits until a service that is not run by the manager ends by itself.
  std::function<void()> Wait;
  /// The process ends right after it.
  std::function<void(const linelog::Report& events)> Stop;
};

enum class Status { Unknown, Running, Stopped };

/// The system's log of events, for entries of the levels Info and Error.
Result<linelog::Report> OpenEvents(std::string_view source);

enum class Verb { Install, Uninstall, Start, Stop, Restart };

/// An installed service is this very program without arguments, and starts only when it is asked to. Stopping waits
/// until the service has stopped.
Result<> Control(const Service& service, Verb verb);

Result<Status> QueryStatus(const Service& service);

/// Runs the service until the manager stops it or, when somebody else has started the process, until it ends by itself.
/// On Linux it fails when the service can't start, on Windows never.
Result<> Run(const Service& service);

}  // namespace lumeris::servicemanager
