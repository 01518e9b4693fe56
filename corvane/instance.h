#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/cue/cue.h"
#include "base/json/value.h"
#include "base/records/records.h"
#include "corvane/version.h"

namespace lumeris::corvane {

class Schema;

struct FieldRef {
  std::string Path;
  json::Value Value;
};
RECORD(FieldRef);

/// What a translation could not carry over faithfully.
struct Lacuna {
  std::vector<FieldRef> SourceFields;
  std::vector<FieldRef> TargetFields;
  uint16_t Type = 0;  ///< An id out of #LacunaTypes in lacuna.cue.
  std::string Message;
};
RECORD(Lacuna);

struct TranslationStep {
  SyntacticVersion V;  ///< The version that was reached.
  std::vector<Lacuna> Lac;
};
RECORD(TranslationStep);

/// The steps that left something behind.
struct TranslationLacunas {
  std::vector<TranslationStep> Steps;

  std::vector<Lacuna> AsList() const;
};

/// Data that a schema has accepted. Immutable; the schema's lineage must outlive it.
class Instance {
 public:
  Instance(const corvane::Schema& schema, cue::Value data) : schema(&schema), data(std::move(data)) {}

  const cue::Value& UnwrapCUE() const { return data; }
  const corvane::Schema& Schema() const { return *schema; }

  /// With the schema's defaults for what is missing.
  Instance Hydrate() const;
  /// Without what only repeats the schema's defaults.
  Instance Dehydrate() const;

  /// Throws for an older version, and for one that the lineage doesn't have.
  std::pair<Instance, TranslationLacunas> Translate(SyntacticVersion target) const;
  /// To the next schema. An instance of the last one stays as it is.
  std::pair<Instance, TranslationLacunas> AsSuccessor() const;
  /// Throws: lenses are not yet followed backwards.
  [[noreturn]] void AsPredecessor() const;

 private:
  const corvane::Schema* schema;
  cue::Value data;
};

}  // namespace lumeris::corvane
