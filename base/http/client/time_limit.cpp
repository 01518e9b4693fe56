#include "base/http/client/time_limit.h"

#include "base/http/transport.h"

namespace lumeris::http::client {

TimeLimit::TimeLimit(const Context& request, tasks::Clock& clock, Duration limit, std::string_view message)
    : request(request), limit(limit), scope(request.WithCancel()), timer(clock, [this, message] {
        if (!lifted) {
          Abandon(errors::Of(TimeoutError{message}));
        }
      }) {}

void TimeLimit::Start() {
  if (limit > 0s && !lifted) {
    timer.Set(limit);
  }
}

void TimeLimit::Lift() {
  lifted = true;
  if (limit > 0s) {
    timer.Stop();
  }
}

Error TimeLimit::Explain(const Error& failure) const {
  if (request.IsDone()) {
    return request.Check().Err();
  }
  return scope.IsDone() ? scope.Reason().Err() : failure;
}

}  // namespace lumeris::http::client
