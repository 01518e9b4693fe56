#pragma once

// None of these touches the network before its first export.

#include "base/url/url.h"
#include "pkg/infra/tracing/tracingimpl/span_data.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::tracing::tracingimpl {

/// An "http" or "https" URL with a host. The error does not repeat the text, which may hold a password.
Result<url::URL> ParseEndpoint(std::string_view text);

struct CollectorEndpoint {
  url::URL URL;
  /// Sent as basic credentials unless empty.
  std::string User;
  std::string Password;
};

/// Posts batches in Thrift's binary protocol to a Jaeger collector.
std::unique_ptr<Exporter> NewJaegerCollectorExporter(CollectorEndpoint endpoint, const Origin& origin);

/// Sends datagrams in Thrift's compact protocol to a Jaeger agent at "host:port". The host is looked up again after
/// `reconnectInterval`, unless that is zero. A span that fits into no datagram fails the export, but not the others.
std::unique_ptr<Exporter> NewJaegerAgentExporter(std::string address, Duration reconnectInterval, const Origin& origin,
                                                 const tasks::Clock& clock);

/// Calls the trace service of an OTLP receiver at "host:port", over gRPC without transport security.
std::unique_ptr<Exporter> NewOTLPExporter(std::string address, Origin origin);

}  // namespace lumeris::tracing::tracingimpl
