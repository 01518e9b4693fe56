#pragma once

#include "base/tasks/token_bucket.h"
#include "pkg/api/frontendlogging/source_maps.h"
#include "pkg/infra/log/log.h"
#include "pkg/web/context.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::frontendlogging {

/// Writes what browsers report into the server's log, under the logger "frontend". Anybody may report, also without
/// being signed in, but not too often.
class FrontendLogEndpoints {
 public:
  /// The arguments must outlive the endpoints.
  FrontendLogEndpoints(const setting::Cfg& cfg, tasks::Clock& clock, const plugins::StaticRouteResolver& plugins);

  /// A global middleware that answers the two endpoints and lets everything else pass. Reports to the endpoint that is
  /// not in use are accepted and dropped.
  void Handler(web::Context& context);

 private:
  template <class Event>
  void Log(web::Context& context);

  void Answer(web::Context& context, int status, std::string_view text) const;

  /// The path in use; empty when none is.
  const std::string_view activePath;
  tasks::TokenBucket limiter;
  SourceMapStore store;
  const log::Logger frontendLogger = log::New("frontend");
  const log::Logger logger = log::New("http.server");
};

}  // namespace lumeris::frontendlogging
