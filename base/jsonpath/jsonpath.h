#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

/// JSONPath, which finds values in JSON by their place:
///
///   $.hosts[0].name    $['odd name']    $.hosts[*].load    $..load    $.hosts[-2:]    $.hosts[?(@.load > 0.5)].name
///
/// Filters compare with == != < <= > >= and combine with && || !; there are no functions.
namespace lumeris::jsonpath {

inline constexpr errors::Named ErrTooMuchWork{"the JSONPath looks at too many values"};

struct Query;

/// Immutable, cheap to copy and safe to share between threads.
class Path {
 public:
  static Result<Path> Parse(std::string_view text);

  /// The matches, members in the order of their keys; no more than `limit`. Fails with `ErrTooMuchWork` beyond ten
  /// million steps: each ".." of a path multiplies them.
  Result<std::vector<json::Value>> Select(const json::Value& document, size_t limit) const;

 private:
  explicit Path(std::shared_ptr<const Query> query) : query(std::move(query)) {}

  std::shared_ptr<const Query> query;
};

}  // namespace lumeris::jsonpath
