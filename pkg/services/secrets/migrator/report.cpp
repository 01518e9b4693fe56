/*
 * Turns the outcome of a migration into log lines. A `Report` picks one set of phrases when it is
 * built, by direction and by the form of its source, and its methods fill in the id, table and
 * column. The phrases differ in what they already say, so the methods also decide which details to
 * add as separate fields. Tests compare these texts literally, so a changed phrase needs a changed
 * test.
 */
#include "pkg/services/secrets/migrator/report.h"

#include <map>

#include "base/text/strings.h"

namespace lumeris::secrets::migrator {

// The views point to string literals, so copying them, as `map` does with the first phrase of
// `column`, is cheap and cannot leave them dangling.
struct Report::Wording {
  std::string_view Unreadable;
  // Must have an entry for `Decrypt`, because `RowFailed` looks that one up with `at`, which
  // throws when it is missing.
  std::map<Step, std::string_view> Failed;  ///< "%d" is the row's id. A step that is missing reads as `Decrypt`.
  std::string_view WithErrors;              ///< In these two a last "%s" is the table, one before it the column.
  std::string_view Successfully;
};

namespace {

using Wording = Report::Wording;

// The tables are static, built on the first call and kept until the program ends, which is what
// lets a `Report` hold a mere reference to one.
const Wording& ReEncryptionWording(Form form) {
  static const Wording column{
      "Could not find any secret to re-encrypt",
      {{Step::Decode, "Could not decode base64-encoded secret while re-encrypting it"},
       {Step::Decrypt, "Could not decrypt secret while re-encrypting it"},
       {Step::Encrypt, "Could not encrypt secret while re-encrypting it"},
       {Step::Update, "Could not update secret while re-encrypting it"}},
      "Column %s from %s has been re-encrypted with errors",
      "Column %s from %s has been re-encrypted successfully",
  };
  // Has no entry for `Decode`, `Load` or `Marshal`. A data source whose base64 is broken is
  // therefore logged as "Could not decrypt secrets while re-encrypting them", and only the error
  // field tells the actual cause.
  static const Wording map{
      column.Unreadable,
      {{Step::Decrypt, "Could not decrypt secrets while re-encrypting them"},
       {Step::Encrypt, "Could not re-encrypt secrets"},
       {Step::Update, "Could not update secrets while re-encrypting them"}},
      "Secure json data secrets from %s have been re-encrypted with errors",
      "Secure json data secrets from %s have been re-encrypted successfully",
  };
  // Names its table in the text and has no placeholders, so the id and the key are added as fields
  // by `RowFailed`.
  static const Wording alerting{
      "Could not find any alert_configuration secret to re-encrypt",
      {{Step::Load, "Could not load alert_configuration while re-encrypting it"},
       {Step::Decode, "Could not decode base64-encoded alert_configuration secret"},
       {Step::Decrypt, "Could not decrypt alert_configuration secret"},
       {Step::Encrypt, "Could not re-encrypt alert_configuration secret"},
       {Step::Marshal, "Could not marshal alert_configuration while re-encrypting it"},
       {Step::Update, "Could not update alert_configuration secret while re-encrypting it"}},
      "Alerting configuration secrets have been re-encrypted with errors",
      "Alerting configuration secrets have been re-encrypted successfully",
  };
  // Every form other than these two gets the wording of a plain column.
  return form == Form::AlertingConfiguration ? alerting : form == Form::JSONMap ? map : column;
}

const Wording& RollBackWording(Form form) {
  static const Wording column{
      "Could not find any secret to roll back",
      {{Step::Decode, "Could not decode base64-encoded secret while rolling it back"},
       {Step::Decrypt, "Could not decrypt secret while rolling it back"},
       {Step::Encrypt, "Could not encrypt secret while rolling it back"},
       {Step::Update, "Could not update secret while rolling it back"}},
      "Column %s from %s has been rolled back with errors",
      "Column %s from %s has been rolled back successfully",
  };
  static const Wording map{
      column.Unreadable,
      {{Step::Decrypt, "Could not decrypt secrets while rolling them back"},
       {Step::Encrypt, "Could not re-encrypt secrets while rolling them back"},
       {Step::Update, "Could not update secrets while rolling them back"}},
      "Secure json data secrets from %s have been rolled back with errors",
      "Secure json data secrets from %s have been rolled back successfully",
  };
  // Carries the id inside the text, unlike its counterpart for re-encryption. `RowFailed` must
  // then not add it a second time as a field.
  static const Wording alerting{
      "Could not find any alert_configuration secret to roll back",
      {{Step::Load, "Could not load configuration (alert_configuration with id: %d) while rolling it back"},
       {Step::Decode, "Could not decode base64-encoded secret (alert_configuration with id: %d, key)"},
       {Step::Decrypt, "Could not decrypt secret (alert_configuration with id: %d, key)"},
       {Step::Encrypt, "Could not re-encrypt secret (alert_configuration with id: %d, key)"},
       {Step::Marshal, "Could not marshal configuration (alert_configuration with id: %d) while rolling it back"},
       {Step::Update, "Could not update secret (alert_configuration with id: %d) while rolling it back"}},
      "Alerting configuration secrets have been rolled back with errors",
      "Alerting configuration secrets have been rolled back successfully",
  };
  return form == Form::AlertingConfiguration ? alerting : form == Form::JSONMap ? map : column;
}

}  // namespace

const log::Logger& Logger() {
  static const log::Logger logger = log::New("secrets.migrations");
  return logger;
}

// Keeps a reference to `source`, which must outlive the report.
Report::Report(const Source& source, Direction direction)
    : source(source),
      direction(direction),
      wording(direction == Direction::ReEncrypt ? ReEncryptionWording(source.Form) : RollBackWording(source.Form)) {}

// For a source whose rows could not be read at all, so there is no id to give.
void Report::Unreadable() const {
  if (source.Form == Form::AlertingConfiguration) {
    Logger().Warn(wording.Unreadable);
  } else {
    Logger().Warn(wording.Unreadable, "table", source.Table);
  }
}

void Report::RowFailed(int64_t id, const Error& error) const {
  // An error without a step, such as one from writing the row, gets `Update` and an empty key. The
  // log still receives the original error, not this wrapper.
  const StepError failure = error.As<StepError>() != nullptr ? *error.As<StepError>() : StepError{Step::Update, error};
  const std::string_view format =
      wording.Failed.at(wording.Failed.contains(failure.Step) ? failure.Step : Step::Decrypt);
  // With id 3, "(alert_configuration with id: %d)" becomes "(alert_configuration with id: 3)".
  // Phrases without the placeholder pass unchanged.
  const std::string message = text::ReplaceAll(format, "%d", std::to_string(id));
  if (source.Form != Form::AlertingConfiguration) {
    Logger().Warn(message, "table", source.Table, "id", id, "error", error);
  } else if (direction == Direction::RollBack) {
    // The key is empty when the failure concerns the whole document, as with `Load` and `Marshal`,
    // and the field is then left out.
    failure.Key.empty() ? Logger().Warn(message, "error", error)
                        : Logger().Warn(message, "key", failure.Key, "error", error);
  } else {
    failure.Key.empty() ? Logger().Warn(message, "id", id, "error", error)
                        : Logger().Warn(message, "id", id, "key", failure.Key, "error", error);
  }
}

void Report::Finished(bool succeeded) const {
  std::string message(succeeded ? wording.Successfully : wording.WithErrors);
  // Two placeholders mean column and then table, so the first is filled here and the last one
  // below: "Column %s from %s" becomes "Column value from secrets". With a single one, as in the
  // JSON map's phrases, only the table is filled in, and the alerting phrases have none.
  if (text::Count(message, "%s") == 2) {
    message = text::Replace(message, "%s", source.Column, 1);
  }
  message = text::ReplaceAll(message, "%s", source.Table);
  succeeded ? Logger().Info(message) : Logger().Warn(message);
}

}  // namespace lumeris::secrets::migrator
