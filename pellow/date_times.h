#pragma once

#include <string>
#include <string_view>

#include "base/time/time.h"

/// Dates and times as the protocol writes them. Encoders write the wall clock of the time's own zone, and the nearest
/// value that the form holds when the time lies outside it. Decoders return times in UTC. A scale is the number of
/// decimal places of the seconds, 0 to 7.
namespace lumeris::pellow {

inline constexpr int MaxTimeScale = 7;
inline constexpr size_t DateSize = 3;

/// The length of a clock time.
constexpr size_t TimeSize(int scale) {
  return scale <= 2 ? 3 : scale <= 4 ? 4 : 5;
}

void EncodeDateTime(std::string& out, const Time& time);
/// Drops the seconds. Fails after 2079-06-06, the last day that this form holds.
Result<> EncodeDateTim4(std::string& out, const Time& time);
void EncodeDate(std::string& out, const Time& time);
void EncodeTime(std::string& out, const Civil& clock, int scale);
void EncodeDateTime2(std::string& out, const Time& time, int scale);
/// Keeps the offset of the time's zone.
void EncodeDateTimeOffset(std::string& out, const Time& time, int scale);

// The caller has checked the length. A value that no server can hold is a `StreamError`.
Result<Time> DecodeDateTime(std::string_view bytes);
Result<Time> DecodeDateTim4(std::string_view bytes);
Result<Time> DecodeDate(std::string_view bytes);
/// On the first day of year 1.
Result<Time> DecodeTime(std::string_view bytes, int scale);
Result<Time> DecodeDateTime2(std::string_view bytes, int scale);
/// In a nameless zone with the value's offset.
Result<Time> DecodeDateTimeOffset(std::string_view bytes, int scale);

}  // namespace lumeris::pellow
