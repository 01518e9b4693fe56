/*
 * Turns YAML nodes into typed values, each with a second copy as written in the file. A reader
 * fetches the text of a scalar, expands its references and parses the result; for objects and
 * lists, the `Transform` functions call each other down the tree and build both copies side by
 * side. Failures of expanding and parsing get the line of a node and quote the written text. The
 * public readers fill their outputs only after everything that can fail, so a failed read leaves
 * them as they were.
 */
#include "pkg/services/provisioning/values/values.h"

#include "base/os/environment.h"
#include "base/regex/regex.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "pkg/setting/expanders.h"

namespace lumeris::provisioning::values {
namespace {

// A name starts with a letter or underscore, so `$5` and a lone `$` stay as they are.
std::string ReplaceVariables(std::string_view text) {
  static const regex::Regex Variable = regex::Regex::MustCompile(R"(\$([A-Za-z_]\w*))");
  return Variable.ReplaceAllWith(text, [](const regex::Match& variable) { return os::GetEnv(variable[1]); });
}

Result<std::string> InterpolateValue(std::string_view text) {
  std::string value;
  std::string_view dollar;
  // Splitting comes before expanding, so a `$$` that an expansion brings in is kept, and `$$WHO`
  // isn't taken for a variable: it splits into an empty piece and `WHO`, joined again as `$WHO`.
  for (const std::string_view piece : text::SplitViews(text, "$$")) {
    // Empty for the first piece, so that the dollar sign goes only between pieces.
    value += dollar;
    value += TRY_OR(setting::ExpandVar(piece, ReplaceVariables),
                    errors::Format("failed to interpolate value '%s': %w", text, error));
    dollar = "$";
  }
  return value;
}

struct Interpolated {
  std::string Value;
  std::string Raw;
};

Error At(const yaml::Node& node, const Error& error) {
  return errors::Format("line %d: %w", node.Line(), error);
}

Result<Interpolated> GetInterpolated(const yaml::Node& node) {
  Interpolated text;
  TRY(yaml::Read(node, text.Raw));
  text.Value = TRY_OR(InterpolateValue(text.Raw), At(node, error));
  return text;
}

/// The parser's own error would show the expanded text, which may hold a secret.
Error Unreadable(const Interpolated& text, const Error& error) {
  return errors::Format("parsing %q: %w", text.Raw, error.Is(text::ErrRange) ? text::ErrRange : text::ErrSyntax);
}

/// An empty text changes nothing.
Result<> ReadInteger(const yaml::Node& node, int64_t& value, std::string& raw, Error (*describe)(const Error&)) {
  const Interpolated text = TRY(GetInterpolated(node));
  // Tests the expanded text: with `$UNSET` for an unset variable, `raw` stays as it was too.
  if (!text.Value.empty()) {
    value = TRY_OR(text::ParseInt(text.Value), At(node, describe(Unreadable(text, error))));
    raw = text.Raw;
  }
  return {};
}

/// A nested value with the same as it stands in the file.
struct Transformed {
  json::Value Value;
  json::Value Raw;
};

// Declared ahead because objects and lists reach it for their members, and it reaches them.
Result<Transformed> TransformInterface(const yaml::Node& node);

/// Leaves out members whose key is no text or, with `takesScalarKeys`, no scalar.
Result<Transformed> TransformMap(const yaml::Node& mapping, bool takesScalarKeys = false) {
  Transformed object{json::Value::Object(), json::Value::Object()};
  for (const auto& [key, value] : mapping.Entries()) {
    if (key.GetKind() == yaml::Kind::String || (takesScalarKeys && key.IsScalar())) {
      const Transformed member = TRY(TransformInterface(value));
      // Keys aren't expanded; both copies share them.
      object.Value.Set(key.Text(), member.Value);
      object.Raw.Set(key.Text(), member.Raw);
    }
  }
  return object;
}

Result<Transformed> TransformSlice(const yaml::Node& sequence) {
  Transformed list{json::Value::Array(), json::Value::Array()};
  for (const yaml::Node& node : sequence.Items()) {
    const Transformed item = TRY(TransformInterface(node));
    list.Value.Append(item.Value);
    list.Raw.Append(item.Raw);
  }
  return list;
}

Result<Transformed> TransformInterface(const yaml::Node& node) {
  switch (node.GetKind()) {
    case yaml::Kind::Mapping:
      return TransformMap(node);
    case yaml::Kind::Sequence:
      return TransformSlice(node);
    case yaml::Kind::String: {
      const Interpolated text = TRY(GetInterpolated(node));
      // Stays a text even when it expands to digits: `$NUMBER` becomes "7", not 7.
      return Transformed{text.Value, text.Raw};
    }
    default: {
      // Other scalars, such as numbers, hold no reference, so both copies are equal.
      const json::Value scalar = node.ToJson();
      return Transformed{scalar, scalar};
    }
  }
}

Result<> RequireObject(const yaml::Node& node) {
  if (node.GetKind() == yaml::Kind::Mapping) {
    return {};
  }
  return At(node, errors::Format("an object is needed here, not this %s", yaml::KindName(node.GetKind())));
}

}  // namespace

DESCRIBE_OPAQUE(IntValue);
DESCRIBE_OPAQUE(Int64Value);
DESCRIBE_OPAQUE(StringValue);
DESCRIBE_OPAQUE(BoolValue);
DESCRIBE_OPAQUE(JSONValue);
DESCRIBE_OPAQUE(StringMapValue);
DESCRIBE_OPAQUE(JSONSliceValue);

// Has the same range as `ReadInt64`; the two differ only in the wording of a failure.
Result<> ReadInt(const yaml::Node& node, int64_t& value, std::string& raw) {
  return ReadInteger(node, value, raw,
                     [](const Error& error) { return errors::Format("cannot convert value int: %w", error); });
}

Result<> ReadInt64(const yaml::Node& node, int64_t& value, std::string& raw) {
  return ReadInteger(node, value, raw, [](const Error& error) { return error; });
}

Result<> ReadString(const yaml::Node& node, std::string& value, std::string& raw) {
  const Interpolated text = TRY(GetInterpolated(node));
  value = text.Value;
  raw = text.Raw;
  return {};
}

Result<> ReadBool(const yaml::Node& node, bool& value, std::string& raw) {
  const Interpolated text = TRY(GetInterpolated(node));
  // Unlike for integers, an empty text is an error here, so a reference to an unset variable fails
  // as well.
  value = TRY_OR(text::ParseBool(text.Value), At(node, Unreadable(text, error)));
  raw = text.Raw;
  return {};
}

Result<> ReadJSON(const yaml::Node& node, json::Value& value, json::Value& raw) {
  TRY(RequireObject(node));
  // Only the outermost object takes scalar keys: `1: x` is kept there but left out of an object
  // within it.
  const Transformed object = TRY(TransformMap(node, /*takesScalarKeys=*/true));
  value = object.Value;
  raw = object.Raw;
  return {};
}

Result<> ReadStringMap(const yaml::Node& node, std::map<std::string, std::string>& value,
                       std::map<std::string, std::string>& raw) {
  std::map<std::string, std::string> texts;
  TRY(yaml::Read(node, texts));
  std::map<std::string, std::string> expanded;
  for (const auto& [key, text] : texts) {
    // The texts have lost their own nodes, so a failure tells the line of the whole map.
    expanded[key] = TRY_OR(InterpolateValue(text), At(node, error));
  }
  value = std::move(expanded);
  raw = std::move(texts);
  return {};
}

Result<> ReadJSONSlice(const yaml::Node& node, std::vector<json::Value>& value, std::vector<json::Value>& raw) {
  if (node.GetKind() != yaml::Kind::Sequence) {
    return At(node, errors::Format("a list is needed here, not this %s", yaml::KindName(node.GetKind())));
  }
  std::vector<json::Value> expanded;
  std::vector<json::Value> written;
  for (const yaml::Node& item : node.Items()) {
    TRY(RequireObject(item));
    for (const yaml::Entry& member : item.Entries()) {
      // `TransformMap` would drop such a member without a word. Deeper objects aren't checked, and
      // lose theirs.
      if (member.Key.GetKind() != yaml::Kind::String) {
        return At(member.Key, errors::New("a key must be a text"));
      }
    }
    const Transformed object = TRY(TransformMap(item));
    expanded.push_back(object.Value);
    written.push_back(object.Raw);
  }
  value = std::move(expanded);
  raw = std::move(written);
  return {};
}

}  // namespace lumeris::provisioning::values
