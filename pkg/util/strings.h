#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace lumeris {
class Time;
}

namespace lumeris::util {

/// The first of the texts that is not empty.
std::string StringsFallback2(std::string_view first, std::string_view second);
std::string StringsFallback3(std::string_view first, std::string_view second, std::string_view third);

/// The items of a list that commas or white space separate. None is empty.
std::vector<std::string> SplitString(std::string_view list);

/// The items of a list that commas separate, without the white space around them. None is empty.
std::vector<std::string> SplitAtCommas(std::string_view list);

/// "secure_json-data" gives "secureJsonData".
std::string ToCamelCase(std::string_view name);

/// How long before `now` something happened, in its largest whole unit: "3 days", "1 year", "< 1 minute"; "?" for the
/// zero time. Without `now`, by the system's clock.
std::string GetAgeString(const Time& then, const Time& now);
std::string GetAgeString(const Time& then);

/// "999 B", "1.5 kB", "2.0 GB".
std::string ByteCountSI(int64_t count);

}  // namespace lumeris::util
