#include "base/grpc/channel.h"
#include "base/protobuf/writer.h"
#include "base/text/byte_order.h"
#include "pkg/infra/tracing/tracingimpl/exporters.h"

namespace lumeris::tracing::tracingimpl {
namespace {

using protobuf::IfZero;
using protobuf::Writer;

constexpr std::string_view ExportMethod = "/opentelemetry.proto.collector.trace.v1.TraceService/Export";

// The numbers of the fields, by message.
struct RequestField {
  enum : uint32_t { ResourceSpans = 1 };
};
struct ResourceSpansField {
  enum : uint32_t { Resource = 1, ScopeSpans };
};
struct ResourceField {
  enum : uint32_t { Attributes = 1 };
};
struct ScopeSpansField {
  enum : uint32_t { Scope = 1, Spans };
};
struct ScopeField {
  enum : uint32_t { Name = 1 };
};
struct KeyValueField {
  enum : uint32_t { Key = 1, Value };
};
struct ValueField {
  enum : uint32_t { String = 1, Bool, Int, Double };
};
/// The first fields of both spans and links.
struct IdentityField {
  enum : uint32_t { Trace = 1, Span, TraceState };
};
struct SpanField {
  enum : uint32_t {
    ParentID = 4,
    Name,
    Kind,
    Start,
    End,
    Attributes,
    DroppedAttributes,
    Events,
    DroppedEvents,
    Links,
    DroppedLinks,
    Status,
  };
};
struct EventField {
  enum : uint32_t { Time = 1, Name, Attributes, DroppedAttributes };
};
struct StatusField {
  enum : uint32_t { Message = 2, Code };
};

int KindNumber(SpanKind kind) {
  switch (kind) {
    case SpanKind::Internal:
      return 1;
    case SpanKind::Server:
      return 2;
    case SpanKind::Client:
      return 3;
  }
  return 0;
}

std::string IDBytes(uint64_t id) {
  std::string bytes;
  text::AppendBigEndian(bytes, id);
  return bytes;
}

uint64_t UnixNano(const Time& time) {
  return static_cast<uint64_t>(time.UnixNano());
}

void WriteValue(Writer& writer, const std::string& value) {
  writer.String(ValueField::String, value, IfZero::Write);
}

void WriteValue(Writer& writer, bool value) {
  writer.Bool(ValueField::Bool, value, IfZero::Write);
}

void WriteValue(Writer& writer, int64_t value) {
  writer.Int(ValueField::Int, value, IfZero::Write);
}

void WriteValue(Writer& writer, double value) {
  writer.Double(ValueField::Double, value, IfZero::Write);
}

void WriteAttributes(Writer& writer, uint32_t field, const Attributes& attributes) {
  const auto writeValue = [&writer](const auto& value) { WriteValue(writer, value); };
  for (const Attribute& attribute : attributes) {
    writer.Message(field, [&] {
      writer.String(KeyValueField::Key, attribute.Key);
      writer.Message(KeyValueField::Value, [&] { std::visit(writeValue, attribute.Value); });
    });
  }
}

void WriteIdentity(Writer& writer, const SpanContext& span) {
  writer.Bytes(IdentityField::Trace, IDBytes(span.Trace.High) + IDBytes(span.Trace.Low));
  writer.Bytes(IdentityField::Span, IDBytes(span.SpanID));
  writer.String(IdentityField::TraceState, span.TraceState);
}

void WriteEvent(Writer& writer, const Event& event) {
  writer.Fixed64(EventField::Time, UnixNano(event.At));
  writer.String(EventField::Name, event.Name);
  WriteAttributes(writer, EventField::Attributes, event.Attributes);
  writer.Uint(EventField::DroppedAttributes, event.DroppedAttributes);
}

void WriteStatus(Writer& writer, const SpanData& span) {
  constexpr int OkNumber = 1;
  constexpr int ErrorNumber = 2;
  writer.String(StatusField::Message, span.StatusDescription);
  if (span.Status != StatusCode::Unset) {
    writer.Int(StatusField::Code, span.Status == StatusCode::Ok ? OkNumber : ErrorNumber);
  }
}

void WriteSpan(Writer& writer, const SpanData& span) {
  WriteIdentity(writer, span.Context);
  if (span.Context.ParentID != 0) {
    writer.Bytes(SpanField::ParentID, IDBytes(span.Context.ParentID));
  }
  writer.String(SpanField::Name, span.Name);
  writer.Int(SpanField::Kind, KindNumber(span.Kind));
  writer.Fixed64(SpanField::Start, UnixNano(span.Start));
  writer.Fixed64(SpanField::End, UnixNano(span.Start + span.Elapsed));
  WriteAttributes(writer, SpanField::Attributes, span.Attributes);
  writer.Uint(SpanField::DroppedAttributes, span.DroppedAttributes);
  for (const Event& event : span.Events) {
    writer.Message(SpanField::Events, [&] { WriteEvent(writer, event); });
  }
  writer.Uint(SpanField::DroppedEvents, span.DroppedEvents);
  for (const SpanContext& link : span.Links) {
    writer.Message(SpanField::Links, [&] { WriteIdentity(writer, link); });
  }
  writer.Uint(SpanField::DroppedLinks, span.DroppedLinks);
  writer.Message(SpanField::Status, [&] { WriteStatus(writer, span); });
}

void WriteResourceSpans(Writer& writer, const Origin& origin, std::span<const SpanData> spans) {
  writer.Message(ResourceSpansField::Resource,
                 [&] { WriteAttributes(writer, ResourceField::Attributes, origin.Resource); });
  writer.Message(ResourceSpansField::ScopeSpans, [&] {
    writer.Message(ScopeSpansField::Scope, [&] { writer.String(ScopeField::Name, origin.Scope); });
    for (const SpanData& span : spans) {
      writer.Message(ScopeSpansField::Spans, [&] { WriteSpan(writer, span); });
    }
  });
}

class OTLPExporter final : public Exporter {
 public:
  OTLPExporter(std::string address, Origin origin) : channel(std::move(address)), origin(std::move(origin)) {}

  Result<> Export(const Context& ctx, std::span<const SpanData> spans) override {
    Writer writer;
    writer.Message(RequestField::ResourceSpans, [&] { WriteResourceSpans(writer, origin, spans); });
    return channel.Call(ctx, ExportMethod, std::move(writer).Finish()).Status();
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
