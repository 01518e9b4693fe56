#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "plugin-sdk/data/frame.h"

/// Columns that are made when all rows are known. Until then only the cells are kept that the answer has. Making them
/// fails when next to nothing in a large table would be filled.
namespace lumeris::converter {

/// The samples of many series, for one frame with a row for each instant.
class WideSeries {
 public:
  data::Labels& BeginSeries() {
    nextRow = 0;
    return series.emplace_back().Labels;
  }

  void AddValuePairToFrame(const Time& at, double value) {
    series.back().Cells.push_back({RowOf(at.UnixMilli()), value});
    ++cellCount;
  }

  /// The times in their order, and the values of each series. To be called last.
  Result<std::vector<data::FieldPtr>> ToFields();

 private:
  struct Cell {
    size_t Row;
    double Value;
  };
  struct Series {
    data::Labels Labels;
    std::vector<Cell> Cells;
  };

  size_t RowOf(int64_t instant) {
    // Most series have the instants of the one before, in the same order.
    if (nextRow >= instants.size() || instants[nextRow] != instant) {
      const auto [row, isNew] = rows.try_emplace(instant, instants.size());
      if (isNew) {
        instants.push_back(instant);
      }
      nextRow = row->second;
    }
    return nextRow++;
  }

  std::vector<Series> series;
  size_t cellCount = 0;
  std::vector<int64_t> instants;  // By row, in milliseconds.
  std::unordered_map<int64_t, size_t> rows;
  size_t nextRow = 0;
};

/// Rows of texts by name. The columns have the order of their first appearance; where a row has no text, they are
/// empty.
class TextColumns {
 public:
  /// Into the present row.
  void Put(std::string_view name, std::string text);

  void EndRow() { ++rowCount; }

  /// Adds the columns to the frame. To be called last.
  Result<> AddTo(data::Frame& frame);

 private:
  struct Cell {
    size_t Row;
    std::string Text;
  };
  struct Column {
    std::string Name;
    std::vector<Cell> Cells;
  };

  std::unordered_map<std::string, size_t> indexes;
  std::vector<Column> columns;
  size_t cellCount = 0;
  size_t rowCount = 0;
};

}  // namespace lumeris::converter
