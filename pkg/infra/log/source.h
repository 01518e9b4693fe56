#pragma once

// Internal: what connects loggers to the outputs.

#include <atomic>
#include <string>
#include <vector>

#include "pkg/infra/log/output.h"
#include "pkg/infra/log/pairs.h"

namespace lumeris::log {

/// Where the records of one name go under one configuration.
struct Route {
  struct Stop {
    Output* output;
    logging::Level threshold;
  };

  std::vector<Stop> stops;
};

/// The root logger or a named one, which its handles and their children share. It lives as long as the process, and so
/// does every route that it has had, which is what lets records pass without a lock.
struct Source {
  static constexpr int Nothing = static_cast<int>(logging::Level::Error) + 1;

  explicit Source(Pairs pairs = {}) : pairs(std::move(pairs)) {}

  const Pairs pairs;
  std::atomic<const Route*> route = nullptr;
  /// The lowest level that any output takes.
  std::atomic<int> threshold = Nothing;
};

const Source& RootSource();

/// The source of that name; `pairs` count if it is new.
const Source& NamedSource(std::string_view name, Pairs pairs);

}  // namespace lumeris::log
