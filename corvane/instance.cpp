/*
 * Fills in and strips schema defaults in CUE data, and translates data to later schema versions.
 * Hydrating and dehydrating walk schema and data side by side, pick the fitting alternative for
 * list elements, and fall back to the unchanged data when the walk gives no value. Translation
 * does no mapping of its own: it hands data, lineage and versions to the library's CUE definitions
 * and decodes their answer into records. Each operation returns a new instance and leaves its
 * source as it was.
 */
#include "corvane/instance.h"

#include <algorithm>
#include <optional>

#include "base/text/strings.h"
#include "corvane/library.h"
#include "corvane/lineage.h"

namespace lumeris::corvane {

DESCRIBE(FieldRef, FIELD(Path, .json = "path"), FIELD(Value, .json = "value"));
DESCRIBE(Lacuna, FIELD(SourceFields, .json = "sourceFields,omitempty"),
         FIELD(TargetFields, .json = "targetFields,omitempty"), FIELD(Type, .json = "type"),
         FIELD(Message, .json = "message"));
DESCRIBE(TranslationStep, FIELD(V, .json = "v"), FIELD(Lac, .json = "lacunas"));

namespace {

using Fields = std::vector<std::pair<std::string, cue::Value>>;

bool IsError(const cue::Value& value) {
  return value.Kinds() == cue::Kind::Bottom;
}

/// The first alternative of a schema that the whole value fits.
Result<cue::Value> Branch(const cue::Value& schema, const cue::Value& data) {
  const std::vector<cue::Value> alternatives = schema.Alternatives();
  // A schema without alternatives is returned unchecked, so success here does not mean that the
  // data fits.
  if (alternatives.empty()) {
    return schema;
  }
  const auto fits = [&](const cue::Value& alternative) {
    // Concrete data is required, but defaults count. With the alternatives {type: "sail"} and
    // {type: "engine", power: int | *900}, the data {type: "engine"} conflicts with the first and
    // fits the second.
    return alternative.Unify(data).Validate(cue::Completeness::Concrete).Ok();
  };
  const auto found = std::ranges::find_if(alternatives, fits);
  if (found == alternatives.end()) {
    return errors::New("no branch is found for list");
  }
  return *found;
}

// Recurses through lists and structs and unifies everything else with its schema. A failure below
// a struct field leaves just that field as it was.
Result<cue::Value> Hydrated(const cue::Value& schema, const cue::Value& data) {
  if (schema.Kinds() == cue::Kind::List) {
    const std::optional<cue::Value> constraint = schema.Element();
    if (!constraint) {
      return schema.Unify(data);
    }
    std::vector<cue::Value> items = data.Items();
    for (cue::Value& item : items) {
      // An element that fits no branch ends the work on the whole list, and the caller then keeps
      // the list as it was. A failure deeper inside an element keeps only that element unchanged.
      item = Hydrated(TRY(Branch(*constraint, item)), item).Or(item);
    }
    return schema.Origin()->List(items);
  }
  if (schema.Kinds() != cue::Kind::Struct) {
    return schema.Unify(data);
  }
  // Starting from the data's own fields keeps those that the schema does not declare.
  Fields fields;
  for (const cue::Field& field : data.Fields()) {
    fields.emplace_back(field.Label, field.Value);
  }
  // Optional fields are included, so that one that is present gets its inner defaults. One that is
  // absent is not added.
  for (const cue::Field& declared : schema.Fields(true)) {
    const auto present = std::ranges::find(fields, declared.Label, &Fields::value_type::first);
    if (present != fields.end()) {
      present->second = Hydrated(declared.Value, present->second).Or(present->second);
    } else if (!declared.Optional) {
      // The declared value goes in as it is, and its default shows when it is written out: `int |
      // *3` as 3, `[...string]` as [].
      fields.emplace_back(declared.Label, declared.Value);
    }
  }
  return schema.Origin()->Struct(fields);
}

/// The default of a schema. For an open list the empty list counts only if the schema names it as an alternative.
std::optional<cue::Value> DefaultOf(const cue::Value& schema) {
  std::optional<cue::Value> value = schema.Default();
  const auto isEmptyList = [](const cue::Value& value) {
    return value.Kinds() == cue::Kind::List && value.Items().empty();
  };
  // CUE gives an open list such as `[...string]` the default [] by itself. Without this check an
  // explicit empty list would be taken for a repeated default and vanish.
  if (value && isEmptyList(*value) && std::ranges::none_of(schema.Alternatives(), isEmptyList)) {
    return std::nullopt;
  }
  return value;
}

bool IsDefault(const cue::Value& schema, const cue::Value& data) {
  const std::optional<cue::Value> value = DefaultOf(schema);
  // Subsuming both ways means equality. One way is not enough: int subsumes 3, but 3 does not
  // subsume int.
  return value && data.Subsumes(*value) && value->Subsumes(data);
}

/// Nothing for what only repeats the schema's default. A struct always stays, and so do the elements of a list.
std::optional<cue::Value> Dehydrated(const cue::Value& schema, const cue::Value& data) {
  // Structs come before the comparison with the default, so {open: false} under a default of false
  // shrinks to {} and is not dropped.
  if (schema.Kinds() == cue::Kind::Struct) {
    const std::vector<cue::Field> declared = schema.Fields(true);
    Fields fields;
    for (const cue::Field& field : data.Fields()) {
      const auto known = std::ranges::find(declared, field.Label, &cue::Field::Label);
      std::optional<cue::Value> rest = known == declared.end() ? field.Value : Dehydrated(known->Value, field.Value);
      if (rest) {
        fields.emplace_back(field.Label, *std::move(rest));
      }
    }
    return schema.Origin()->Struct(fields);
  }
  // The list as a whole is compared before its elements. With the default ["1m", "5m"], that same
  // list goes, while ["1m"] stays.
  if (IsDefault(schema, data)) {
    return std::nullopt;
  }
  const std::optional<cue::Value> constraint = schema.Kinds() == cue::Kind::List ? schema.Element() : std::nullopt;
  if (!constraint) {
    return data;
  }
  std::vector<cue::Value> items = data.Items();
  for (cue::Value& item : items) {
    const Result<cue::Value> branch = Branch(*constraint, item);
    // Unlike in hydration, an element without a fitting branch is merely left alone and the others
    // are still reduced.
    if (branch.Ok()) {
      // An element that equals its default is kept, because removing it would shift the ones after
      // it.
      item = Dehydrated(*branch, item).value_or(item);
    }
  }
  return schema.Origin()->List(items);
}

/// One of the library's definitions that act as functions, with its arguments. Throws when they don't suit it.
cue::Value Call(const Library& library, std::string_view name, const Fields& arguments) {
  cue::Value function = library.UnwrapCUE().Lookup(name);
  if (!function.Exists()) {
    errors::Fail("cannot call nonexistent CUE func %q", name);
  }
  for (const auto& [argument, value] : arguments) {
    // Asking first gives an unknown argument a message with its name, before filling it in could
    // turn the function into an error.
    if (!function.Allows(argument)) {
      errors::Fail("CUE func %q does not take an argument named %q", name, argument);
    }
    function = function.Fill(argument, value);
  }
  // The check waits until all arguments are in, since one may conflict with another that is filled
  // later.
  for (const auto& [argument, value] : arguments) {
    const cue::Value filled = function.Lookup(argument);
    if (IsError(filled)) {
      errors::Fail("err on arg %q to CUE func %q: %s", argument, name, filled.Validate().Err());
    }
  }
  return function;
}

std::vector<FieldRef> FieldRefs(const cue::Value& list) {
  std::vector<FieldRef> refs;
  for (const cue::Value& ref : list.Items()) {
    // A path that can't be read becomes empty and a value null, so a malformed reference does not
    // fail the translation.
    refs.push_back({ref.Get("path").AsString().Or(""), ref.Get("value").ToJSON().Or(nullptr)});
  }
  return refs;
}

TranslationLacunas Decoded(const cue::Value& list) {
  TranslationLacunas lacunas;
  for (const cue::Value& step : list.Items()) {
    const auto number = [&](std::string_view path) { return static_cast<uint64_t>(step.Lookup(path).AsInt64().Or(0)); };
    TranslationStep& decoded = lacunas.Steps.emplace_back();
    decoded.V = {number("v[0]"), number("v[1]")};
    for (const cue::Value& lacuna : step.Get("lacunas").Items()) {
      // In CUE the type is a struct, of which only the id is kept.
      decoded.Lac.push_back({.SourceFields = FieldRefs(lacuna.Get("sourceFields")),
                             .TargetFields = FieldRefs(lacuna.Get("targetFields")),
                             .Type = static_cast<uint16_t>(lacuna.Lookup("type.id").AsInt64().Or(0)),
                             .Message = lacuna.Get("message").AsString().Or("")});
    }
  }
  return lacunas;
}

// Writes a version as the CUE list that the definitions take: 1.0 becomes [1, 0].
cue::Value AsValue(const cue::Context& context, SyntacticVersion version) {
  return MUST(context.Compile("version", text::Format("[%d, %d]", version.Sequence, version.Schema)));
}

}  // namespace

// Keeps the order of the steps but loses the version at which each lacuna arose.
std::vector<Lacuna> TranslationLacunas::AsList() const {
  std::vector<Lacuna> all;
  for (const TranslationStep& step : Steps) {
    all.insert(all.end(), step.Lac.begin(), step.Lac.end());
  }
  return all;
}

Instance Instance::Hydrate() const {
  return {*schema, Hydrated(schema->UnwrapCUE(), data).Or(data)};
}

Instance Instance::Dehydrate() const {
  // When the whole value equals the schema's default nothing would remain, so the data is kept: an
  // instance needs a value.
  return {*schema, Dehydrated(schema->UnwrapCUE(), data).value_or(data)};
}

std::pair<Instance, TranslationLacunas> Instance::Translate(SyntacticVersion target) const {
  const SyntacticVersion version = schema->Version();
  const Lineage& lineage = schema->Lineage();
  // This comes before the lookup, so an older version is refused as such whether or not the
  // lineage has it. An equal version passes and is translated like a newer one.
  if (target < version) {
    errors::Fail(
        "FIXME translation of instances from newer to older schema is not yet implemented - %s->%s was requested",
        version, target);
  }
  const Result<const corvane::Schema*> found = lineage.Schema(target);
  if (!found.Ok()) {
    errors::Fail("no schema in lineage with version %v, cannot translate", target);
  }
  const Library& library = lineage.Library();
  // The data is first tied to its lineage and current version, because the translating definition
  // takes that linked form and not bare data.
  const cue::Value linked =
      Call(library, "#LinkedInstance",
           {{"inst", data}, {"lin", lineage.UnwrapCUE()}, {"v", AsValue(library.Context(), version)}});
  const cue::Value out =
      Call(library, "#Translate", {{"linst", linked}, {"to", AsValue(library.Context(), target)}}).Get("out");
  // The new instance points to the schema found in the lineage, so it depends on the same lineage
  // as this one.
  return {Instance(**found, out.Lookup("linst.inst")), Decoded(out.Get("lacunas"))};
}

std::pair<Instance, TranslationLacunas> Instance::AsSuccessor() const {
  const corvane::Schema* successor = schema->Successor();
  return successor == nullptr ? std::pair(*this, TranslationLacunas{}) : Translate(successor->Version());
}

void Instance::AsPredecessor() const {
  errors::Fail("TODO translation from newer to older schema is not yet implemented");
}

}  // namespace lumeris::corvane
