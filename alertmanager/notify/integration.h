#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "alertmanager/notify/notifier.h"

namespace lumeris::alertmanager::notify {

/// The latest attempt to send something.
struct Attempt {
  Time Start;  ///< The zero time before the first one.
  Duration Took{};
  std::optional<Error> Failure;
};

/// A notifier in its place among those of a receiver. Safe to use from any thread.
class Integration {
 public:
  /// `name` is that of its kind, and `index` its place, from 0.
  Integration(std::unique_ptr<notify::Notifier> notifier, std::string name, int index)
      : Notifier(std::move(notifier)), Name(std::move(name)), Index(index) {}

  /// "email[0]"
  std::string String() const;

  void Report(Attempt attempt);
  Attempt GetReport() const;

  const std::unique_ptr<notify::Notifier> Notifier;
  const std::string Name;
  const int Index;

 private:
  mutable std::mutex mutex;
  Attempt last;
};

struct Receiver {
  std::string Name;
  bool Active = false;  ///< Some route leads to it.
  std::vector<std::unique_ptr<Integration>> Integrations;
};

}  // namespace lumeris::alertmanager::notify
