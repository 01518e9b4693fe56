/*
 * Holds collectors under a shared lock, checks their descriptions when they are registered, and
 * turns what they report into one sorted list of families. Handles made with a prefix share one
 * state, so a name clash is found whichever handle a collector came through. Registration runs
 * under the exclusive lock and gathering under the shared one; each labelled vector has a second
 * lock for its children, taken inside the first while gathering. Families of the same name from
 * several collectors are joined at the end, which the checks at registration make possible.
 */
#include "base/prom/registry.h"

#include <algorithm>
#include <set>

#include "base/prom/process_collector.h"
#include "base/text/utf8.h"

namespace lumeris::prom {
namespace {

Result<> Validate(const Description& description) {
  if (!IsMetricName(description.Name)) {
    return errors::Format("%q is not a valid metric name", description.Name);
  }
  // Variable and constant labels go through one check, because a series carries both and a name in
  // both lists would be ambiguous.
  std::vector<std::string> names = description.LabelNames;
  for (const auto& [name, value] : description.ConstLabels) {
    if (!text::IsValidUtf8(value)) {
      return errors::Format("label value %q is not valid UTF-8", value);
    }
    names.push_back(name);
  }
  // Histograms and summaries put a label of their own on their series, so that name counts as
  // taken from the start.
  std::set<std::string> taken{description.Type == Type::Histogram ? "le"
                              : description.Type == Type::Summary ? "quantile"
                                                                  : ""};
  for (const std::string& name : names) {
    if (!IsLabelName(name) || name.starts_with("__") || !taken.insert(name).second) {
      return errors::Format("%q is not a valid label name for metric %q", name, description.Name);
    }
  }
  return {};
}

// Namesakes may live side by side if their constant labels differ and all else agrees, for Gather
// joins them under one type and one help text.
Result<> CheckFit(const Description& added, const Description& present) {
  // Candidates are found by hash, so a collision can bring in a description with quite another
  // name.
  if (added.Name != present.Name) {
    return {};
  }
  // This comes first, so that a repeated registration gives the named error even when its help
  // text differs too.
  if (added.ConstLabels == present.ConstLabels) {
    return errors::Format("%w: %s", ErrAlreadyRegistered, added.Name);
  }
  if (added.Type != present.Type || added.Help != present.Help || added.LabelNames != present.LabelNames) {
    return errors::Format("metric %q is already registered with another type, help text or label names", added.Name);
  }
  return {};
}

}  // namespace

template <class Metric>
bool Vec<Metric>::ByValues::operator()(const auto& left, const auto& right) const {
  // Comparing element by element as views lets a span of views be looked up among keys that own
  // their strings.
  return std::is_lt(std::lexicographical_compare_three_way(
      left.begin(), left.end(), right.begin(), right.end(),
      [](std::string_view one, std::string_view other) { return one <=> other; }));
}

template <class Metric>
Vec<Metric>::Vec(Options options, std::vector<std::string> labelNames)
    : options(std::move(options)), labelNames(std::move(labelNames)) {}

template <class Metric>
Metric& Vec<Metric>::WithList(std::span<const std::string_view> values) {
  {
    // The common case, a metric that exists, needs just the shared lock. It is released before the
    // exclusive one is taken, since a shared mutex can't be upgraded.
    const std::shared_lock lock(mutex);
    if (const auto found = children.find(values); found != children.end()) {
      return found->second;
    }
  }
  // The check can wait until here: the keys in the map all have the right length, so a wrong count
  // finds nothing above.
  if (values.size() != labelNames.size()) {
    errors::Fail("%s has %d labels, not %d", options.FullName(), labelNames.size(), values.size());
  }
  // One bad byte from outside would make scrapers refuse the whole exposition.
  std::vector<std::string> valid;
  for (const std::string_view value : values) {
    valid.push_back(text::ToValidUtf8(value));
  }
  const std::lock_guard lock(mutex);
  // Another thread may have added the same values between the two locks; try_emplace then returns
  // its metric. So it does for values that were mended, which miss the first look-up every time.
  // Map nodes don't move, which keeps returned references valid.
  return children.try_emplace(std::move(valid), options).first->second;
}

template <class Metric>
std::vector<Description> Vec<Metric>::Describe() const {
  return {{options.FullName(), options.Help, Metric::Kind, options.ConstLabels, labelNames}};
}

template <class Metric>
void Vec<Metric>::Collect(std::vector<Family>& families) const {
  // The family is added even without children; Gather drops it then.
  Family& family = families.emplace_back(Family{options.FullName(), options.Help, Metric::Kind});
  const std::shared_lock lock(mutex);
  for (const auto& [values, metric] : children) {
    Series& series = family.Series.emplace_back(metric.Read());
    series.Labels = options.ConstLabels;
    for (size_t i = 0; i < values.size(); ++i) {
      series.Labels[labelNames[i]] = values[i];
    }
  }
}

// The member templates are defined in this source file, so a further metric type needs its line
// here or its users won't link.
template class Vec<Counter>;
template class Vec<Gauge>;
template class Vec<Histogram>;
template class Vec<Summary>;

std::vector<Description> CallbackGauge::Describe() const {
  return {{options.FullName(), options.Help, Type::Gauge, options.ConstLabels}};
}

void CallbackGauge::Collect(std::vector<Family>& families) const {
  // `read` runs while Gather holds the registry's lock, so a callback that registers or
  // unregisters there would wait for itself.
  families.push_back(
      {options.FullName(), options.Help, Type::Gauge, {{.Labels = options.ConstLabels, .Value = read()}}});
}

// The state behind a registry and its prefixed handles; it lives until the last of them is gone.
struct Registry::Shared {
  struct Entry {
    std::shared_ptr<const Collector> collector;
    std::string prefix;
    /// Hashes of the names, by which namesakes are found. The descriptions would take more room than most metrics.
    std::vector<size_t> names;

