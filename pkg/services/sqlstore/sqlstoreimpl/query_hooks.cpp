/*
 * Instruments database statements by registering a second driver that behaves like the plain one
 * but carries hooks. Before a statement the hooks put the start time into its context; afterwards,
 * on success or error, they take it out and feed the histogram, the request's call counter, a
 * trace span and the debug log. The driver is registered with the SQL layer and with the ORM,
 * because each looks the name up for itself.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/query_hooks.h"

#include "base/sql/registry.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "brelko/registry.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/log/request_counters.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore {
namespace {

constexpr std::string_view Succeeded = "success";
constexpr std::string_view Failed = "error";

// Links Before to After and OnError. The start lies in the statement's context, not in the
// wrapper, which concurrent statements share.
constexpr ContextKey<Instant> StatementStartKey;

class DatabaseQueryWrapper final : public sql::Hooks {
 public:
  // Keeps references, and the registered driver holds the wrapper, so all three must live as long
  // as statements can run.
  DatabaseQueryWrapper(tracing::Tracer& tracer, prom::HistogramVec& durations, tasks::Clock& clock)
      : tracer(tracer), durations(durations), clock(clock) {}

  Context Before(const Context& ctx, std::string_view, sql::Args) override {
    // A monotonic reading, so setting the system clock does not distort durations. The caller must
    // pass the returned context on.
    return ctx.With(StatementStartKey, clock.Monotonic());
  }

  void After(const Context& ctx, std::string_view text, sql::Args) override { Instrument(ctx, text, std::nullopt); }

  // Hands the error back unchanged; the hook observes failures and does not hide them.
  Error OnError(const Context& ctx, const Error& error, std::string_view text, sql::Args) override {
    Instrument(ctx, text, error);
    return error;
  }

 private:
  void Instrument(const Context& ctx, std::string_view text, const std::optional<Error>& error) {
    // Dereferenced without a check: the context must descend from the one that Before returned.
    const Duration elapsed = clock.Since(*ctx.Value(StatementStartKey));
    const std::string_view status = error ? Failed : Succeeded;
    Observe(ctx, status, elapsed);
    log::IncDBCallCounter(ctx);

    // The span only marks the statement in its trace; how long it ran is in the histogram.
    const tracing::ScopedSpan span = tracer.Start(ctx, "database query");
    std::vector<std::string_view> keys{"query", "status"};
    std::vector<tracing::EventValue> values{{std::string(text)}, {std::string(status)}};
    // Keys and values match by position, so both lists grow together.
    if (error) {
      keys.emplace_back("error");
      values.push_back({std::string(error->Text())});
    }
    span->AddEvents(keys, values);

    logger.FromContext(ctx).Debug("query finished", "status", status, "elapsed time", elapsed, "sql", text, "error",
                                  error);
  }

  void Observe(const Context& ctx, std::string_view status, Duration elapsed) {
    prom::Histogram& histogram = durations.With({status});
    const double seconds = std::chrono::duration<double>(elapsed).count();
    // With a trace id the observation carries an exemplar that leads from the histogram to that
    // trace; without one it is counted plainly.
    if (const std::string traceID = tracing::TraceIDFromContext(ctx, true); !traceID.empty()) {
      histogram.ObserveWithExemplar(seconds, {{"traceID", traceID}});
    } else {
      histogram.Observe(seconds);
    }
  }

  tracing::Tracer& tracer;
  prom::HistogramVec& durations;
  tasks::Clock& clock;
  const log::Logger logger = log::New("sqlstore.metrics");
};

/// Gives the hooked name the ORM dialect of the plain one.
class DatabaseQueryWrapperDriver final : public brelko::Driver {
 public:
  explicit DatabaseQueryWrapperDriver(std::string_view dbType) : dbType(dbType) {}

  Result<brelko::Uri> Parse(std::string_view driverName, std::string_view dataSourceName) const override {
    // Looked up at each parse by the plain type, since the ORM knows no dialect for the hooked
    // name.
    const brelko::Driver* plain = brelko::QueryDriver(dbType);
    if (plain == nullptr) {
      return errors::Format("could not find driver with name %s", dbType);
    }
    return plain->Parse(driverName, dataSourceName);
  }

 private:
  const std::string dbType;
};

}  // namespace

prom::HistogramVec& AddQueryDurationHistogram(prom::Registry& registry) {
  // Ten bounds, each four times the last: 10, 40, 160 microseconds and so on up to 0.00001 * 4^9,
  // about 2.6 seconds.
  auto& durations = registry.AddVec<prom::Histogram>({.Namespace = "zephrin",
                                                      .Name = "database_queries_duration_seconds",
                                                      .Help = "Database query histogram",
                                                      .Buckets = prom::ExponentialBuckets(0.00001, 4, 10)},
                                                     {"status"});
  // Asking for a label value creates its series, so both show at zero before the first statement.
  durations.With({Succeeded});
  durations.With({Failed});
  return durations;
}

std::string WrapDatabaseDriverWithHooks(std::string_view dbType, tracing::Tracer& tracer, prom::HistogramVec& durations,
                                        tasks::Clock& clock) {
  if (dbType != migrator::SQLite && dbType != migrator::MySQL && dbType != migrator::Postgres) {
    return std::string(dbType);
  }
  const std::string name = text::Concat(dbType, migrator::HookedDriverSuffix);
  // Works on a copy of the registered entry, so the plain driver stays available without hooks.
  sql::RegisteredDriver hooked = MUST(sql::FindDriver(dbType));
  hooked.Hooks = std::make_shared<DatabaseQueryWrapper>(tracer, durations, clock);
  sql::RegisterDriver(name, std::move(hooked));
  brelko::RegisterDriver(name, std::make_unique<DatabaseQueryWrapperDriver>(dbType));
  return name;
}

}  // namespace lumeris::sqlstore
