#pragma once

// How values and whole records look in a log, for those who implement a `Logger`.

#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::logging {

/// The printed form of a value, with times in RFC 3339.
std::string TextOf(const text::Arg& value);
/// Like the other `TextOf`, but writes into `storage`, unless the value is a text already.
std::string_view TextOf(const text::Arg& value, std::string& storage);

/// Keys and values in turn as a line: one object with its keys in byte order; of equal keys the last counts. Fails on a
/// value that JSON cannot hold.
Result<std::string> FormatJSON(std::span<const text::Arg> record);

}  // namespace lumeris::logging
