#pragma once

#include <string_view>

namespace lumeris::mathexp::parse {

/// The kinds of value. An operation on two of them gives the greater one.
enum class ReturnType : int {
  String,
  Scalar,     ///< One number without labels.
  NumberSet,  ///< Numbers, told apart by labels.
  SeriesSet,  ///< Time series, likewise.
  Variant,    ///< Any of the three above, as the argument of a function.
  NoData,
};

/// "scalar", "seriesSet".
std::string_view String(ReturnType type);

}  // namespace lumeris::mathexp::parse
