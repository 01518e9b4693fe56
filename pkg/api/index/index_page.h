#pragma once

#include <functional>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::api {

/// The front end's one page, for handlers that have a say in its settings. Safe to use from any thread.
class IndexPage {
 public:
  /// Answers the request with the template "index" and status 200. The members of the object are added to the
  /// settings of its boot data.
  using Render = std::function<void(const json::Value& moreSettings)>;

  virtual ~IndexPage() = default;

  /// Makes the boot data for this request, and writes nothing yet.
  virtual Result<Render> SetIndexViewData(models::ReqContext& c) = 0;
};

}  // namespace lumeris::api
