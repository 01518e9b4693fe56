#pragma once

#include <functional>
#include <initializer_list>
#include <memory>

#include "base/context/context.h"
#include "base/logging/logger.h"
#include "pkg/infra/log/pairs.h"

/// The server's log. A component asks for its logger once and keeps it:
///
///   log::Logger logger = log::New("sqlstore");
///   logger.Info("Connecting to DB", "dbtype", type);
///   logger.FromContext(ctx).Error("Query failed", "error", error);
///
/// Loggers may be made at any time, also before `main`. Until the outputs are configured their records are dropped.
namespace lumeris::log {

using logging::Level;

struct Source;

/// A handle on a named logger, with the pairs that its makers added. Cheap to copy, safe to use from any thread, and
/// without a lock on the way to the outputs.
///
/// A record holds, in this order: "logger" and the pairs of the named logger, the pairs of its children from the
/// outermost inwards, "t", "level", "msg", the pairs of the call, and suffix pairs.
class Logger final : public logging::Logger {
 public:
  /// The root logger, which has no name.
  Logger();

  /// A child whose records carry further pairs.
  template <class... Values>
  Logger New(const Values&... pairs) const {
    return Derive(Pairs::Of(pairs...), {});
  }

  /// A child whose records end with further pairs.
  template <class... Values>
  [[nodiscard]] Logger WithSuffix(const Values&... pairs) const {
    return Derive({}, Pairs::Of(pairs...));
  }

  /// A child with what the contextual providers find in `ctx`, such as the trace id.
  Logger FromContext(const Context& ctx) const;

  /// An error that the operator must see, such as the reason for an exit: while no output is configured it goes to
  /// standard error.
  template <class... Values>
  void Report(std::string_view message, const Values&... pairs) const {
    static_assert(sizeof...(pairs) % 2 == 0, "every key needs a value");
    ReportList(message, std::initializer_list<text::Arg>{text::Arg(pairs)...});
  }

  /// Writes the pairs as they are, after "t", and returns the first failure of an output. A last key without a value
  /// gets "(MISSING)". Unless one of the values is a `Level`, the record passes every filter.
  Result<> Log(std::span<const text::Arg> pairs) const;
  using logging::Logger::Log;

  bool Enabled(Level level) const override;
  void Write(Level level, std::string_view message, std::span<const text::Arg> pairs) const override;

 private:
  friend Logger Named(std::string_view name, Pairs pairs);
  struct Addition;

  explicit Logger(const Source& source) : source(&source) {}

  Logger Derive(Pairs prefix, Pairs suffix) const;
  void ReportList(std::string_view message, std::span<const text::Arg> pairs) const;
  std::vector<text::Arg> Assemble(const text::Arg& time, std::initializer_list<text::Arg> head,
                                  std::span<const text::Arg> pairs) const;

  const Source* source;
  std::shared_ptr<const Addition> additions;
};

/// What `New` does once it has stored the pairs.
Logger Named(std::string_view name, Pairs pairs);

/// The logger of a lower-case, dotted name such as "sqlstore.brelko". The first call for a name fixes its pairs.
/// Names are kept for good: put what varies into a child.
template <class... Values>
Logger New(std::string_view name, const Values&... pairs) {
  return Named(name, Pairs::Of("logger", name, pairs...));
}

/// Finds in a context the pairs that records written under it should carry, if any.
using ContextualLogProviderFunc = std::function<Pairs(const Context&)>;

/// Adds a provider for `Logger::FromContext`, for the life of the process.
void RegisterContextualLogProvider(ContextualLogProviderFunc provider);

}  // namespace lumeris::log
