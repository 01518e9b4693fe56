/*
 * Reads and writes span contexts in three header formats: W3C, Jaeger and B3. Each Extract checks
 * its own layout and leaves the ids to ParseRemoteSpan, which refuses a context without a usable
 * trace and span id; flags, state, parent and baggage are added only after that. Inject writes a
 * normalized form, so what goes out may differ from what came in. The propagators hold no changing
 * state, and calls need no order.
 */
#include "pkg/infra/tracing/tracingimpl/propagation.h"

#include <algorithm>

#include "base/http/header.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/url/escape.h"

namespace lumeris::tracing::tracingimpl {
namespace {

// Hex digits in 64 bits, which is a span id or one half of a trace id.
constexpr size_t IDDigits = 16;

/// Leading zeros may be missing.
std::optional<uint64_t> ParseID(std::string_view digits) {
  // More than 16 digits could not fit into 64 bits, and an empty text is no id rather than zero.
  if (digits.empty() || digits.size() > IDDigits) {
    return std::nullopt;
  }
  return text::ParseUint(digits, 16).OrNothing();
}

// The last 16 digits are the low half and whatever precedes them the high half.
// "10000000000000abc" has 17 digits, so the high half is "1" and the low half "0000000000000abc".
// More than 32 digits leave over 16 for the high half, which ParseID refuses.
std::optional<TraceID> ParseTraceID(std::string_view digits) {
  const size_t highDigits = digits.size() - std::min(digits.size(), IDDigits);
  // A short id has no high digits. That means zero here, while ParseID would refuse the empty
  // text.
  const std::optional<uint64_t> high = highDigits == 0 ? 0 : ParseID(digits.substr(0, highDigits));
  const std::optional<uint64_t> low = ParseID(digits.substr(highDigits));
  return high && low ? std::optional(TraceID{*high, *low}) : std::nullopt;
}

std::optional<SpanContext> ParseRemoteSpan(std::string_view traceDigits, std::string_view spanDigits) {
  // Unreadable ids become zero, so that one check below refuses them together with ids that really
  // are zero.
  const TraceID trace = ParseTraceID(traceDigits).value_or(TraceID());
  const uint64_t span = ParseID(spanDigits).value_or(0);
  if (!trace.IsValid() || span == 0) {
    return std::nullopt;
  }
  return SpanContext{.Trace = trace, .SpanID = span, .IsRemote = true};
}

// Names are kept with their prefix, so InjectBaggage can send the fields on as they are. Null
// stands for no baggage and spares a span an empty header.
std::shared_ptr<const http::Header> ExtractBaggage(const http::Header& header, std::string_view prefix) {
  http::Header baggage;
  for (const auto& [name, value] : header) {
    if (text::AsciiStartsWithFold(name, prefix)) {
      baggage.Add(name, value);
    }
  }
  return baggage.empty() ? nullptr : std::make_shared<const http::Header>(std::move(baggage));
}

void InjectBaggage(const SpanContext& span, http::Header& header) {
  if (span.Baggage) {
    header.SetAll(*span.Baggage);
  }
}

class W3CPropagator final : public Propagator {
 public:
  std::optional<SpanContext> Extract(const http::Header& header) const override {
    const std::string_view parent = header.Get(ParentHeader);
    if (parent.empty()) {
      return std::nullopt;
    }
    const std::vector<std::string_view> parts = text::SplitViews(parent, "-");
    if (!IsWellFormed(parts)) {
      return std::nullopt;
    }
    std::optional<SpanContext> span = ParseRemoteSpan(parts[1], parts[2]);
    if (span) {
      // Reading the flags without a check is sound only because IsWellFormed has found two hex
      // digits in them. Other bits are ignored: 09 is sampled, 02 is not.
      span->IsSampled = (*ParseID(parts[3]) & SampledFlag) != 0;
      span->TraceState = ExtractState(header);
    }
    return span;
  }

  void Inject(const SpanContext& span, http::Header& header) const override {
    // Goes out as version 00 whatever version came in, with the sampled bit as the only flag.
    // Extra parts of a later version are not passed on.
    header.Set(ParentHeader,
               text::Concat("00-", span.Trace.String(), "-", FormatID(span.SpanID), span.IsSampled ? "-01" : "-00"));
    if (!span.TraceState.empty()) {
      header.Set(StateHeader, span.TraceState);
    }
  }

 private:
  static constexpr std::string_view ParentHeader = "traceparent";
  static constexpr std::string_view StateHeader = "tracestate";
  static constexpr size_t MaxStateMembers = 32;
  static constexpr size_t MaxStateText = 256;

  // Upper case is refused, as the W3C format demands lower case.
  static bool IsLowerHex(std::string_view digits, size_t count) {
    return digits.size() == count && digits.find_first_not_of("0123456789abcdef") == std::string_view::npos;
  }

  /// Version, trace, span and flags. Later versions may add to these.
  static bool IsWellFormed(std::span<const std::string_view> parts) {
    // The count is checked first because the parts are indexed afterwards. Version ff is forbidden
    // by the standard, and version 00 has exactly four parts.
    if (parts.size() < 4 || parts[0] == "ff" || (parts[0] == "00" && parts.size() > 4)) {
      return false;
    }
    return IsLowerHex(parts[0], 2) && IsLowerHex(parts[1], 2 * IDDigits) && IsLowerHex(parts[2], IDDigits) &&
           IsLowerHex(parts[3], 2);
  }

