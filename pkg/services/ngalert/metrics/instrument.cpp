/*
 * Wraps a request handler so that the handler's answer is written and the time taken is recorded
 * by method, route, status and back end. The route's label is worked out once, at wrapping, and
 * reused for each request.
 */
#include "pkg/services/ngalert/metrics/instrument.h"

#include "base/tasks/clock.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "pkg/api/request/request.h"
#include "pkg/models/req_context.h"
#include "pkg/services/ngalert/metrics/metrics.h"

namespace lumeris::ngalert::metrics {

std::function<void(lumeris::models::ReqContext&)> Instrument(
    std::string_view method, std::string_view path,
    std::function<response::Response(lumeris::models::ReqContext&)> handler, API& metrics) {
  // `metrics` is held by reference and must outlive the returned function. The method and route
  // are strings of their own, as the views may end sooner.
  return [method = std::string(method), route = MakeLabelValue(path), handler = std::move(handler),
          &metrics](lumeris::models::ReqContext& context) {
    const tasks::Clock& clock = tasks::Clock::System();
    const Instant start = clock.Monotonic();
    const response::Response answer = handler(context);
    answer.WriteTo(context);
    const std::string_view dataSource = request::Param(context, ":DatasourceUID");
    // A route without the parameter counts as own, not as proxied.
    const bool own = dataSource.empty() || dataSource == "zephrin";
    const std::chrono::duration<double> elapsed = clock.Since(start);
    metrics.RequestDuration.With({method, route, text::FormatInt(answer.Status()), own ? "zephrin" : "proxy"})
        .Observe(elapsed.count());
  };
}

std::string MakeLabelValue(std::string_view path) {
  std::string label;
  for (const char byte : path) {
    if (text::IsAsciiAlphanumeric(byte)) {
      label += text::AsciiLower(byte);
    } else if (!label.empty() && label.back() != '_') {
      // A run of other characters gives one underscore, and a leading run gives none: the "/{" in
      // "/rules/{Namespace}" becomes "_". What "}" leaves at the end is popped below.
      label += '_';
    }
  }
  if (label.ends_with('_')) {
    label.pop_back();
  }
  return label.empty() ? "root" : label;
}

}  // namespace lumeris::ngalert::metrics
