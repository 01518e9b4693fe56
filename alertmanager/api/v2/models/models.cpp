/*
 * Ties the interface's records to their JSON keys, reads and writes date-times, and checks posted
 * silences. Parsing can leave a required member absent, so Validate has to run before code that
 * dereferences it. The Check overloads go from silence to matcher list to matcher; each object's
 * faults are gathered in a Findings, and a nested error becomes one entry of the outer list.
 */
#include "alertmanager/api/v2/models/models.h"

#include <array>

#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::models {

// Has no list of fields: ReadJSON and WriteJSON below handle the value as a single string.
DESCRIBE_OPAQUE(DateTime);

DESCRIBE(Alert, FIELD(GeneratorURL, .json = "generatorURL,omitempty"), FIELD(Labels, .json = "labels"));

// An inlined member adds its keys to those of the outer object instead of nesting under a key of
// its own.
DESCRIBE(PostableAlert, FIELD(Annotations, .json = "annotations,omitempty"), FIELD(EndsAt, .json = "endsAt"),
         FIELD(StartsAt, .json = "startsAt"), FIELD(Alert, .json = ",inline"));

DESCRIBE(AlertStatus, FIELD(InhibitedBy, .json = "inhibitedBy"), FIELD(SilencedBy, .json = "silencedBy"),
         FIELD(State, .json = "state"));

DESCRIBE(Integration, FIELD(LastNotifyAttempt, .json = "lastNotifyAttempt"),
         FIELD(LastNotifyAttemptDuration, .json = "lastNotifyAttemptDuration,omitempty"),
         FIELD(LastNotifyAttemptError, .json = "lastNotifyAttemptError,omitempty"), FIELD(Name, .json = "name"),
         FIELD(SendResolved, .json = "sendResolved"));

DESCRIBE(Receiver, FIELD(Active, .json = "active"), FIELD(Integrations, .json = "integrations"),
         FIELD(Name, .json = "name"));

// Keys are written in the order given here, which the conversion tests compare as text.
DESCRIBE(GettableAlert, FIELD(Annotations, .json = "annotations"), FIELD(EndsAt, .json = "endsAt"),
         FIELD(Fingerprint, .json = "fingerprint"), FIELD(Receivers, .json = "receivers"),
         FIELD(StartsAt, .json = "startsAt"), FIELD(Status, .json = "status"), FIELD(UpdatedAt, .json = "updatedAt"),
         FIELD(Alert, .json = ",inline"));

DESCRIBE(AlertGroup, FIELD(Alerts, .json = "alerts"), FIELD(Labels, .json = "labels"),
         FIELD(Receiver, .json = "receiver"));

// Of the four, only isEqual may be left out by a client; Check requires the others.
DESCRIBE(Matcher, FIELD(IsEqual, .json = "isEqual,omitempty"), FIELD(IsRegex, .json = "isRegex"),
         FIELD(Name, .json = "name"), FIELD(Value, .json = "value"));

DESCRIBE(Silence, FIELD(Comment, .json = "comment"), FIELD(CreatedBy, .json = "createdBy"),
         FIELD(EndsAt, .json = "endsAt"), FIELD(Matchers, .json = "matchers"), FIELD(StartsAt, .json = "startsAt"));

DESCRIBE(PostableSilence, FIELD(ID, .json = "id,omitempty"), FIELD(Silence, .json = ",inline"));

DESCRIBE(SilenceStatus, FIELD(State, .json = "state"));

DESCRIBE(GettableSilence, FIELD(ID, .json = "id"), FIELD(Status, .json = "status"),
         FIELD(UpdatedAt, .json = "updatedAt"), FIELD(Silence, .json = ",inline"));

DESCRIBE(PeerStatus, FIELD(Address, .json = "address"), FIELD(Name, .json = "name"));

DESCRIBE(ClusterStatus, FIELD(Name, .json = "name,omitempty"), FIELD(Peers, .json = "peers"),
         FIELD(Status, .json = "status"));

DESCRIBE(AlertmanagerConfig, FIELD(Original, .json = "original"));

// The key goVersion differs from the member's name, so renaming the member must not change it.
DESCRIBE(VersionInfo, FIELD(Branch, .json = "branch"), FIELD(BuildDate, .json = "buildDate"),
         FIELD(BuildUser, .json = "buildUser"), FIELD(ToolchainVersion, .json = "goVersion"),
         FIELD(Revision, .json = "revision"), FIELD(Version, .json = "version"));

