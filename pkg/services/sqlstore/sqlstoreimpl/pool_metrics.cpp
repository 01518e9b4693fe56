/*
 * Turns a connection pool's statistics into metrics, under either of two naming schemes. One table
 * describes every figure once, with both names and a function that reads it. A collector picks its
 * scheme by a prefix and a pointer to the name field, then walks the table to describe the metrics
 * or to fill in their values. The two factory functions differ in that choice and in the labels.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/pool_metrics.h"

#include <utility>

#include "base/text/strings.h"

namespace lumeris::sqlstore {
namespace {

using prom::Type;
using sql::PoolStats;

struct Figure {
  std::string_view storeName;
  std::string_view genericName;
  Type type;
  // A plain function pointer, so that the table can be constexpr and Collect can treat all figures
  // alike.
  double (*read)(const PoolStats&);
  std::string_view help;
};

// Makes one function per member, all of the signature that Figure::read expects. A double holds
// counts exactly up to 2^53.
template <auto Member>
double Count(const PoolStats& stats) {
  return static_cast<double>(stats.*Member);
}

// Converts to fractional seconds: a wait of 1500 ms becomes 1.5.
double SecondsWaited(const PoolStats& stats) {
  return std::chrono::duration<double>(stats.WaitDuration).count();
}

// Describe and Collect both walk this table, so a figure added here appears in both under matching
// names and types.
constexpr Figure Figures[] = {
    {"max_open", "max_open_connections", Type::Gauge, Count<&PoolStats::MaxOpenConnections>,
     "Maximum number of open connections to the database"},
    {"open", "open_connections", Type::Gauge, Count<&PoolStats::OpenConnections>,
     "The number of established connections both in use and idle"},
    {"in_use", "in_use_connections", Type::Gauge, Count<&PoolStats::InUse>,
     "The number of connections currently in use"},
    {"idle", "idle_connections", Type::Gauge, Count<&PoolStats::Idle>, "The number of idle connections"},
    {"wait_count_total", "waits_total", Type::Counter, Count<&PoolStats::WaitCount>,
     "The total number of connections waited for"},
    {"wait_duration_seconds", "wait_seconds_total", Type::Counter, SecondsWaited,
     "The total time blocked waiting for a new connection"},
    {"max_idle_closed_total", "closed_by_idle_limit_total", Type::Counter, Count<&PoolStats::MaxIdleClosed>,
     "The total number of connections closed due to SetMaxIdleConns"},
    {"max_idle_closed_seconds", "closed_by_idle_time_total", Type::Counter, Count<&PoolStats::MaxIdleTimeClosed>,
     "The total number of connections closed due to SetConnMaxIdleTime"},
    {"max_lifetime_closed_total", "closed_by_lifetime_total", Type::Counter, Count<&PoolStats::MaxLifetimeClosed>,
     "The total number of connections closed due to SetConnMaxLifetime"},
};

class PoolCollector final : public prom::Collector {
 public:
  // The prefix is kept as a view, so its text must outlive the collector; the factories below pass
  // literals.
  PoolCollector(PoolStatsSource source, std::string_view prefix, std::string_view Figure::* name, prom::Labels labels)
      : source(std::move(source)), prefix(prefix), name(name), labels(std::move(labels)) {}

  std::vector<prom::Description> Describe() const override {
    std::vector<prom::Description> descriptions;
    for (const Figure& figure : Figures) {
      descriptions.push_back({NameOf(figure), std::string(figure.help), figure.type, labels});
    }
    return descriptions;
  }

  void Collect(std::vector<prom::Family>& families) const override {
    // Taken once, so that all figures of a scrape come from the same moment.
    const PoolStats stats = source();
    for (const Figure& figure : Figures) {
      const prom::Series series{.Labels = labels, .Value = figure.read(stats)};
      // Appends, and leaves families already in the list alone.
      families.push_back({NameOf(figure), std::string(figure.help), figure.type, {series}});
    }
  }

 private:
  // With the first scheme, "zephrin_database_conn_" and "max_open" give
  // zephrin_database_conn_max_open.
  std::string NameOf(const Figure& figure) const { return text::Concat(prefix, figure.*name); }

  const PoolStatsSource source;
  const std::string_view prefix;
  std::string_view Figure::* const name;
  const prom::Labels labels;
};

}  // namespace

std::shared_ptr<const prom::Collector> NewSQLStoreMetrics(PoolStatsSource source) {
  return std::make_shared<PoolCollector>(std::move(source), "zephrin_database_conn_", &Figure::storeName,
                                         prom::Labels());
}

// The name is copied into the label, so the caller's text need not outlive the call.
std::shared_ptr<const prom::Collector> NewGenericPoolCollector(PoolStatsSource source, std::string_view dbName) {
  return std::make_shared<PoolCollector>(std::move(source), "sql_pool_", &Figure::genericName,
                                         prom::Labels{{"db_name", std::string(dbName)}});
}

}  // namespace lumeris::sqlstore
