#pragma once

#include <cstdint>

#include "base/context/context.h"
#include "pkg/models/short_url.h"

namespace lumeris::shorturls {

class Service {
 public:
  virtual ~Service() = default;

  /// Deletes the old ones that nobody has ever visited, and answers how many.
  virtual Result<int64_t> DeleteStaleShortURLs(const Context& ctx, const models::DeleteShortUrlCommand& command) = 0;
};

}  // namespace lumeris::shorturls