DESCRIBE(AlertmanagerStatus, FIELD(Cluster, .json = "cluster"), FIELD(Config, .json = "config"),
         FIELD(Uptime, .json = "uptime"), FIELD(VersionInfo, .json = "versionInfo"));

namespace {

/// The forms of date-times, each with or without a fraction of a second.
constexpr std::array<std::string_view, 6> DateTimeLayouts{"%Y-%m-%dT%H:%M:%S%K", "%Y-%m-%dT%H:%M:%S%z",
                                                          "%Y-%m-%dT%H:%M:%S",   "%Y-%m-%dT%H:%MZ",
                                                          "%Y-%m-%dT%H:%M",      "%Y-%m-%d %H:%M:%S"};

// Tries the layouts in order and takes the first that fits: "2024-03-05T12:00" lacks the seconds
// of the first three and the Z of the fourth, so the fifth reads it. If none fits, the error
// returned is that of the last layout tried.
Result<Time> ParseDateTime(std::string_view text) {
  if (text.empty()) {
    // This is 1970, not the zero time that a default DateTime holds.
    return Time::FromUnix(0).UTC();
  }
  Result<Time> parsed;
  for (const std::string_view layout : DateTimeLayouts) {
    parsed = Time::Parse(layout, text);
    if (parsed) {
      break;
    }
  }
  return parsed;
}

/// What is wrong with one object, a text for each finding.
class Findings {
 public:
  template <class T>
  void Require(const std::optional<T>& member, std::string_view key) {
    // Tests presence only: an empty string or a false flag passes.
    if (!member) {
      findings.push_back(text::Format("%s in body is required", key));
    }
  }

  // Keeps the whole text of a failure as one entry, including any heading and line breaks it has.
  // Success adds nothing.
  void Add(const Result<>& outcome) {
    if (!outcome) {
      findings.emplace_back(outcome.Err().Text());
    }
  }

  Result<> Conclude() const {
    if (findings.empty()) {
      return {};
    }
    return errors::Format("validation failure list:\n%s", text::Join(findings, "\n"));
  }

 private:
  std::vector<std::string> findings;
};

Result<> Check(const Matcher& matcher) {
  Findings findings;
  findings.Require(matcher.IsRegex, "isRegex");
  findings.Require(matcher.Name, "name");
  findings.Require(matcher.Value, "value");
  return findings.Conclude();
}

Result<> Check(const std::vector<Matcher>& matchers) {
  if (matchers.empty()) {
    // Concerns a list that is present but empty; an absent one is reported by the caller as
    // required.
    return errors::New("matchers in body should have at least 1 items");
  }
  for (const Matcher& matcher : matchers) {
    TRY(Check(matcher));
  }
  return {};
}

Result<> Check(const Silence& silence) {
  Findings findings;
  findings.Require(silence.Comment, "comment");
  findings.Require(silence.CreatedBy, "createdBy");
  findings.Require(silence.EndsAt, "endsAt");
  findings.Require(silence.Matchers, "matchers");
  // An absent list has just been reported and must not be dereferenced.
  if (silence.Matchers) {
    findings.Add(Check(*silence.Matchers));
  }
  findings.Require(silence.StartsAt, "startsAt");
  return findings.Conclude();
}

}  // namespace

Result<> DateTime::ReadJSON(json::Reader& reader) {
  // A JSON null leaves the value as it was.
  if (reader.SkipNull()) {
    return {};
  }
  const std::string text(reader.ReadString());
  // Must come before the parsing: if a failed read left the text empty, it would pass as the
  // epoch.
  TRY(reader.Status());
  *this = TRY(ParseDateTime(text));
  return {};
}

Result<> DateTime::WriteJSON(json::Writer& writer) const {
  // Three fraction digits are written even for a whole second, as in "12:00:00.000Z"; anything
  // finer than a millisecond is lost in a round trip.
  writer.String(Format(layouts::RFC3339Milli));
  return {};
}

Result<> PostableSilence::Validate() const {
  Findings findings;
  // Adds a further level to the error: a matcher lacking only its name gives the heading three
  // times, from the matcher, the silence and here, and then "name in body is required".
  findings.Add(Check(Silence));
  return findings.Conclude();
}

}  // namespace lumeris::alertmanager::models
