/*
 * Keeps the one table of sources and decides which outputs each of them writes to. Adding a name
 * and replacing the outputs both run under one mutex and end in Connect, which builds a fresh
 * route. Loggers read route and threshold from their source without that mutex. Routes and
 * replaced outputs are kept for good, since a record may still be passing through them.
 */
#include <algorithm>
#include <deque>
#include <mutex>

#include "pkg/infra/log/output.h"
#include "pkg/infra/log/source.h"

namespace lumeris::log {
namespace {

class Manager {
 public:
  /// Never destroyed: loggers are used from before `main` until the process is gone.
  static Manager& Instance() {
    static auto* manager = new Manager;
    return *manager;
  }

  const Source& Root() const { return root; }

  const Source& Named(std::string_view name, Pairs pairs) {
    std::scoped_lock lock(mutex);
    auto found = named.find(name);
    if (found == named.end()) {
      // Map nodes do not move, so the returned reference stays good after the lock is released and
      // more names are added.
      found = named.try_emplace(std::string(name), std::move(pairs)).first;
      Connect(found->second, name);
    }
    return found->second;
  }

  std::vector<FilteredOutput> Replace(std::vector<FilteredOutput> replacement) {
    std::scoped_lock lock(mutex);
    // From here on, replacement holds the old outputs.
    std::swap(outputs, replacement);
    for (const FilteredOutput& output : replacement) {
      retired.push_back(output.Target);
    }
    Connect(root, std::nullopt);
    for (auto& [name, source] : named) {
      Connect(source, name);
    }
    return replacement;
  }

 private:
  Manager() { Connect(root, std::nullopt); }

  void Connect(Source& source, std::optional<std::string_view> name) {
    Route& route = routes.emplace_back();
    int lowest = Source::Nothing;
    for (const FilteredOutput& output : outputs) {
      const auto filter = name ? output.Filters.find(*name) : output.Filters.end();
      const logging::Level threshold = filter != output.Filters.end() ? filter->second : output.Threshold;
      route.stops.push_back({output.Target.get(), threshold});
      lowest = std::min(lowest, static_cast<int>(threshold));
    }
    // The source is pointed at the route only once its stops are complete, because readers may
    // follow it at once.
    source.route = &route;
    source.threshold = lowest;
  }

  std::mutex mutex;
  Source root;
  std::map<std::string, Source, std::less<>> named;
  std::vector<FilteredOutput> outputs;
  std::vector<std::shared_ptr<Output>> retired;
  // Growing a deque at its end leaves the addresses of earlier routes valid.
  std::deque<Route> routes;
};

}  // namespace

const Source& RootSource() {
  return Manager::Instance().Root();
}

const Source& NamedSource(std::string_view name, Pairs pairs) {
  return Manager::Instance().Named(name, std::move(pairs));
}

std::vector<FilteredOutput> SetOutputs(std::vector<FilteredOutput> outputs) {
  return Manager::Instance().Replace(std::move(outputs));
}

std::optional<logging::Level> LevelOf(Record record) {
  for (size_t i = 1; i < record.size(); i += 2) {
    if (const auto* level = record[i].As<logging::Level>()) {
      return *level;
    }
  }
  return std::nullopt;
}

}  // namespace lumeris::log
