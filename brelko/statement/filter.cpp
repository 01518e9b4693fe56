/*
 * Rewrites SQL text by following its single quotes: an odd number of them before a position means
 * that it lies inside a literal and stays as it is. A doubled quote within a literal flips that
 * state twice and so does no harm. IdFilter looks for both backticks and the dialect's quotes, so
 * it works before or after QuoteFilter.
 */
#include "brelko/statement/filter.h"

#include "base/text/strings.h"
#include "brelko/dialect.h"
#include "brelko/mapping/table.h"

namespace lumeris::brelko {

std::string IdFilter::Do(std::string sql, const Dialect& dialect, const Table* table) const {
  if (table == nullptr || table->PrimaryKeys.size() != 1 || !sql.contains("(id)")) {
    return sql;
  }
  // The spaces belong to the match and are put back by the key, so an (id) without a space on both
  // sides stays.
  const std::string key = " " + dialect.Quote(table->PrimaryKeys.front()) + " ";
  const std::string spellings[] = {" `(id)` ", " " + dialect.Quote("(id)") + " ", " (id) "};

  // Every second piece is the inside of a literal.
  std::vector<std::string> pieces = text::Split(sql, "'");
  for (size_t i = 0; i < pieces.size(); i += 2) {
    for (const std::string& spelling : spellings) {
      pieces[i] = text::ReplaceAll(pieces[i], spelling, key);
    }
  }
  return text::Join(pieces, "'");
}

std::string QuoteFilter::Do(std::string sql, const Dialect& dialect, const Table* /*table*/) const {
  if (!sql.contains('`')) {
    return sql;
  }
  // Quoting an empty name yields just the opening and closing quote. Backticks are replaced in
  // place, which needs exactly one byte for each.
  const std::string quotes = dialect.Quote("");
  if (quotes.size() != 2) {
    return sql;
  }
  bool inLiteral = false;
  bool inName = false;
  for (char& character : sql) {
    if (character == '\'') {
      inLiteral = !inLiteral;
    } else if (character == '`' && !inLiteral) {
      character = inName ? quotes.back() : quotes.front();
      inName = !inName;
    }
  }
  return sql;
}

std::string SeqFilter::Do(std::string sql, const Dialect& /*dialect*/, const Table* /*table*/) const {
  return Number(sql);
}

std::string SeqFilter::Number(std::string_view sql) const {
  std::string numbered;
  numbered.reserve(sql.size() + sql.size() / 4);
  bool inLiteral = false;
  int number = Start;
  // With prefix $ and start 1, "a = ? AND b = '?' AND c = ?" becomes "a = $1 AND b = '?' AND c =
  // $2": a mark in a literal uses up no number.
  for (size_t mark = sql.find('?'); mark != std::string_view::npos; mark = sql.find('?')) {
    const std::string_view before = sql.substr(0, mark);
    for (size_t quote = before.find('\''); quote != std::string_view::npos; quote = before.find('\'', quote + 1)) {
      inLiteral = !inLiteral;
    }
    numbered += before;
    numbered += inLiteral ? "?" : std::string(Prefix) + std::to_string(number++);
    sql.remove_prefix(mark + 1);
  }
  numbered += sql;
  return numbered;
}

}  // namespace lumeris::brelko