  // One "key=value" with both sides filled. The cut is at the first "=", so a second one ends up
  // in the value and is refused there, as are bytes outside printable ASCII.
  static bool IsStateMember(std::string_view member) {
    const auto [key, value, found] = text::Cut(member, "=");
    const auto fits = [](std::string_view part) { return !part.empty() && part.size() <= MaxStateText; };
    const auto isValueByte = [](char byte) { return byte >= ' ' && byte <= '~' && byte != '='; };
    return fits(key) && key.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_-*/@") == std::string_view::npos &&
           fits(value) && std::ranges::all_of(value, isValueByte);
  }

  /// A malformed state is dropped whole; the trace goes on without it.
  static std::string ExtractState(const http::Header& header) {
    std::vector<std::string_view> members;
    for (const std::string_view list : header.Values(StateHeader)) {
      for (const std::string_view item : text::SplitViews(list, ",")) {
        if (const std::string_view member = http::TrimBlanks(item); !member.empty()) {
          members.push_back(member);
        }
      }
    }
    // The limit holds for all headers together, not for each.
    const bool isValid = members.size() <= MaxStateMembers && std::ranges::all_of(members, IsStateMember);
    return isValid ? text::Join(members, ",") : "";
  }
};

class JaegerPropagator final : public Propagator {
 public:
  explicit JaegerPropagator(JaegerForm form) : isLegacy(form == JaegerForm::Legacy) {}

  std::optional<SpanContext> Extract(const http::Header& header) const override {
    const std::string_view escaped = header.Get(TraceHeader);
    if (escaped.empty()) {
      return std::nullopt;
    }
    // Trace, span, parent and flags. Some clients escape the colons.
    const std::vector<std::string> parts = text::Split(url::QueryUnescape(escaped).Or(""), ":");
    if (parts.size() != 4) {
      return std::nullopt;
    }
    std::optional<SpanContext> span = ParseRemoteSpan(parts[0], parts[1]);
    const std::optional<uint64_t> flags = ParseID(parts[3]);
    if (!span || !flags) {
      return std::nullopt;
    }
    span->IsSampled = (*flags & SampledFlag) != 0;
    // Debug counts only along with sampled: flags 3 set both, flags 2 set neither.
    span->IsDebug = span->IsSampled && (*flags & DebugFlag) != 0;
    if (isLegacy) {
      // An unreadable parent is treated as none and does not cost the trace, unlike unreadable ids
      // or flags.
      span->ParentID = ParseID(parts[2]).value_or(0);
      span->Baggage = ExtractBaggage(header, BaggagePrefix);
    }
    return span;
  }

  void Inject(const SpanContext& span, http::Header& header) const override {
    if (isLegacy) {
      header.Set(TraceHeader, span.LegacyString());
      InjectBaggage(span, header);
    } else {
      // The parent's place is kept with a 0, since readers expect four parts.
      header.Set(TraceHeader,
                 text::Format("%s:%s:0:%x", span.Trace.String(), FormatID(span.SpanID), span.JaegerFlags()));
    }
  }

 private:
  static constexpr std::string_view TraceHeader = "uber-trace-id";
  static constexpr std::string_view BaggagePrefix = "uberctx-";

  const bool isLegacy;
};

class B3Propagator final : public Propagator {
 public:
  std::optional<SpanContext> Extract(const http::Header& header) const override {
    // A missing header reads as an empty text, which is no id, so both ids must be present.
    std::optional<SpanContext> span = ParseRemoteSpan(header.Get(TraceHeader), header.Get(SpanHeader));
    if (span) {
      const std::string_view sampled = header.Get(SampledHeader);
      span->ParentID = ParseID(header.Get(ParentHeader)).value_or(0);
      // Debug implies sampled, whatever the sampled header says.
      span->IsDebug = header.Get(DebugHeader) == "1";
      span->IsSampled = span->IsDebug || sampled == "1" || sampled == "true";
      // Without either header the caller has made no decision. IsSampled is false then too, so
      // this flag is what tells silence from a refusal.
      span->IsUndecided = !span->IsDebug && sampled.empty();
      span->Baggage = ExtractBaggage(header, "baggage-");
    }
    return span;
  }

  void Inject(const SpanContext& span, http::Header& header) const override {
    // A 64-bit trace id goes out with 16 digits again, not padded to 32.
    header.Set(TraceHeader, span.Trace.ShortString());
    header.Set(SpanHeader, FormatID(span.SpanID));
    if (span.ParentID != 0) {
      header.Set(ParentHeader, FormatID(span.ParentID));
    }
    header.Set(SampledHeader, span.IsSampled ? "1" : "0");
    if (span.IsDebug) {
      header.Set(DebugHeader, "1");
    }
    InjectBaggage(span, header);
  }

 private:
  static constexpr std::string_view TraceHeader = "X-B3-TraceId";
  static constexpr std::string_view SpanHeader = "X-B3-SpanId";
  static constexpr std::string_view ParentHeader = "X-B3-ParentSpanId";
  static constexpr std::string_view SampledHeader = "X-B3-Sampled";
  static constexpr std::string_view DebugHeader = "X-B3-Flags";
};

}  // namespace

// Relies on the interface alone, so it serves each format. When nothing is extracted, a span that
// the context already carries stays in place.
Context WithRemoteSpan(const Context& ctx, const Propagator& propagator, const http::Header& header) {
  std::optional<SpanContext> remote = propagator.Extract(header);
  return remote ? WithSpanContext(ctx, std::move(*remote)) : ctx;
}

std::unique_ptr<Propagator> NewW3CPropagator() {
  return std::make_unique<W3CPropagator>();
}

std::unique_ptr<Propagator> NewJaegerPropagator(JaegerForm form) {
  return std::make_unique<JaegerPropagator>(form);
}

std::unique_ptr<Propagator> NewB3Propagator() {
  return std::make_unique<B3Propagator>();
}

}  // namespace lumeris::tracing::tracingimpl