    std::vector<Description> Describe() const {
      std::vector<Description> descriptions = collector->Describe();
      for (Description& description : descriptions) {
        description.Name.insert(0, prefix);
      }
      return descriptions;
    }
  };

  std::shared_mutex mutex;
  std::vector<Entry> entries;
};

Registry::Registry() : Registry(std::make_shared<Shared>(), "") {}

Registry::Registry(std::shared_ptr<Shared> shared, std::string prefix)
    : shared(std::move(shared)), prefix(std::move(prefix)) {}

Registry Registry::WithPrefix(std::string_view added) const {
  // Prefixes add up from the outside in: "legacy_" and then "old_" give "legacy_old_".
  return {shared, prefix + std::string(added)};
}

Registry& Registry::Default() {
  // Never destroyed: tasks may still count while the process ends.
  static Registry* const registry = [] {
    auto* made = new Registry;
    MUST(made->Register(NewProcessCollector()));
    return made;
  }();
  return *registry;
}

Result<> Registry::Register(std::shared_ptr<const Collector> collector) {
  Shared::Entry added{std::move(collector), prefix};
  // Held from the first check to the insertion, so that two threads can't both find the same name
  // free.
  const std::lock_guard lock(shared->mutex);
  // The entry is stored after all its descriptions have passed, so a refusal leaves the registry
  // as it was.
  for (const Description& description : added.Describe()) {
    TRY(Validate(description));
    const size_t name = std::hash<std::string>()(description.Name);
    for (const Shared::Entry& entry : shared->entries) {
      if (std::ranges::find(entry.names, name) != entry.names.end()) {
        for (const Description& present : entry.Describe()) {
          TRY(CheckFit(description, present));
        }
      }
    }
    added.names.push_back(name);
  }
  shared->entries.push_back(std::move(added));
  return {};
}

void Registry::Unregister(const Collector& collector) {
  const std::lock_guard lock(shared->mutex);
  // Collectors are told apart by address. If the registry held the last reference, the collector
  // dies here and references to it dangle.
  std::erase_if(shared->entries, [&](const Shared::Entry& entry) { return entry.collector.get() == &collector; });
}

std::vector<Family> Registry::Gather() const {
  std::vector<Family> collected;
  {
    const std::shared_lock lock(shared->mutex);
    for (const Shared::Entry& entry : shared->entries) {
      // An index survives the growth of the vector, and marks off the families of this collector,
      // which alone get its prefix.
      const size_t before = collected.size();
      entry.collector->Collect(collected);
      for (Family& family : std::span(collected).subspan(before)) {
        family.Name.insert(0, entry.prefix);
      }
    }
  }
  std::erase_if(collected, [](const Family& family) { return family.Series.empty(); });
  // Puts namesakes next to each other, as the joining below compares each family with just the
  // last one kept.
  std::ranges::sort(collected, {}, &Family::Name);

  std::vector<Family> families;
  for (Family& family : collected) {
    if (!families.empty() && families.back().Name == family.Name) {
      std::ranges::move(family.Series, std::back_inserter(families.back().Series));
    } else {
      families.push_back(std::move(family));
    }
  }
  for (Family& family : families) {
    std::ranges::sort(family.Series, {}, &Series::Labels);
  }
  return families;
}

}  // namespace lumeris::prom
