/*
 * Makes frame columns out of cells that were gathered one by one. Both classes keep each cell with
 * its row number, since the number of rows is known only at the end. The final call first refuses
 * tables that would be too large for their content, then makes columns of full length and moves
 * the texts or values into place. It takes the gathered cells with it, so it can be made once.
 */
#include "pkg/util/converter/columns.h"

#include <algorithm>
#include <numeric>

namespace lumeris::converter {
namespace {

/// Series that share no instants make a frame of mostly empty cells, and so do label sets without common names. A small
/// answer must not take all memory that way.
constexpr size_t MaxEmptyCells = 20'000'000;
constexpr errors::Named ErrTooSparse{"the answer is too sparse for one frame"};

}  // namespace

Result<std::vector<data::FieldPtr>> WideSeries::ToFields() {
  const size_t rowCount = instants.size();
  if (series.size() * rowCount > cellCount + MaxEmptyCells) {
    return ErrTooSparse;
  }
  std::vector<size_t> order(rowCount);
  std::iota(order.begin(), order.end(), size_t{0});
  std::ranges::sort(order, {}, [this](size_t row) { return instants[row]; });

  const data::FieldPtr times = data::NewField<Time>("Time");
  times->Reserve(static_cast<int64_t>(rowCount));
  // Turns a row in order of arrival into its place in time. Instants that came as 3000, 4000, 1000
  // give the order 2, 0, 1 and so the places 1, 2, 0.
  std::vector<int64_t> places(rowCount);
  for (const size_t row : order) {
    places[row] = times->Len();
    times->Push(Time::FromUnixMilli(instants[row]).UTC());
  }

  std::vector<data::FieldPtr> fields{times};
  for (Series& one : series) {
    const data::FieldPtr values = data::NewField<data::Optional<double>>("Value", std::move(one.Labels));
    values->Extend(times->Len());
    auto& cells = values->As<data::Optional<double>>();
    for (const auto& [row, value] : std::exchange(one.Cells, {})) {
      // A series with two values at one instant has two cells for one row, and the later one
      // stays.
      cells.Put(places[row], value);
    }
    fields.push_back(values);
  }
  return fields;
}

void TextColumns::Put(std::string_view name, std::string text) {
  const auto [index, isNew] = indexes.try_emplace(std::string(name), columns.size());
  if (isNew) {
    columns.emplace_back().Name = name;
  }
  columns[index->second].Cells.push_back({rowCount, std::move(text)});
  ++cellCount;
}

Result<> TextColumns::AddTo(data::Frame& frame) {
  if (columns.size() * rowCount > cellCount + MaxEmptyCells) {
    return ErrTooSparse;
  }
  for (Column& column : columns) {
    const data::FieldPtr texts = data::NewField<std::string>(std::move(column.Name));
    texts->Extend(static_cast<int64_t>(rowCount));
    for (Cell& cell : column.Cells) {
      texts->Put(static_cast<int64_t>(cell.Row), std::move(cell.Text));
    }
    frame.Fields.push_back(texts);
  }
  return {};
}

}  // namespace lumeris::converter
