#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/cue/cue.h"
#include "base/errors/result.h"
#include "corvane/version.h"

namespace lumeris::corvane {

class Instance;
class Library;
class Lineage;

/// One schema of a lineage, which owns it. Immutable.
class Schema {
 public:
  SyntacticVersion Version() const { return version; }
  const corvane::Lineage& Lineage() const { return lineage; }
  /// The schema as it is written, which is open.
  const cue::Value& UnwrapCUE() const { return written; }

  /// The next schema, also that of the next sequence. Null for the lineage's last.
  const Schema* Successor() const;
  /// Null for the lineage's first.
  const Schema* Predecessor() const;
  SyntacticVersion LatestVersionInSequence() const;

  /// Whether the data fits; fields that the schema doesn't declare don't. Data may be incomplete. The error is a
  /// `ValidationFailure`.
  Result<Instance> Validate(const cue::Value& data) const;

 private:
  friend class corvane::Lineage;

  Schema(const corvane::Lineage& lineage, SyntacticVersion version, cue::Value written, cue::Value definition)
      : lineage(lineage), version(version), written(std::move(written)), definition(std::move(definition)) {}

  const corvane::Lineage& lineage;
  SyntacticVersion version;
  cue::Value written;
  cue::Value definition;  ///< Closed, as definitions are.
};

struct BindOptions {
  /// Takes the author's word for what is compatible.
  bool SkipCompatibilityChecks = false;
};

/// The whole history of the schemas of one kind of object. Immutable.
class Lineage {
 public:
  Lineage(const Lineage&) = delete;
  Lineage& operator=(const Lineage&) = delete;

  const std::string& Name() const { return name; }
  const corvane::Library& Library() const { return library; }
  const cue::Value& UnwrapCUE() const { return value; }

  /// The error is an `ErrNoSchemaWithVersion`.
  Result<const corvane::Schema*> Schema(SyntacticVersion version) const;
  Result<SyntacticVersion> LatestVersionInSequence(uint64_t sequence) const;

  /// An instance of the oldest schema that accepts the data.
  std::optional<Instance> ValidateAny(const cue::Value& data) const;

 private:
  friend class corvane::Schema;
  friend Result<std::unique_ptr<const Lineage>> BindLineage(const cue::Value&, const corvane::Library&,
                                                            const BindOptions&);

  Lineage(std::string name, cue::Value value, const corvane::Library& library)
      : name(std::move(name)), value(std::move(value)), library(library) {}

  Result<> Append(SyntacticVersion version, const cue::Value& schema, const BindOptions& options);

  std::string name;
  cue::Value value;
  const corvane::Library& library;
  std::vector<corvane::Schema> schemas;  ///< Oldest first.
};

/// Makes a lineage of a value that is an instance of the library's #Lineage. Within a sequence each schema must accept
/// what the one before it does, and the first of a further sequence must not. The library must outlive the lineage.
Result<std::unique_ptr<const Lineage>> BindLineage(const cue::Value& value, const Library& library,
                                                   const BindOptions& options = {});

/// The payload of the error for a version that a lineage doesn't have.
struct ErrNoSchemaWithVersion {
  std::string Lineage;
  SyntacticVersion Version;

  std::string Text() const;
};

/// The payload of the error for two schemas that are less compatible than they must be, or more.
struct CompatInvariantError {
  SyntacticVersion Earlier;
  SyntacticVersion Later;
  std::optional<Error> Detail;  ///< Where the schemas differ; nothing if they should and don't.

  std::string Text() const;
  const std::optional<Error>& Cause() const { return Detail; }
};

}  // namespace lumeris::corvane
