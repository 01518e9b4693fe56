/*
 * Reads annotated CSV as a stream of records. Next gathers the rows that begin with "#", lets
 * ReadHeader combine them with the header row into columns, and then gives out the data rows until
 * new annotations appear.
 */
#include "pkg/tsdb/influxdb/flux/annotated_csv.h"

#include <algorithm>

#include "base/text/format.h"

namespace lumeris::flux {

Result<bool> TableStream::Next() {
  tableChanged = false;
  while (true) {
    Result<csv::Record> row = reader.Read();
    if (row.Is(io::ErrEOF)) {
      // Annotations without a header mean that the answer was cut off. An empty answer simply
      // ends.
      if (expectsHeader && !annotations.empty()) {
        return io::ErrUnexpectedEOF;
      }
      return false;
    }
    record = TRY(std::move(row));
    if (record.front().starts_with('#')) {
      // The first annotation after data begins a new table, so the old ones are dropped.
      if (!expectsHeader) {
        expectsHeader = true;
        annotations.clear();
      }
      annotations.push_back(std::move(record));
    } else if (expectsHeader) {
      TRY(ReadHeader(record));
      expectsHeader = false;
      tableChanged = true;
    } else {
      TRY(CheckLength(record, columns.size() + 1));
      for (size_t i = 0; i < columns.size(); ++i) {
        // An empty cell takes its column's default; if that is empty too, the cell stays empty and
        // means null.
        if (std::string& cell = record[i + 1]; cell.empty()) {
          cell = columns[i].Default;
        }
      }
      return true;
    }
  }
}

Result<> TableStream::ReadHeader(const csv::Record& header) {
  constexpr std::string_view ErrorColumns[] = {"error", "reference"};
  // A table of errors may lack the empty first field: "error,reference" has margin 0,
  // ",error,reference" has margin 1. Its next row holds the message.
  const size_t margin = header.front().empty() ? 1 : 0;
  if (std::ranges::equal(std::span(header).subspan(margin), ErrorColumns)) {
    const csv::Record failure = TRY(reader.Read());
    TRY(CheckLength(failure, header.size()));
    return errors::New(failure[margin]);
  }
  if (annotations.empty()) {
    return errors::New("invalid state");
  }

  columns.assign(header.size() - 1, {});
  for (size_t i = 0; i < columns.size(); ++i) {
    columns[i].Name = header[i + 1];
  }
  for (const csv::Record& annotation : annotations) {
    TRY(CheckLength(annotation, header.size()));
    for (size_t i = 0; i < columns.size(); ++i) {
      const std::string& value = annotation[i + 1];
      if (annotation.front() == "#datatype") {
        columns[i].DataType = value;
      } else if (annotation.front() == "#group") {
        // Anything but "true" counts as false.
        columns[i].Group = value == "true";
      } else if (annotation.front() == "#default") {
        columns[i].Default = value;
      }
    }
  }
  return {};
}

Result<> TableStream::CheckLength(const csv::Record& row, size_t length) const {
  if (row.size() != length) {
    return errors::Format("a row near line %d of the answer has %d fields instead of %d", reader.Line(), row.size(),
                          length);
  }
  return {};
}

}  // namespace lumeris::flux
