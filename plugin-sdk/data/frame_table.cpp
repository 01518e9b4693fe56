/*
 * Renders a frame as a boxed text table. StringTable works out how many fields and rows fit the
 * limits, turns the header and each shown row into texts and adds them to a Table, which splits
 * them into lines and widens its columns as they come. The drawing starts only after the last row
 * is in, because every column must first know its widest line.
 */
#include <algorithm>

#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::data {
namespace {

constexpr std::string_view Ellipsis = "...";

using TextRow = std::vector<std::string>;

/// Draws rows of texts, which may have several lines, in a box under a header.
class Table {
 public:
  explicit Table(const TextRow& header) : widths(header.size()) { Add(header); }

  void Add(const TextRow& texts) {
    std::vector<Lines>& row = rows.emplace_back();
    for (size_t column = 0; column < texts.size(); ++column) {
      Lines& lines = row.emplace_back();
      for (const std::string_view line : text::SplitViews(texts[column], "\n")) {
        // Widths count runes, not bytes: "grün" takes 4 places although it has 5 bytes. The header
        // sets the number of columns, so a later row must not have more texts than it.
        widths[column] = std::max(widths[column], text::RuneCount(line));
        lines.emplace_back(line);
      }
    }
  }

  std::string Draw() const {
    std::string drawing = Rule();
    if (!widths.empty()) {
      drawing += DrawRow(rows.front()) + Rule();
    }
    for (size_t i = 1; i < rows.size(); ++i) {
      drawing += DrawRow(rows[i]);
    }
    return drawing + Rule();
  }

 private:
  using Lines = std::vector<std::string>;

  std::string Rule() const {
    std::string rule = "+";
    for (const size_t width : widths) {
      rule.append(width + 2, '-').append("+");
    }
    return rule + "\n";
  }

  std::string DrawRow(const std::vector<Lines>& row) const {
    size_t height = 1;
    for (const Lines& lines : row) {
      height = std::max(height, lines.size());
    }
    std::string drawing;
    for (size_t i = 0; i < height; ++i) {
      for (size_t column = 0; column < row.size(); ++column) {
        const std::string_view line = i < row[column].size() ? std::string_view(row[column][i]) : "";
        // Add has measured each of these lines, so the difference is never negative: in a column
        // 15 wide, "grün" gets 15 - 4 + 1 = 12 spaces.
        drawing.append("| ").append(line).append(widths[column] - text::RuneCount(line) + 1, ' ');
      }
      drawing += "|\n";
    }
    return drawing;
  }

  std::vector<size_t> widths;
  std::vector<std::vector<Lines>> rows;
};

TextRow Header(const Frame& frame, int64_t shownFields) {
  TextRow texts;
  for (int64_t i = 0; i < shownFields; ++i) {
    const Field& field = *frame.Fields[i];
    texts.push_back(text::Format("Name: %v\nLabels: %s\nType: %s", field.Name, field.LabelsOrEmpty(), field.Type()));
  }
  if (const int64_t hidden = std::ssize(frame.Fields) - shownFields; hidden > 0) {
    texts.push_back(text::Format("...+%v field...", hidden));
  }
  return texts;
}

TextRow CellTexts(const Frame& frame, int64_t row, int64_t shownFields) {
  TextRow texts;
  for (int64_t i = 0; i < shownFields; ++i) {
    const Value cell = frame.At(i, row);
    texts.push_back(cell.IsNull() ? "null" : cell.String());
  }
  // Needs the same condition as the extra column in Header, or the row would not match its width.
  if (shownFields < std::ssize(frame.Fields)) {
    texts.emplace_back(Ellipsis);
  }
  return texts;
}

/// How many of `count` fields or rows are shown, when one place within a positive limit goes to the ellipsis.
int64_t Shown(int64_t count, int64_t limit) {
  // Of 4 fields, a limit of 2 shows 1 and leaves 3 to the ellipsis, while a limit of 4 shows them
  // all.
  return limit > 0 && count > limit ? limit - 1 : count;
}

}  // namespace

Result<std::string> Frame::StringTable(int64_t maxFields, int64_t maxRows) const {
  if (maxFields == 1) {
    return errors::Format("maxFields must be less than 0 (unlimited) or greather than 2, got %v", maxFields);
  }
  // Must precede Header, which dereferences the fields: RowLen fails on a null one, and on fields
  // of unequal length.
  const int64_t rows = TRY(RowLen());
  const int64_t shownFields = Shown(std::ssize(Fields), maxFields);
  const TextRow header = Header(*this, shownFields);

  Table table(header);
  // With 0 only the header is drawn; with 1 and several rows, only the ellipsis row follows it.
  if (maxRows != 0) {
    const int64_t shownRows = Shown(rows, maxRows);
    for (int64_t row = 0; row < shownRows; ++row) {
      table.Add(CellTexts(*this, row, shownFields));
    }
    if (shownRows < rows) {
      table.Add(TextRow(header.size(), std::string(Ellipsis)));
    }
  }
  return text::Format("Name: %v\nDimensions: %v Fields by %v Rows\n", Name, Fields.size(), rows) + table.Draw();
}

}  // namespace lumeris::data
