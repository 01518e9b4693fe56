/*
 * Turns tokens, JSON values and parsed nodes into the text of one YAML document. Scalars get a
 * style and collections a depth count, and both then pass as events through one emitter that
 * appends the library's output to a string. The first failure is kept beside that emitter and
 * later events are dropped, so a chain of calls may run on and be checked once at the end. The
 * closing events must come last, since the library buffers and looks ahead before it writes.
 */
#include "base/yaml/writer.h"

#include <yaml.h>

#include <cmath>
#include <new>
#include <optional>
#include <utility>

#include "base/json/reader.h"
#include "base/json/value.h"
#include "base/regex/regex.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/yaml/node.h"

namespace lumeris::yaml {
namespace {

/// Whether a plain text would be something else to us or to others. Readers disagree about dates, times of day, merge
/// keys, numbers out of range and the shorter words.
bool NeedsQuotes(std::string_view text) {
  static const regex::Regex ambiguous =
      regex::Regex::MustCompile(R"([yYnN=]|<<|)"
                                R"([-+]?(\.[0-9_]*|[0-9][0-9_]*(\.[0-9_]*)?)([eE][-+]?[0-9_]*)?|)"
                                R"([-+]?0[xXoObB][0-9a-fA-F_]*|)"
                                R"([-+]?[0-9][0-9_]*(:[0-9]+)+(\.[0-9_]*)?|)"
                                R"([0-9]{4}-[0-9]{1,2}-[0-9]{1,2}([Tt \t].*)?)");
  return ImplicitKind(text) != Kind::String || ambiguous.MatchesWhole(text);
}

yaml_scalar_style_t StyleOf(std::string_view text) {
  // Readers fold these line ends in all but double quotes.
  if (text.find("\u2028") != std::string_view::npos || text.find("\u2029") != std::string_view::npos) {
    // This test comes before the one for line feeds, because a text with both kinds of line end
    // would otherwise become a literal block.
    return YAML_DOUBLE_QUOTED_SCALAR_STYLE;
  }
  if (text.find('\n') != std::string_view::npos) {
    return YAML_LITERAL_SCALAR_STYLE;
  }
  // Plain is only a request. The library itself quotes a text like "a: b" whose characters do not
  // allow it, so the check here is needed just for texts that would be read as another type.
  return NeedsQuotes(text) ? YAML_SINGLE_QUOTED_SCALAR_STYLE : YAML_PLAIN_SCALAR_STYLE;
}

/// A number of JSON as all readers of YAML know it: for some, 1e3 without a point and a sign is a text. Integers have
/// no negative zero.
std::string PortableNumber(std::string_view literal) {
  if (literal == "-0") {
    return "-0.0";
  }
  const size_t end = literal.find_first_of("eE");
  if (end == std::string_view::npos) {
    return std::string(literal);
  }
  // 1e3 splits into 1 and 3 and becomes 1.0e+3; 2E-7 keeps its sign and becomes 2.0e-7.
  const std::string_view digits = literal.substr(0, end);
  const std::string_view exponent = literal.substr(end + 1);
  return text::Concat(digits, digits.find('.') == std::string_view::npos ? ".0" : "", "e",
                      exponent.find_first_of("+-") == 0 ? "" : "+", exponent);
}

}  // namespace

/// The emitter of the YAML library. It decides for itself between the styles that a text allows.
struct Writer::Emitter {
  Emitter() {
    if (yaml_emitter_initialize(&library) == 0) {
      throw std::bad_alloc();
    }
    yaml_emitter_set_unicode(&library, 1);
    // A negative width stops the library from folding long lines.
    yaml_emitter_set_width(&library, -1);
    // The library keeps the address of `output`, so an emitter must stay where it was built.
    // Returning 1 reports success.
    yaml_emitter_set_output(
        &library,
        [](void* text, unsigned char* bytes, size_t count) {
          static_cast<std::string*>(text)->append(reinterpret_cast<const char*>(bytes), count);
          return 1;
        },
        &output);
    Emit(yaml_stream_start_event_initialize, YAML_UTF8_ENCODING);
    // The last argument makes the document start implicit, so no --- is written.
    Emit(yaml_document_start_event_initialize, nullptr, nullptr, nullptr, 1);
  }
  Emitter(const Emitter&) = delete;
  Emitter& operator=(const Emitter&) = delete;
  ~Emitter() { yaml_emitter_delete(&library); }

  // Two packs, so that the parameter types come from the library's function alone and arguments
  // such as nullptr convert to them.
  template <class... Parameters, class... Arguments>
  void Emit(int (*initialize)(yaml_event_t*, Parameters...), Arguments... arguments) {
    if (failure) {
      return;
    }
    yaml_event_t event;
    if (initialize(&event, arguments...) == 0) {
      throw std::bad_alloc();
    }
    // The library takes over the event even when it fails, so it is not deleted here. As it queues
    // events to look ahead, a problem may show up only at a later one.
    if (yaml_emitter_emit(&library, &event) == 0) {
      failure = errors::Format("yaml: %s", library.problem != nullptr ? library.problem : "out of memory");
    }
  }

  void Scalar(std::string_view text, yaml_scalar_style_t style) {
    // A request for flow holds for the very next token only; a scalar uses it up without effect.
    flow = false;
    // The explicit length lets a text contain zero bytes. The two ones allow the tag to be left
    // out in plain and in quoted style.
    Emit(yaml_scalar_event_initialize, nullptr, nullptr, reinterpret_cast<const yaml_char_t*>(text.data()),
         static_cast<int>(text.size()), 1, 1, style);
  }

