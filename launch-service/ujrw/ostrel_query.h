#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "launch-service/ujrw/ujrw_executor.h"

namespace lumeris {
class Time;
}

/// Database queries on Ardentix servers, which find an object's signature. Each looks at the whole day of `now`.
namespace lumeris::ujrw {

/// The start of the day, as queries have it: "20240521_000000".
std::string GetTimeForUjrw(const Time& time);

/// The body of the query for the object with this signature, such as "raidStorage#4711". Fails with code 400 when the
/// signature names no type of objects.
Result<std::string> QueryForSignature(std::string_view signature, const Time& now);

/// The bodies of the queries for a processor of a storage system: by its name and by the number in it. The first of
/// them that matches is right. Fails with code 400 when there is no number.
Result<std::vector<std::string>> QueriesForProcessor(std::string_view processor, std::string_view storageSerial,
                                                     const Time& now);

/// The signature of the one object that matches the query, or "" when it is not exactly one.
Result<std::string> ExecuteNoMatchIgnore(const Context& ctx, const linelog::LineWriter& log, const UjrwExecutor& server,
                                         std::string_view body);

/// Runs the queries side by side. Returns the signature from the first in their order that matches exactly one object,
/// and doesn't wait for those behind it. Fails with code 404 when there is none; a failed query matches nothing.
Result<std::string> ExecuteInParallel(const Context& ctx, const linelog::LineWriter& log, const UjrwExecutor& server,
                                      const std::vector<std::string>& bodies);

}  // namespace lumeris::ujrw
