#pragma once

#include "base/http/request.h"
#include "base/json/json.h"

namespace lumeris::web {

inline constexpr size_t MaxBodySize = 32 << 20;
inline constexpr size_t MaxStrangersBodySize = 1 << 20;

/// How much of this request's body a handler may take into memory: `MaxStrangersBodySize`, or `MaxBodySize` if the
/// caller is signed in or admitted as anonymous. What only streams a body needs no limit.
size_t BodyLimit(const http::Request& request);

/// The whole body, whatever its content type; `io::ErrTooLarge` beyond `BodyLimit`.
Result<std::string> ReadBody(const http::Request& request);

/// Reads the first JSON value of a request's body into `target`, and validates that. The content type must be
/// "application/json"; an empty body leaves the target as it is. Afterwards the request has no body any more. A body
/// beyond the limit, which is `BodyLimit` unless one is given, is `io::ErrTooLarge`, and its rest is not read. The
/// patterns in it share one `regex::Allowance`.
///
/// Handlers call this through pkg/api/request.
Result<> Bind(http::Request& request, json::Target target, std::optional<size_t> limit = {});

/// A value with a method `Result<> Validate()` is judged by that alone. Otherwise every field tagged
/// `.binding = "Required"` must hold something, also in nested records, lists and optionals.
Result<> Validate(json::Target value);

}  // namespace lumeris::web
