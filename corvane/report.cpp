/*
 * Rewrites the evaluator's failures as reports that name the lineage, version and field.
 * ReportFailures turns each failure into an error of its own, in the same order, and gathers them
 * in a ValidationFailure. The reports hold only data; their text is put together when Text() is
 * called.
 */
#include "corvane/report.h"

#include <algorithm>

#include "base/text/strings.h"
#include "corvane/library.h"
#include "corvane/lineage.h"

namespace lumeris::corvane {
namespace {

std::string Lines(const std::vector<cue::Position>& positions) {
  std::string lines;
  for (const cue::Position& position : positions) {
    lines += text::Format("\n\t\t%s", position);
  }
  return lines;
}

ValidationCode CodeOf(const cue::Failure& failure) {
  switch (failure.Why) {
    case cue::Failure::Reason::Incomplete:
      return ValidationCode::MissingField;
    case cue::Failure::Reason::NotAllowed:
      return ValidationCode::UnknownField;
    default:
      // The kinds are bit sets. A string schema and the number 5 share no bit, which is a conflict
      // of kinds; <13 and 13 are both numbers, so only the value is out of bounds.
      return (failure.SchemaKind & failure.DataKind) == cue::Kind::Bottom ? ValidationCode::KindConflict
                                                                          : ValidationCode::OutOfBounds;
  }
}

Error Report(const cue::Failure& failure, const Schema& schema) {
  // Must come before CodeOf, whose default would class this as a conflict or a bound. Wrapping the
  // failure keeps it reachable through As.
  if (failure.Why == cue::Failure::Reason::Other) {
    return errors::Format(
        "no Corvane handler for CUE error, please file an issue against %s\nto improve this error output!\n\n%w",
        ModulePath, errors::Of(cue::Failures{{failure}}));
  }
  FailureReport report{.Lineage = schema.Lineage().Name(),
                       .Version = schema.Version(),
                       .Code = CodeOf(failure),
                       .Expected = failure.Schema,
                       .Found = failure.Data};
  // An empty path has no label to drop, and stepping past its beginning would be undefined.
  // Otherwise "#ship00", "decks", "1", "size" is reported as decks.1.size.
  if (!failure.Path.empty()) {  // The first label is the schema's own.
    report.Path.assign(failure.Path.begin() + 1, failure.Path.end());
  }
  if (!failure.Positions.empty()) {
    // Relies on the data's positions coming last: the last one names the data's file, and the
    // first position in that file starts the data's part. From s.cue:3:4, d.json:1:2 the schema
    // gets the former and the data the latter.
    const auto data = std::ranges::find(failure.Positions, failure.Positions.back().File, &cue::Position::File);
    report.SchemaPositions.assign(failure.Positions.begin(), data);
    report.DataPositions.assign(data, failure.Positions.end());
  }
  return errors::Of(std::move(report));
}

}  // namespace

std::string FailureReport::Text() const {
  std::string text =
      text::Format("<%s@v%s>.%s: validation failed, data is not an instance:", Lineage, Version, text::Join(Path, "."));
  switch (Code) {
    case ValidationCode::MissingField:
      text += text::Format("\n\tschema specifies that field exists with type %v", Expected);
      text += Lines(SchemaPositions);
      text += "\n\tbut field was absent from data";
      break;
    case ValidationCode::UnknownField:
      text += "\n\tschema is closed and does not specify field";
      text += Lines(SchemaPositions);
      text += text::Format("\n\tbut field exists in data with value %v", Found);
      break;
    // Conflicts of kind and values out of bounds read alike; only Code tells them apart.
    default:
      text += text::Format("\n\tschema expected `%s`", Expected);
      text += Lines(SchemaPositions);
      text += text::Format("\n\tbut data contained `%s`", Found);
  }
  return text + Lines(DataPositions);
}

std::string ValidationFailure::Text() const {
  std::string text;
  for (const Error& error : All) {
    text += error.Text();
    text += '\n';
  }
  return text;
}

Error ReportFailures(const Error& error, const Schema& schema) {
  const auto* failures = error.As<cue::Failures>();
  if (failures == nullptr) {
    return error;
  }
  ValidationFailure reports;
  for (const cue::Failure& failure : failures->All) {
    reports.All.push_back(Report(failure, schema));
  }
  return errors::Of(std::move(reports));
}

}  // namespace lumeris::corvane
