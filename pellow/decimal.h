#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::pellow {

__extension__ using Uint128 = unsigned __int128;

inline constexpr int MaxDecimalScale = 38;

/// An exact number: `Integer` / 10^`Scale`.
struct Decimal {
  Uint128 Integer = 0;
  bool Positive = true;
  uint8_t Scale = 0;

  /// All `Scale` places are written, and never a sign before zero.
  std::string String() const;
  void AppendTo(std::string& out) const;
};

// To a scale of up to 38. A float is rounded, half up; the places of a text must fit.
Result<Decimal> Float64ToDecimalScale(double value, int scale);
Result<Decimal> StringToDecimalScale(std::string_view text, int scale);

/// As a column of that precision holds it. Fails when the number needs more room.
Result<> EncodeDecimal(std::string& out, const Decimal& value, int precision);

// The caller has checked the length.
Decimal DecodeDecimal(std::string_view bytes, int scale);
Decimal DecodeMoney(std::string_view bytes);
Decimal DecodeMoney4(std::string_view bytes);

}  // namespace lumeris::pellow
