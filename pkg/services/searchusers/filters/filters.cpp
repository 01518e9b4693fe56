/*
 * Turns request values into conditions for the user search. ProvideOSSSearchUserFilter builds a
 * table from filter names to factories, GetFilter picks a factory by name and runs it on the
 * values, and the resulting filter supplies its SQL condition when asked. The clock is passed
 * along by reference, so it has to outlive the table and the filters made from it.
 */
#include "pkg/services/searchusers/filters/filters.h"

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "pkg/infra/log/log.h"

namespace lumeris::searchusers::filters {
namespace {

constexpr Duration ThirtyDays = 720h;

class ActiveLast30DaysFilter final : public user::Filter {
 public:
  ActiveLast30DaysFilter(const tasks::Clock& clock, bool active) : clock(clock), active(active) {}

  std::optional<user::WhereCondition> WhereCondition() const override {
    // False adds no condition at all; it does not select the inactive users.
    if (!active) {
      return std::nullopt;
    }
    // The cutoff is taken when the condition is requested, not when the filter is made. The
    // comparison is strict, so a user last seen exactly 720 hours ago is left out.
    return user::WhereCondition{.Condition = "last_seen_at > ?", .Params = clock.Now() - ThirtyDays};
  }

 private:
  const tasks::Clock& clock;
  const bool active;
};

class OSSSearchUserFilter final : public user::SearchUserFilter {
 public:
  explicit OSSSearchUserFilter(Handlers handlers) : handlers(std::move(handlers)) {}

  std::shared_ptr<const user::Filter> GetFilter(std::string_view name,
                                                std::span<const std::string> values) const override {
    const auto handler = handlers.find(name);
    // A parameter missing from the request arrives as no values and must stop here, or the factory
    // would try to parse an empty text and log a warning.
    if (handler == handlers.end() || values.empty()) {
      return nullptr;
    }
    const auto filter = handler->second(values);
    // A value that can't be parsed drops the filter, and the search goes on without it.
    if (!filter) {
      logger.Warn("Cannot initialise the filter.", "filter", name, "error", filter.Err());
      return nullptr;
    }
    return *filter;
  }

  const Handlers& GetFilterList() const override { return handlers; }

 private:
  const Handlers handlers;
  const log::Logger logger = log::New("filters");
};

}  // namespace

Result<std::shared_ptr<const user::Filter>> NewActiveLast30DaysFilter(const tasks::Clock& clock,
                                                                      std::span<const std::string> values) {
  // The first value decides, so "true" followed by "false" makes an active filter.
  const bool active = TRY(text::ParseBool(values.empty() ? "" : values.front()));
  return std::shared_ptr<const user::Filter>(std::make_shared<ActiveLast30DaysFilter>(clock, active));
}

std::unique_ptr<user::SearchUserFilter> ProvideOSSSearchUserFilter(const tasks::Clock& clock) {
  // bind_front stores copies of its arguments; cref makes it store a reference to the clock
  // instead.
  return std::make_unique<OSSSearchUserFilter>(user::SearchUserFilter::Handlers{
      {"activeLast30Days", std::bind_front(NewActiveLast30DaysFilter, std::cref(clock))},
  });
}

}  // namespace lumeris::searchusers::filters
