#pragma once

#include <string>
#include <string_view>

namespace lumeris::brelko {

class Dialect;
class Table;

/// Rewrites finished SQL text for a database just before it runs. Filters keep no state, and none
/// touches what stands inside a single-quoted literal.
class Filter {
 public:
  virtual ~Filter() = default;
  /// `table` is the statement's table description, or null.
  virtual std::string Do(std::string sql, const Dialect& dialect, const Table* table) const = 0;
};

/// Replaces the word (id), bare or quoted, by the table's only primary-key column.
class IdFilter final : public Filter {
 public:
  std::string Do(std::string sql, const Dialect& dialect, const Table* table) const override;
};

/// Replaces pairs of backticks by the dialect's quotes.
class QuoteFilter final : public Filter {
 public:
  std::string Do(std::string sql, const Dialect& dialect, const Table* table) const override;
};

/// Numbers the "?" placeholders: $1, $2 and so on.
class SeqFilter final : public Filter {
 public:
  SeqFilter(std::string_view prefix, int start) : Prefix(prefix), Start(start) {}
  std::string Do(std::string sql, const Dialect& dialect, const Table* table) const override;
  std::string Number(std::string_view sql) const;

  std::string Prefix;
  int Start;
};

}  // namespace lumeris::brelko
