/*
 * Turns a batch of finished spans into one OTLP trace request and sends it over gRPC. RequestFor
 * builds the message from the top down: the origin's resource, one scope under it, then the spans,
 * which SetSpan fills with the help of the smaller setters. These write into messages that the
 * request already owns, so nothing is assembled apart and copied in. The exporter keeps just the
 * channel and the origin between calls.
 */
#include "base/grpc/channel.h"
#include "base/text/byte_order.h"
#include "pkg/infra/tracing/tracingimpl/exporters.h"
#include "pkg/infra/tracing/tracingimpl/otlp.pb.h"

namespace lumeris::tracing::tracingimpl {
namespace {

namespace otlp = opentelemetry::proto::collector::trace::v1;

constexpr std::string_view ExportMethod = "/opentelemetry.proto.collector.trace.v1.TraceService/Export";
// 4 MiB, applied to what the channel receives; the size of a request is not bounded here.
constexpr size_t MaxAnswerSize = 4 << 20;

otlp::Span::Kind KindOf(SpanKind kind) {
  switch (kind) {
    case SpanKind::Internal:
      return otlp::Span::INTERNAL;
    case SpanKind::Server:
      return otlp::Span::SERVER;
    case SpanKind::Client:
      return otlp::Span::CLIENT;
  }
  // Reached by a kind that no case names, so that an odd value still yields a valid message.
  return otlp::Span::UNSPECIFIED;
}

// OTLP carries ids as raw bytes with the most significant first, not as hex: 0xabc becomes 00 00
// 00 00 00 00 0a bc.
std::string IDBytes(uint64_t id) {
  std::string bytes;
  text::AppendBigEndian(bytes, id);
  return bytes;
}

// OTLP timestamps are unsigned, so times are expected to lie at or after 1970.
uint64_t UnixNano(const Time& time) {
  return static_cast<uint64_t>(time.UnixNano());
}

// Visitor for an attribute's variant: overload resolution picks the setter by the type held. A new
// alternative in the variant needs an overload here.
struct ValueSetter {
  void operator()(const std::string& value) const { Out.set_string_value(value); }
  void operator()(bool value) const { Out.set_bool_value(value); }
  void operator()(int64_t value) const { Out.set_int_value(value); }
  void operator()(double value) const { Out.set_double_value(value); }

  otlp::AnyValue& Out;
};

void AddAttributes(auto& out, const Attributes& attributes) {
  for (const Attribute& attribute : attributes) {
    otlp::KeyValue& pair = *out.add_attributes();
    pair.set_key(attribute.Key);
    std::visit(ValueSetter{*pair.mutable_value()}, attribute.Value);
  }
}

/// For spans and links.
void SetIdentity(auto& out, const SpanContext& span) {
  // The high half must come first: together the two make the 16 bytes of a trace id.
  out.set_trace_id(IDBytes(span.Trace.High) + IDBytes(span.Trace.Low));
  out.set_span_id(IDBytes(span.SpanID));
  out.set_trace_state(span.TraceState);
}

void SetEvent(otlp::Span::Event& out, const Event& event) {
  out.set_time_unix_nano(UnixNano(event.At));
  out.set_name(event.Name);
  AddAttributes(out, event.Attributes);
  out.set_dropped_attributes_count(event.DroppedAttributes);
}

void SetStatus(otlp::Status& out, const SpanData& span) {
  out.set_message(span.StatusDescription);
  // An unset status needs no code, as the protobuf default already means unset.
  if (span.Status != StatusCode::Unset) {
    out.set_code(span.Status == StatusCode::Ok ? otlp::Status::OK : otlp::Status::ERROR);
  }
}

void SetSpan(otlp::Span& out, const SpanData& span) {
  SetIdentity(out, span.Context);
  // OTLP takes an empty parent id to mean a root span; eight zero bytes would not be empty.
  if (span.Context.ParentID != 0) {
    out.set_parent_span_id(IDBytes(span.Context.ParentID));
  }
  out.set_name(span.Name);
  out.set_kind(KindOf(span.Kind));
  out.set_start_time_unix_nano(UnixNano(span.Start));
  // The end is derived from the start and the measured duration, so a wall clock set back while
  // the span ran cannot move the end before the start.
  out.set_end_time_unix_nano(UnixNano(span.Start + span.Elapsed));
  AddAttributes(out, span.Attributes);
  out.set_dropped_attributes_count(span.DroppedAttributes);
  for (const Event& event : span.Events) {
    SetEvent(*out.add_events(), event);
  }
  out.set_dropped_events_count(span.DroppedEvents);
  for (const SpanContext& link : span.Links) {
    SetIdentity(*out.add_links(), link);
  }
  out.set_dropped_links_count(span.DroppedLinks);
  SetStatus(*out.mutable_status(), span);
}

otlp::ExportTraceServiceRequest RequestFor(const Origin& origin, std::span<const SpanData> spans) {
  otlp::ExportTraceServiceRequest request;
  otlp::ResourceSpans& ofResource = *request.add_resource_spans();
  AddAttributes(*ofResource.mutable_resource(), origin.Resource);
  otlp::ScopeSpans& ofScope = *ofResource.add_scope_spans();
  ofScope.mutable_scope()->set_name(origin.Scope);
  for (const SpanData& span : spans) {
    SetSpan(*ofScope.add_spans(), span);
  }
  return request;
}

class OTLPExporter final : public Exporter {
 public:
  OTLPExporter(std::string address, Origin origin)
      : channel(net::Network::TCP, std::move(address), {.MaxReceiveSize = MaxAnswerSize}), origin(std::move(origin)) {}

  Result<> Export(const Context& ctx, std::span<const SpanData> spans) override {
    // The request is built anew for each call and copies what it needs from the spans; the call's
    // status becomes the result.
    return channel.Unary<otlp::ExportTraceServiceResponse>(ctx, ExportMethod, RequestFor(origin, spans)).Status();
  }

 private:
  grpc::Channel channel;
  const Origin origin;
};

}  // namespace

std::unique_ptr<Exporter> NewOTLPExporter(std::string address, Origin origin) {
  return std::make_unique<OTLPExporter>(std::move(address), std::move(origin));
}

}  // namespace lumeris::tracing::tracingimpl
