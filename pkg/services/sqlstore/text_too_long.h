#pragma once

#include <string>

#include "base/errors/error.h"

namespace lumeris::sqlstore {

/// The payload of the store's failure to write a text that is longer than its column. It reads as its cause does.
struct TextTooLong {
  /// Fit for whoever has sent the text: "name too long" on MySQL, "text too long, max 190 characters" on PostgreSQL.
  std::string Reason;
  Error Failure;

  std::string Text() const { return std::string(Failure.Text()); }
  Error Cause() const { return Failure; }
};

/// The failure with this payload if a server has refused a text that is too long, else as it is. Only for failures of
/// the store's own database: those of data sources have the same causes.
Error ExplainLongText(const Error& failure);

}  // namespace lumeris::sqlstore
