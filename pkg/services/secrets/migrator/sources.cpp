/*
 * Finds the encrypted payloads inside a stored value, whatever its form, and puts in their place
 * what a callback makes of them. `ReplacePayloads` picks the encoding or the path through the
 * JSON; `IsEmpty` tells beforehand whether there is anything to replace. Failures carry the step
 * at which they arose, and the key of the setting where there is one, for the report to word.
 */
#include "pkg/services/secrets/migrator/sources.h"

#include "base/crypto/encoding.h"
#include "base/json/json.h"

namespace lumeris::secrets::migrator {
namespace {

Result<std::string> ReplaceEncoded(std::string_view encoded, crypto::Base64 variant, const std::string& key,
                                   const PayloadFunc& replace) {
  // Only decoding is labelled here. An error from `replace` passes through as it is, with whatever
  // step the callback gave it.
  const std::string payload =
      TRY_OR(crypto::Base64Decode(encoded, variant), errors::Of(StepError{Step::Decode, error, key}));
  return crypto::Base64Encode(TRY(replace(payload, key)), variant);
}

/// What is absent has nothing in it. What is of another kind may hide secrets from the walk, and is refused.
Result<json::Value> Expect(json::Kind kind, const json::Value& value) {
  if (!value.IsNull() && value.GetKind() != kind) {
    return errors::Format("found %s in place of %s", json::KindName(value.GetKind()), json::KindName(kind));
  }
  return value;
}

/// Adds the objects at the end of a path of member names, in which "*" stands for every item of a list.
Result<> Collect(const json::Value& value, std::span<const std::string_view> path, std::vector<json::Value>& found) {
  if (path.empty()) {
    found.push_back(TRY(Expect(json::Kind::Object, value)));
    // Checks all the settings before any is replaced, so a number or a nested object among them
    // refuses the document.
    for (const json::Member& setting : value.Members()) {
      TRY(Expect(json::Kind::String, setting.GetValue()));
    }
    return {};
  }
  if (path.front() != "*") {
    TRY(Expect(json::Kind::Object, value));
    return Collect(value[path.front()], path.subspan(1), found);
  }
  // With `"receivers":{}` the walk fails here, whereas a null list simply has no items.
  TRY(Expect(json::Kind::Array, value));
  for (const json::Value& item : value.Items()) {
    TRY(Collect(item, path.subspan(1), found));
  }
  return {};
}

Result<std::string> ReplaceInDocument(std::string_view stored, std::initializer_list<std::string_view> path,
                                      const PayloadFunc& replace) {
  const json::Value document = TRY_OR(json::Unmarshal<json::Value>(stored), errors::Of(StepError{Step::Load, error}));
  std::vector<json::Value> objects;  // Each shares its members with the document.
  // The whole document is searched before the first call of `replace`, so one with an unexpected
  // shape fails without any callback.
  TRY_OR(Collect(document, path, objects), errors::Of(StepError{Step::Load, error}));
  for (json::Value& settings : objects) {
    // `Set` changes the object that `settings` shares with the document, so the loop runs over a
    // copy.
    const json::Value before = settings.DeepCopy();
    for (const json::Member& setting : before.Members()) {
      const std::string key(setting.Key());
      const std::string_view encoded = setting.GetValue().AsString().value_or("");
      // A failure on any setting drops the half-changed document, and the caller gets no text to
      // store.
      settings.Set(key, TRY(ReplaceEncoded(encoded, crypto::Base64::Standard, key, replace)));
    }
  }
  return TRY_OR(json::Marshal(document), errors::Of(StepError{Step::Marshal, error}));
}

}  // namespace

// For a map, "{}" and "null" are empty, but "[]" and broken JSON are not: they go on to
// `ReplacePayloads`, which reports them. An alerting configuration never counts as empty, so even
// a blank one is reported as a failure to load.
bool IsEmpty(Form form, std::string_view stored) {
  if (form == Form::JSONMap && !stored.empty()) {
    const Result<json::Value> settings = json::Unmarshal<json::Value>(stored);
    return settings && (settings->IsNull() || (settings->IsObject() && settings->Size() == 0));
  }
  return stored.empty() && form != Form::AlertingConfiguration;
}

Result<std::string> ReplacePayloads(Form form, std::string_view stored, const PayloadFunc& replace) {
  switch (form) {
    case Form::Raw:
      return replace(stored, {});
    case Form::Base64:
      return ReplaceEncoded(stored, crypto::Base64::Standard, {}, replace);
    case Form::Base64Unpadded:
      return ReplaceEncoded(stored, crypto::Base64::StandardUnpadded, {}, replace);
    case Form::JSONMap:
      // The empty path makes the top-level object itself the settings.
      return ReplaceInDocument(stored, {}, replace);
    case Form::AlertingConfiguration:
      return ReplaceInDocument(
          stored, {"alertmanager_config", "receivers", "*", "zephrin_managed_receiver_configs", "*", "secureSettings"},
          replace);
    // Leaves the switch for the return below, which gives the function a result on every route.
    case Form::WriteConfigs:
      break;
  }
  return ReplaceInDocument(stored, {"writeConfigs", "*", "secureSettings"}, replace);
}

}  // namespace lumeris::secrets::migrator
