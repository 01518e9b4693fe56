/*
 * Binds a CUE value as a lineage and answers questions about its schemas. BindLineage checks the
 * value, then hands its schemas in order to Append, which holds each against the one before and
 * stores it. The lookups and the steps between neighbours rest on the resulting vector, which is
 * sorted by version and doesn't change once BindLineage has returned.
 */
#include "corvane/lineage.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/strings.h"
#include "corvane/errors.h"
#include "corvane/instance.h"
#include "corvane/library.h"
#include "corvane/report.h"

namespace lumeris::corvane {
namespace {

/// The label under which a schema becomes a definition: "#dashboard00".
std::string DefinitionLabel(std::string_view lineage, SyntacticVersion version) {
  // Quotes, spaces and the like are dropped: "ship's log" at 0.2 gives "#shipslog02". Labels
  // needn't be unique, as Append fills each into the library's value separately.
  std::string label = "#";
  std::ranges::copy_if(lineage, std::back_inserter(label),
                       [](char c) { return text::IsAsciiAlphanumeric(c) || c == '_'; });
  return text::Concat(label, std::to_string(version.Sequence), std::to_string(version.Schema));
}

}  // namespace

// Neighbours in version order are neighbours in the vector, across sequences too. Pointers to
// schemas hold only as long as nothing more is appended.
const Schema* Schema::Successor() const {
  return this == &lineage.schemas.back() ? nullptr : this + 1;
}

const Schema* Schema::Predecessor() const {
  return this == &lineage.schemas.front() ? nullptr : this - 1;
}

SyntacticVersion Schema::LatestVersionInSequence() const {
  return MUST(lineage.LatestVersionInSequence(version.Sequence));
}

Result<Instance> Schema::Validate(const cue::Value& data) const {
  TRY_OR(definition.Check(data), ReportFailures(error, *this));
  return Instance(*this, data);
}

Result<const Schema*> Lineage::Schema(SyntacticVersion version) const {
  // Stops at the first version that isn't below the wanted one, hence the test for equality: 0.3
  // among 0.0, 0.1, 0.2 and 1.0 stops at 1.0.
  const auto found = std::ranges::lower_bound(schemas, version, {}, &corvane::Schema::Version);
  if (found == schemas.end() || found->Version() != version) {
    return errors::Of(ErrNoSchemaWithVersion{name, version});
  }
  return &*found;
}

Result<SyntacticVersion> Lineage::LatestVersionInSequence(uint64_t sequence) const {
  if (sequence > schemas.back().Version().Sequence) {
    return errors::Format("lineage does not contain a sequence with number %v", sequence);
  }
  // Finds the first schema of a later sequence and steps back: for sequence 0 of 0.0, 0.1, 0.2 and
  // 1.0 it stops at 1.0 and returns 0.2.
  const auto next = std::ranges::upper_bound(schemas, sequence, {},
                                             [](const corvane::Schema& schema) { return schema.Version().Sequence; });
  return std::prev(next)->Version();
}

std::optional<Instance> Lineage::ValidateAny(const cue::Value& data) const {
  for (const corvane::Schema& schema : schemas) {
    Result<Instance> instance = schema.Validate(data);
    if (instance) {
      return std::move(instance).Take();
    }
  }
  return std::nullopt;
}

Result<> Lineage::Append(SyntacticVersion version, const cue::Value& schema, const BindOptions& options) {
  const std::string label = DefinitionLabel(name, version);
  if (!schemas.empty() && !options.SkipCompatibilityChecks) {
    const corvane::Schema& previous = schemas.back();
    // Asks whether the new schema accepts what the previous one does. The answer must be yes
    // within a sequence (0.1 after 0.0) and no at the start of the next (1.0 after 0.2).
    const Result<> compatible = schema.Subsumes(previous.UnwrapCUE(), cue::Subsumption::Final);
    if (compatible.Ok() != (version.Schema > 0)) {
      return errors::Of(CompatInvariantError{previous.Version(), version,
                                             compatible ? std::nullopt : std::optional<Error>(compatible.Err())});
    }
  }
  // Filled in under a "#" label, the schema becomes a closed definition for Validate, while the
  // written form stays open for comparisons.
  schemas.push_back(corvane::Schema(*this, version, schema, library.UnwrapCUE().Fill(label, schema).Lookup(label)));
  return {};
}

Result<std::unique_ptr<const Lineage>> BindLineage(const cue::Value& value, const Library& library,
                                                   const BindOptions& options) {
  const std::string path = value.Path();
  const std::string_view place = path.empty() ? "instance root" : std::string_view(path);
  if (!value.Exists()) {
    return path.empty() ? Error(ErrValueNotExist) : errors::Format("%w: path was %q", ErrValueNotExist, path);
  }
  TRY(value.Validate());
  TRY_OR(library.UnwrapCUE().Lookup("#Lineage").Subsumes(value, cue::Subsumption::Final),
         errors::Format("%w (%s): %s", ErrValueNotALineage, place, error));
  std::string name = TRY_OR(value.Get("name").AsString(),
                            errors::Format("%w (%s): name field is not concrete", ErrInvalidLineage, place));

  // Each schema keeps a reference to its lineage, so the lineage must have its final address
  // before the first Append. The private constructor rules out std::make_unique.
  std::unique_ptr<Lineage> lineage(new Lineage(std::move(name), value, library));
  SyntacticVersion version;
  for (const cue::Value& sequence : value.Get("seqs").Items()) {
    version.Schema = 0;
    for (const cue::Value& schema : sequence.Get("schemas").Items()) {
      TRY(lineage->Append(version, schema, options));
      ++version.Schema;
    }
    ++version.Sequence;
  }
  return std::unique_ptr<const Lineage>(std::move(lineage));
}

std::string ErrNoSchemaWithVersion::Text() const {
  return text::Format("lineage %q does not contain a schema with version %v", Lineage, Version);
}

std::string CompatInvariantError::Text() const {
  if (Detail) {
    return std::string(Detail->Text());
  }
  return text::Format("schema %s must be backwards incompatible with schema %s", Later, Earlier);
}

}  // namespace lumeris::corvane
