/*
 * Builds Jaeger's structs from the inside out: tags, logs and references are each finished as
 * bytes of their own and then placed into the span as lists. A batch in turn wraps spans that are
 * already encoded, next to a process that is encoded once, in the constructor. Nested bytes must
 * be in the same protocol as the struct around them, so every writer here takes the encoder's
 * `protocol`.
 */
#include "pkg/infra/tracing/tracingimpl/jaeger_encoding.h"

namespace lumeris::tracing::tracingimpl {
namespace {

// The numbers of the fields, by struct.
struct TagField {
  // These numbers identify the fields on the wire, so entries must not be reordered or inserted in
  // between. They count on from the first: `Type` is 2 and `Long` is 6.
  enum : int16_t { Key = 1, Type, String, Double, Bool, Long };
};
struct LogField {
  enum : int16_t { Timestamp = 1, Fields };
};
struct ReferenceField {
  enum : int16_t { Type = 1, TraceLow, TraceHigh, Span };
};
struct SpanField {
  enum : int16_t { TraceLow = 1, TraceHigh, ID, ParentID, Name, References, Flags, Start, Duration, Tags, Logs };
};
struct ProcessField {
  enum : int16_t { ServiceName = 1, Tags };
};
struct BatchField {
  enum : int16_t { Process = 1, Spans };
};

struct TagType {
  // Counts from 0, unlike the field numbers: an integer has type 3 but is stored in field 6.
  enum : int32_t { String, Double, Bool, Long };
};

// The kind of reference for a link; 0 would mean CHILD_OF to Jaeger.
constexpr int32_t FollowsFrom = 1;

// Thrift has no unsigned integers, so the id keeps its bits and may turn negative: UINT64_MAX is
// sent as -1.
int64_t Signed(uint64_t id) {
  return static_cast<int64_t>(id);
}

int64_t UnixMicro(const Time& time) {
  // The division cuts off the rest: 1,700,000,000,123,456,789 nanoseconds become
  // 1,700,000,000,123,456 microseconds.
  return time.UnixNano() / 1000;
}

// The type tells the reader which value field to look at, so each overload must write a matching
// pair. `std::visit` passes the exact type held, so a bool is not taken for a number.
void WriteTagValue(thrift::StructWriter& tag, const std::string& value) {
  tag.I32(TagField::Type, TagType::String);
  tag.String(TagField::String, value);
}

void WriteTagValue(thrift::StructWriter& tag, double value) {
  tag.I32(TagField::Type, TagType::Double);
  tag.Double(TagField::Double, value);
}

void WriteTagValue(thrift::StructWriter& tag, bool value) {
  tag.I32(TagField::Type, TagType::Bool);
  tag.Bool(TagField::Bool, value);
}

void WriteTagValue(thrift::StructWriter& tag, int64_t value) {
  tag.I32(TagField::Type, TagType::Long);
  tag.I64(TagField::Long, value);
}

/// The attributes, and all else for which Jaeger has no field.
Attributes TagsOf(const SpanData& span, const std::string& scope) {
  // Works on a copy, because the span is shared with the caller and stays unchanged.
  Attributes tags = span.Attributes;
  if (!scope.empty()) {
    Set(tags, "otel.library.name", scope);
  }
  if (span.Kind != SpanKind::Internal) {
    Set(tags, "span.kind", span.Kind == SpanKind::Server ? "server" : "client");
  }
  if (span.Status != StatusCode::Unset) {
    Set(tags, "otel.status_code", span.Status == StatusCode::Ok ? "OK" : "ERROR");
  }
  // A failed span gets this tag besides the status code "ERROR"; one with status Ok gets only the
  // code.
  if (span.Status == StatusCode::Error) {
    Set(tags, "error", true);
  }
  if (!span.StatusDescription.empty()) {
    Set(tags, "otel.status_description", span.StatusDescription);
  }
  return tags;
}

}  // namespace

JaegerEncoder::JaegerEncoder(thrift::Protocol protocol, const Origin& origin)
    : protocol(protocol), scope(origin.Scope), process(EncodeProcess(origin.Resource)) {}

std::string JaegerEncoder::EncodeSpan(const SpanData& span) const {
  thrift::StructWriter writer(protocol);
  writer.I64(SpanField::TraceLow, Signed(span.Context.Trace.Low));
  writer.I64(SpanField::TraceHigh, Signed(span.Context.Trace.High));
  writer.I64(SpanField::ID, Signed(span.Context.SpanID));
  writer.I64(SpanField::ParentID, Signed(span.Context.ParentID));
  writer.String(SpanField::Name, span.Name);
  writer.StructList(SpanField::References, EncodeReferences(span.Links));
  writer.I32(SpanField::Flags, span.Context.JaegerFlags());
  writer.I64(SpanField::Start, UnixMicro(span.Start));
  // Whole microseconds, so 2s gives 2,000,000 and anything below 1us gives 0.
  writer.I64(SpanField::Duration, span.Elapsed / 1us);
  writer.StructList(SpanField::Tags, EncodeTags(TagsOf(span, scope)));
  writer.StructList(SpanField::Logs, EncodeLogs(span.Events));
  return std::move(writer).Finish();
}

// The spans must come from `EncodeSpan` of an encoder with the same protocol, as their bytes are
// put in as they are.
std::string JaegerEncoder::EncodeBatch(std::span<const std::string> spans) const {
  thrift::StructWriter writer(protocol);
  writer.Struct(BatchField::Process, process);
  writer.StructList(BatchField::Spans, spans);
  return std::move(writer).Finish();
}

std::string JaegerEncoder::EncodeProcess(const Attributes& resource) const {
  std::string serviceName;
  Attributes tags;
  for (const Attribute& attribute : resource) {
    if (attribute.Key == ServiceNameKey) {
      // Throws `std::bad_variant_access` if the service name is not a text. Without such an
      // attribute the name is sent empty, and of several the last one counts.
      serviceName = std::get<std::string>(attribute.Value);
    } else {
      tags.push_back(attribute);
    }
  }
  thrift::StructWriter writer(protocol);
  writer.String(ProcessField::ServiceName, serviceName);
  writer.StructList(ProcessField::Tags, EncodeTags(tags));
  return std::move(writer).Finish();
}

std::vector<std::string> JaegerEncoder::EncodeTags(const Attributes& attributes) const {
  std::vector<std::string> tags;
  for (const Attribute& attribute : attributes) {
    thrift::StructWriter writer(protocol);
    writer.String(TagField::Key, attribute.Key);
    std::visit([&writer](const auto& value) { WriteTagValue(writer, value); }, attribute.Value);
    tags.push_back(std::move(writer).Finish());
  }
  return tags;
}

std::vector<std::string> JaegerEncoder::EncodeLogs(std::span<const Event> events) const {
  std::vector<std::string> logs;
  for (const Event& event : events) {
    Attributes fields = event.Attributes;
    // A log has only a time and fields, so the name becomes the first field: "query" with rows 7
    // gives event "query", then rows 7. An event without a name gets no such field.
    if (!event.Name.empty()) {
      fields.insert(fields.begin(), {"event", event.Name});
    }
    thrift::StructWriter writer(protocol);
    writer.I64(LogField::Timestamp, UnixMicro(event.At));
    writer.StructList(LogField::Fields, EncodeTags(fields));
    logs.push_back(std::move(writer).Finish());
  }
  return logs;
}

std::vector<std::string> JaegerEncoder::EncodeReferences(std::span<const SpanContext> links) const {
  std::vector<std::string> references;
  for (const SpanContext& link : links) {
    thrift::StructWriter writer(protocol);
    writer.I32(ReferenceField::Type, FollowsFrom);
    writer.I64(ReferenceField::TraceLow, Signed(link.Trace.Low));
    writer.I64(ReferenceField::TraceHigh, Signed(link.Trace.High));
    writer.I64(ReferenceField::Span, Signed(link.SpanID));
    references.push_back(std::move(writer).Finish());
  }
  return references;
}

}  // namespace lumeris::tracing::tracingimpl
