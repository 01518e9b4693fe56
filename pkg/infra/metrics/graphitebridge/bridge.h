#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>

#include "base/context/context.h"
#include "base/prom/registry.h"

namespace lumeris::net {
class Conn;
}
namespace lumeris::tasks {
class Clock;
}

/// Pushes a metrics registry to a Graphite server, in its plaintext protocol: "path value seconds" on a line.
namespace lumeris::graphitebridge {

/// What a push does when gathering yields nothing.
enum class HandlerErrorHandling {
  ContinueOnError,  ///< Says so in the log, and connects all the same.
  AbortOnError,     ///< Ends without connecting.
};

/// Takes the values of one message: a text, and the error that it is about.
using Println = std::function<void(std::span<const text::Arg> values)>;

struct Config {
  std::string URL;                           ///< host:port.
  std::string Prefix;                        ///< Stands before every path, with no separator of its own.
  Duration Interval{};                       ///< 15 seconds unless it is positive.
  Duration Timeout{};                        ///< For connecting, and for each line. 15 seconds unless it is positive.
  const prom::Registry* Gatherer = nullptr;  ///< Must outlive the bridge. Null: the default registry.
  Println Logger;                            ///< Optional.
  HandlerErrorHandling ErrorHandling = HandlerErrorHandling::ContinueOnError;
  bool CountersAsDelta = false;  ///< Counters, and the counts of summaries, as their growth since they were last sent.
};

/// For one task at a time.
class Bridge {
 public:
  /// Pushes at every interval, the first time after one, until the context ends. Failures go to the logger.
  void Run(const Context& ctx);

  /// Sends the samples as they are now, over a connection of its own.
  Result<> Push(const Context& ctx);

 private:
  friend Result<Bridge> NewBridge(Config config, tasks::Clock& clock);

  /// A sample's name and labels. Its path would not do: different labels can be sanitised to the same one.
  using SeriesKey = std::pair<std::string, decltype(prom::Sample::Labels)>;

  Bridge(Config config, tasks::Clock& clock) : config(std::move(config)), clock(clock) {}

  Result<> Send(const Context& ctx, net::Conn& conn, const prom::Sample& sample, prom::Type type, int64_t unixSeconds);
  void Log(std::string_view message, const text::Arg& error) const;

  Config config;
  tasks::Clock& clock;
  std::map<SeriesKey, double> lastValue;
};

/// Fails without a URL.
Result<Bridge> NewBridge(Config config, tasks::Clock& clock);

}  // namespace lumeris::graphitebridge
