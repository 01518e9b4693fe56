/*
 * Builds records and hands them to the outputs of a logger's source. Each child points to an
 * immutable link that holds its own pairs and its parent's link, so copies share the chain.
 * Assemble walks that chain to put the record together, and Deliver sends it along the source's
 * current route. Contextual providers sit in a global list, and FromContext turns what they find
 * into further children.
 */
#include "pkg/infra/log/log.h"

#include <atomic>

#include "base/tasks/clock.h"
#include "base/time/time.h"
#include "pkg/infra/log/source.h"
#include "pkg/infra/log/stream_output.h"

namespace lumeris::log {
namespace {

constexpr errors::Named ErrMissingValue{"(MISSING)"};

/// The contextual providers, newest first: a list that only grows at its head can be read without a lock.
struct Provider {
  ContextualLogProviderFunc find;
  const Provider* earlier;
};

// Constant initialization lets providers register from static initializers, in whatever order
// these run.
constinit std::atomic<const Provider*> newestProvider = nullptr;

void Append(std::vector<text::Arg>& record, std::span<const text::Arg> pairs) {
  record.insert(record.end(), pairs.begin(), pairs.end());
  // Completing each piece by itself keeps the record even, so the next piece begins with a key.
  if (pairs.size() % 2 != 0) {
    record.emplace_back(ErrMissingValue);
  }
}

Result<> Deliver(const Route& route, Record record, std::optional<Level> level) {
  for (const Route::Stop& stop : route.stops) {
    if (!level || *level >= stop.threshold) {
      TRY(stop.output->Log(record));
    }
  }
  return {};
}

void GatherPairs(const Provider* provider, const Context& ctx, std::vector<Pairs>& found) {
  if (provider == nullptr) {
    return;
  }
  // Earlier providers go first, so pairs appear in the order of registration although the list
  // begins with the newest.
  GatherPairs(provider->earlier, ctx, found);
  if (Pairs pairs = provider->find(ctx); !pairs.List().empty()) {
    found.push_back(std::move(pairs));
  }
}

}  // namespace

/// What one child adds to the records of its parent.
struct Logger::Addition {
  std::shared_ptr<const Addition> parent;
  Pairs prefix;
  Pairs suffix;

  void AppendPrefixes(std::vector<text::Arg>& record) const {
    if (parent) {
      parent->AppendPrefixes(record);
    }
    Append(record, prefix.List());
  }
};

Logger::Logger() : source(&RootSource()) {}

Logger Named(std::string_view name, Pairs pairs) {
  return Logger(NamedSource(name, std::move(pairs)));
}

Logger Logger::Derive(Pairs prefix, Pairs suffix) const {
  Logger child(*source);
  child.additions = std::make_shared<const Addition>(Addition{additions, std::move(prefix), std::move(suffix)});
  return child;
}

Logger Logger::FromContext(const Context& ctx) const {
  std::vector<Pairs> found;
  GatherPairs(newestProvider, ctx, found);
  Logger enriched = *this;
  for (Pairs& pairs : found) {
    enriched = enriched.Derive(std::move(pairs), {});
  }
  return enriched;
}

void RegisterContextualLogProvider(ContextualLogProviderFunc provider) {
  auto* added = new Provider{std::move(provider), newestProvider};
  // A failed exchange stores the current head in earlier, so the loop needs no body. The node is
  // complete before readers can reach it, and it is never freed, because they hold no lock.
  while (!newestProvider.compare_exchange_weak(added->earlier, added)) {
  }
}

std::vector<text::Arg> Logger::Assemble(const text::Arg& time, std::initializer_list<text::Arg> head,
                                        std::span<const text::Arg> pairs) const {
  constexpr size_t UsualExtras = 24;
  std::vector<text::Arg> record;
  record.reserve(pairs.size() + UsualExtras);
  Append(record, source->pairs.List());
  if (additions) {
    additions->AppendPrefixes(record);
  }
  record.insert(record.end(), {"t", time});
  Append(record, head);
  Append(record, pairs);
  // Runs from the innermost child outwards, against the order of the prefixes: WithSuffix("x",
  // 1).WithSuffix("y", 2) ends in y=2 x=1.
  for (const Addition* addition = additions.get(); addition != nullptr; addition = addition->parent.get()) {
    Append(record, addition->suffix.List());
  }
  return record;
}

bool Logger::Enabled(Level level) const {
  // While outputs are being replaced, the threshold may be out of step with the route; Deliver
  // compares the level with each stop again.
  return static_cast<int>(level) >= source->threshold.load(std::memory_order_relaxed);
}

void Logger::Write(Level level, std::string_view message, std::span<const text::Arg> pairs) const {
  const Time now = tasks::Clock::System().Now();
  Deliver(*source->route, Assemble(now, {"level", level, "msg", message}, pairs), level).Ignore();
}

Result<> Logger::Log(std::span<const text::Arg> pairs) const {
  const Time now = tasks::Clock::System().Now();
  const std::vector<text::Arg> record = Assemble(now, {}, pairs);
  return Deliver(*source->route, record, LevelOf(record));
}

void Logger::ReportList(std::string_view message, std::span<const text::Arg> pairs) const {
  const Level level = Level::Error;
  const Time now = tasks::Clock::System().Now();
  const std::vector<text::Arg> record = Assemble(now, {"level", level, "msg", message}, pairs);
  // Falls back if no output takes errors or if one fails. In the second case an earlier output may
  // already have the record, so it can appear twice.
  if (!Enabled(level) || !Deliver(*source->route, record, level)) {
    StreamOutput(StreamOutput::StandardError, FormatText).Log(record).Ignore();
  }
}

}  // namespace lumeris::log
