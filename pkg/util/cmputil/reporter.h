#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/compare.h"

namespace lumeris::cmputil {

/// One difference between two values.
struct Diff {
  /// A copy, so that a report outlives what was compared.
  using Value = std::shared_ptr<const records::Box>;

  std::string Path;  ///< Such as "Labels[severity]" or "Data[0].Model".
  Value Left;        ///< Null when the entry exists only on the right.
  Value Right;       ///< Null when the entry exists only on the left.

  /// Whether something was added: the value, or entries to a list or map.
  bool IsAddOperation() const;
  bool IsDeleteOperation() const;

  std::string String() const;
};

/// The differences in the order in which the comparison met them.
struct DiffReport : std::vector<Diff> {
  using vector::vector;

  std::vector<std::string> Paths() const;

  /// The differences at the path and below it.
  DiffReport GetDiffsForField(std::string_view path) const;

  std::string String() const;
};

/// Collects the differences that one comparison finds:
///
///   cmputil::DiffReporter reporter;
///   records::Equal(stored, posted, {&records::FieldOf<AlertRule>("Version")}, &reporter);
///   return std::move(reporter.Diffs);
class DiffReporter final : public records::ComparisonObserver {
 public:
  void PushStep(const records::Step& step) override { path.push_back(step); }
  void PopStep() override { path.pop_back(); }
  void Report(bool equal) override;

  DiffReport Diffs;

 private:
  std::vector<records::Step> path;
};

}  // namespace lumeris::cmputil
