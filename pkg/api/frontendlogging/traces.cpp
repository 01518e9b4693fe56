#include "pkg/api/frontendlogging/traces.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"

namespace lumeris::frontendlogging {

DESCRIBE_OPAQUE(Traces);

namespace {

/// A message of the protocol, or a plain type. Of the latter, wide integers come as texts or numbers, and ids as
/// hexadecimal digits.
enum class Type : uint8_t {
  Text,
  Bool,
  Double,
  Int,
  WideInt,
  WideUint,
  ID,
  Batch,
  ResourceSpans,
  Resource,
  ScopeSpans,
  Scope,
  Span,
  Event,
  Link,
  Status,
  KeyValue,
  AnyValue,
  Values,
  KeyValues,
};

constexpr struct {
  Type Of;
  std::string_view Key;
  Type Holds;
  bool Many = false;
} Members[] = {
    {Type::Batch, "resourceSpans", Type::ResourceSpans, true},
    {Type::ResourceSpans, "resource", Type::Resource},
    {Type::ResourceSpans, "scopeSpans", Type::ScopeSpans, true},
    {Type::ResourceSpans, "instrumentationLibrarySpans", Type::ScopeSpans, true},
    {Type::ResourceSpans, "schemaUrl", Type::Text},
    {Type::Resource, "attributes", Type::KeyValue, true},
    {Type::Resource, "droppedAttributesCount", Type::Int},
    {Type::ScopeSpans, "scope", Type::Scope},
    {Type::ScopeSpans, "instrumentationLibrary", Type::Scope},
    {Type::ScopeSpans, "spans", Type::Span, true},
    {Type::ScopeSpans, "schemaUrl", Type::Text},
    {Type::Scope, "name", Type::Text},
    {Type::Scope, "version", Type::Text},
    {Type::Scope, "attributes", Type::KeyValue, true},
    {Type::Scope, "droppedAttributesCount", Type::Int},
    {Type::Span, "traceId", Type::ID},
    {Type::Span, "spanId", Type::ID},
    {Type::Span, "traceState", Type::Text},
    {Type::Span, "parentSpanId", Type::ID},
    {Type::Span, "name", Type::Text},
    {Type::Span, "kind", Type::Int},
    {Type::Span, "startTimeUnixNano", Type::WideUint},
    {Type::Span, "endTimeUnixNano", Type::WideUint},
    {Type::Span, "attributes", Type::KeyValue, true},
    {Type::Span, "droppedAttributesCount", Type::Int},
    {Type::Span, "events", Type::Event, true},
    {Type::Span, "droppedEventsCount", Type::Int},
    {Type::Span, "links", Type::Link, true},
    {Type::Span, "droppedLinksCount", Type::Int},
    {Type::Span, "status", Type::Status},
    {Type::Event, "timeUnixNano", Type::WideUint},
    {Type::Event, "name", Type::Text},
    {Type::Event, "attributes", Type::KeyValue, true},
    {Type::Event, "droppedAttributesCount", Type::Int},
    {Type::Link, "traceId", Type::ID},
    {Type::Link, "spanId", Type::ID},
    {Type::Link, "traceState", Type::Text},
    {Type::Link, "attributes", Type::KeyValue, true},
    {Type::Link, "droppedAttributesCount", Type::Int},
    {Type::Status, "message", Type::Text},
    {Type::Status, "code", Type::Int},
    {Type::KeyValue, "key", Type::Text},
    {Type::KeyValue, "value", Type::AnyValue},
    {Type::AnyValue, "stringValue", Type::Text},
    {Type::AnyValue, "boolValue", Type::Bool},
    {Type::AnyValue, "intValue", Type::WideInt},
    {Type::AnyValue, "doubleValue", Type::Double},
    {Type::AnyValue, "arrayValue", Type::Values},
    {Type::AnyValue, "kvlistValue", Type::KeyValues},
    {Type::AnyValue, "bytesValue", Type::Text},
    {Type::Values, "values", Type::AnyValue, true},
    {Type::KeyValues, "values", Type::KeyValue, true},
};

bool IsValid(const json::Value& value, Type type);

bool AreValid(const json::Value& list, Type type) {
  return list.IsArray() &&
         std::ranges::all_of(list.Items(), [&](const json::Value& item) { return IsValid(item, type); });
}

bool IsMessage(const json::Value& value, Type type) {
  return value.IsObject() && std::ranges::all_of(Members, [&](const auto& member) {
           const json::Value* held = member.Of == type ? value.Find(member.Key) : nullptr;
           return held == nullptr || held->IsNull() ||
                  (member.Many ? AreValid(*held, member.Holds) : IsValid(*held, member.Holds));
         });
}

bool IsValid(const json::Value& value, Type type) {
  const std::string_view text = value.AsString().value_or("");
  switch (type) {
    case Type::Text:
      return value.IsString();
    case Type::Bool:
      return value.IsBool();
    case Type::Double:
      return value.IsNumber();
    case Type::Int:
      return value.AsInt64().has_value();
    case Type::WideInt:
      return value.AsInt64() || text::ParseInt(text);
    case Type::WideUint:
      return value.AsUint64() || text::ParseUint(text);
    case Type::ID:
      return value.IsString() && text.size() % 2 == 0 && std::ranges::all_of(text, text::IsHexDigit);
    default:
      return IsMessage(value, type);
  }
}

}  // namespace

Result<> Traces::ReadJSON(json::Reader& reader) {
  json::Value read = reader.ReadValue();
  TRY(reader.Status());
  if (!IsValid(read, Type::Batch)) {
    return errors::New("traces are not in the encoding of OTLP");
  }
  batch = std::move(read);
  return {};
}

Result<> Traces::WriteJSON(json::Writer& writer) const {
  return batch.WriteJSON(writer);
}

std::vector<json::Value> Traces::SpanSlice() const {
  std::vector<json::Value> spans;
  for (const json::Value& resource : batch["resourceSpans"].Items()) {
    for (const std::string_view scopes : {"instrumentationLibrarySpans", "scopeSpans"}) {
      for (const json::Value& scope : resource[scopes].Items()) {
        const auto found = scope["spans"].Items();
        spans.insert(spans.end(), found.begin(), found.end());
      }
    }
  }
  return spans;
}

}  // namespace lumeris::frontendlogging
