#include "plugin-sdk/experimental/frame_sorter.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace lumeris::experimental {

bool FrameSorter::Less(int64_t row, int64_t other) const {
  if (sortField.Type().NonNullableType() == data::types::String) {
    const auto* left = sortField.Find<std::string>(row);
    const auto* right = sortField.Find<std::string>(other);
    return left != nullptr && (right == nullptr || *left < *right);
  }
  const double left = sortField.FloatAt(row).Or(NAN);
  const double right = sortField.FloatAt(other).Or(NAN);
  return !std::isnan(left) && (std::isnan(right) || left < right);
}

void FrameSorter::Swap(int64_t row, int64_t other) {
  for (const data::FieldPtr& field : frame.Fields) {
    field->Visit([=](auto& cells) { std::swap(*cells.PointerAt(row), *cells.PointerAt(other)); });
  }
}

Result<> FrameSorter::Sort() {
  if (frame.Fields.empty()) {
    return {};
  }
  // For each place, the row that belongs there.
  std::vector<int64_t> sources(static_cast<size_t>(TRY(frame.RowLen())));
  std::iota(sources.begin(), sources.end(), 0);
  std::ranges::stable_sort(sources, [this](int64_t row, int64_t other) { return Less(row, other); });

  // Each cycle of that permutation is walked once, and every swap fills one place for good.
  const auto settle = [&](int64_t place) { return std::exchange(sources[static_cast<size_t>(place)], place); };
  for (int64_t start = 0; start < std::ssize(sources); ++start) {
    for (int64_t place = start, source = settle(place); source != start; place = source, source = settle(place)) {
      Swap(place, source);
    }
  }
  return {};
}

}  // namespace lumeris::experimental
