#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/cue/cue.h"
#include "base/errors/error.h"
#include "corvane/errors.h"
#include "corvane/version.h"

namespace lumeris::corvane {

class Schema;

enum class ValidationCode : uint16_t {
  KindConflict = 1,  ///< Schema and data have no kind in common.
  OutOfBounds = 2,   ///< The kind fits, the value doesn't.
  MissingField = 4,
  UnknownField = 8,
};

/// Where the data doesn't fit its schema, for people.
struct FailureReport {
  std::string Lineage;
  SyntacticVersion Version;
  std::vector<std::string> Path;  ///< As the data has it.
  ValidationCode Code = ValidationCode::KindConflict;
  std::string Expected;  ///< By the schema. Empty for an unknown field.
  std::string Found;     ///< In the data. Empty for a missing field.
  std::vector<cue::Position> SchemaPositions;
  std::vector<cue::Position> DataPositions;

  std::string Text() const;
  Error Cause() const { return ErrInvalidData; }
};

/// The payload of the error for data that doesn't fit: a `FailureReport` for each place, and what the evaluator says of
/// anything else.
struct ValidationFailure {
  std::vector<Error> All;

  std::string Text() const;
  Error Cause() const { return ErrInvalidData; }
};

/// Puts an evaluator's error in terms of the schema that the data was held against. Any other error stays as it is.
Error ReportFailures(const Error& error, const Schema& schema);

}  // namespace lumeris::corvane