  template <class Initialize, class Style>
  void Begin(Initialize initialize, Style block, Style inFlow) {
    // Depth is counted even after a failure. Once the limit is passed, the recorded failure makes
    // the Emit below do nothing.
    if (++depth > json::MaxDepth && !failure) {
      failure = errors::Format("yaml: nested deeper than %d levels", json::MaxDepth);
    }
    // Collections further inside need no request of their own, as the library stays in flow style
    // until the outer one ends.
    Emit(initialize, nullptr, nullptr, 1, std::exchange(flow, false) ? inFlow : block);
  }

  template <class Initialize>
  void End(Initialize initialize) {
    --depth;
    Emit(initialize);
  }

  yaml_emitter_t library{};
  std::string output;
  size_t depth = 0;
  bool flow = false;
  std::optional<Error> failure;
};

Writer::Writer() : emitter(std::make_unique<Emitter>()) {}

// Defined here because the unique_ptr can delete an Emitter only where its type is complete.
Writer::~Writer() = default;

Writer& Writer::Flow() {
  emitter->flow = true;
  return *this;
}

Writer& Writer::BeginMapping() {
  emitter->Begin(yaml_mapping_start_event_initialize, YAML_BLOCK_MAPPING_STYLE, YAML_FLOW_MAPPING_STYLE);
  return *this;
}

Writer& Writer::EndMapping() {
  emitter->End(yaml_mapping_end_event_initialize);
  return *this;
}

Writer& Writer::BeginSequence() {
  emitter->Begin(yaml_sequence_start_event_initialize, YAML_BLOCK_SEQUENCE_STYLE, YAML_FLOW_SEQUENCE_STYLE);
  return *this;
}

Writer& Writer::EndSequence() {
  emitter->End(yaml_sequence_end_event_initialize);
  return *this;
}

Writer& Writer::Null() {
  return Plain("null");
}

Writer& Writer::Bool(bool value) {
  return Plain(text::FormatBool(value));
}

Writer& Writer::Int(int64_t value) {
  return Plain(text::FormatInt(value));
}

Writer& Writer::Uint(uint64_t value) {
  return Plain(text::FormatUint(value));
}

Writer& Writer::Double(double value) {
  if (std::isfinite(value)) {
    return Plain(PortableNumber(text::FormatFloat(value, text::FloatLayout::General)));
  }
  // NaN is tested first: it is not less than 0 and would come out as .inf.
  return Plain(std::isnan(value) ? ".nan" : value < 0 ? "-.inf" : ".inf");
}

Writer& Writer::Text(std::string_view text) {
  // The library answers bad UTF-8 with the same 0 as a lack of memory, which Emit would turn into
  // bad_alloc.
  if (text::IsValidUtf8(text)) {
    emitter->Scalar(text, StyleOf(text));
  } else {
    Fail(errors::New("yaml: a text is not UTF-8"));
  }
  return *this;
}

Writer& Writer::Plain(std::string_view text) {
  emitter->Scalar(text, YAML_PLAIN_SCALAR_STYLE);
  return *this;
}

Writer& Writer::Write(const json::Value& value) {
  // This also bounds the recursion, since nesting beyond the limit sets the failure.
  if (Failed()) {
    return *this;
  }
  switch (value.GetKind()) {
    case json::Kind::Null:
      return Null();
    case json::Kind::Bool:
      return Bool(value.AsBool().value_or(false));
    case json::Kind::Number: {
      const std::optional<double> number = value.AsDouble();
      // The literal is kept, so 1.50 stays 1.50 and long integers lose no digits to a double.
      return number && !std::isfinite(*number) ? Double(*number) : Plain(PortableNumber(value.NumberText()));
    }
    case json::Kind::String:
      return Text(value.AsString().value_or(""));
    case json::Kind::Array:
      BeginSequence();
      for (const json::Value& item : value.Items()) {
        Write(item);
      }
      return EndSequence();
    case json::Kind::Object:
      BeginMapping();
      for (const json::Member& member : value.Members()) {
        // Keys go through Text as well, so a key like n gets its quotes.
        Text(member.Key()).Write(member.GetValue());
      }
      return EndMapping();
  }
  return *this;
}

Writer& Writer::Write(const Node& node) {
  if (Failed()) {
    return *this;
  }
  // Floats do not go through JSON, which has no notation for infinities and NaN.
  if (node.GetKind() == Kind::Float) {
    return Double(node.AsDouble().value_or(0));
  }
  if (node.IsScalar()) {
    return Write(node.ToJson());
  }
  if (node.GetKind() == Kind::Sequence) {
    BeginSequence();
    for (const Node& item : node.Items()) {
      Write(item);
    }
    return EndSequence();
  }
  BeginMapping();
  for (const auto& [key, value] : node.Entries()) {
    // A key is written like any other node, so it may itself be a sequence or mapping.
    Write(key).Write(value);
  }
  return EndMapping();
}

void Writer::Fail(Error error) {
  if (!emitter->failure) {
    emitter->failure = std::move(error);
  }
}

bool Writer::Failed() const {
  return emitter->failure.has_value();
}

Result<> Writer::Status() const {
  return Failed() ? Result<>(*emitter->failure) : Result<>();
}

Result<std::string> Writer::Finish() {
  // After a failure both calls do nothing and Status hands the failure on. A collection still open
  // makes the library refuse the document end.
  emitter->Emit(yaml_document_end_event_initialize, 1);
  emitter->Emit(yaml_stream_end_event_initialize);
  TRY(Status());
  return std::move(emitter->output);
}

}  // namespace lumeris::yaml
