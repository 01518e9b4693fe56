/*
 * Reads, writes and checks the tree of notification policies and converts it to and from the form
 * that alertmanager/ uses. Matchers pass through rows of three strings on their way in and out.
 * ValidateChild derives GroupBy and GroupByAll from GroupByStr, and both Validate and ReadYAML end
 * in it. The conversions copy these derived fields as they stand, so a policy should have been
 * checked before it is converted. Names of receivers and mute times are checked in separate walks.
 */
#include <algorithm>
#include <set>
#include <tuple>

#include "alertmanager/textform/keys.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"

namespace lumeris::ngalert::definitions {

DESCRIBE_AS(ObjectMatchers, std::vector<alertmanager::labels::Matcher>);

DESCRIBE(Route, KEY_IF_SET(Receiver, "receiver"), KEY_IF_SET(GroupByStr, "group_by"),
         FIELD(GroupBy, .json = "-", .yaml = "-"), FIELD(GroupByAll, .json = "-", .yaml = "-"),
         KEY_IF_SET(Match, "match"), KEY_IF_SET(MatchRE, "match_re"), KEY_IF_SET(Matchers, "matchers"),
         KEY_IF_SET(ObjectMatchers, "object_matchers"), KEY_IF_SET(MuteTimeIntervals, "mute_time_intervals"),
         FIELD(Continue, .json = "continue,omitempty", .yaml = "continue"), KEY_IF_SET(Routes, "routes"),
         KEY_IF_SET(GroupWait, "group_wait"), KEY_IF_SET(GroupInterval, "group_interval"),
         KEY_IF_SET(RepeatInterval, "repeat_interval"), KEY_IF_SET(Provenance, "provenance"));

namespace {

using alertmanager::labels::Matcher;
using alertmanager::labels::MatchType;

/// Name, operator and value of each matcher.
using Rows = std::vector<std::vector<std::string>>;

constexpr std::string_view Quote = "\"";

Result<MatchType> ParseOperator(std::string_view text) {
  for (const MatchType type : {MatchType::Equal, MatchType::NotEqual, MatchType::RegexMatch, MatchType::RegexNoMatch}) {
    if (String(type) == text) {
      return type;
    }
  }
  return errors::Format("unsupported match type %q in matcher", text);
}

Result<ObjectMatchers> FromRows(Rows rows) {
  ObjectMatchers matchers;
  for (std::vector<std::string>& row : rows) {
    // A short row is padded with empty strings, so row[1] and row[2] can be read: `["a", "="]`
    // matches an empty value, while `["a"]` fails in ParseOperator for its empty operator.
    row.resize(3);
    // Each end loses one quote at most, and on its own: `"web"` gives `web`, and `""web""` gives
    // `"web"`.
    const std::string_view value = text::TrimSuffix(text::TrimPrefix(row[2], Quote), Quote);
    matchers.push_back(
        TRY(alertmanager::labels::NewMatcher(TRY(ParseOperator(row[1])), std::move(row[0]), std::string(value))));
  }
  // Writing therefore gives the matchers in sorted order, whatever order they were read in.
  std::ranges::sort(matchers);
  return matchers;
}

/// Reading takes a pair of quotes off a value, so one that has quotes gets another pair.
Rows ToRows(const ObjectMatchers& matchers) {
  Rows rows;
  for (const Matcher& matcher : matchers) {
    const std::string& value = matcher.Value();
    // A quote at either end is enough, since reading trims the ends separately: `a"` would come
    // back as `a`, but written as `"a""` it comes back whole.
    const bool hasQuotes = value.starts_with(Quote) || value.ends_with(Quote);
    rows.push_back(
        {matcher.Name(), std::string(String(matcher.Type())), hasQuotes ? text::Concat(Quote, value, Quote) : value});
  }
  return rows;
}

/// Checks a node and all below it, and fills what is derived.
Result<> ValidateChild(Route& route) {
  // Starts afresh because a policy can be checked more than once, by ReadYAML and then by
  // Validate. Labels added a second time would fail as duplicates below.
  route.GroupBy.clear();
  route.GroupByAll = false;
  for (const std::string& label : route.GroupByStr) {
    if (label == "...") {
      route.GroupByAll = true;
    } else {
      route.GroupBy.push_back(label);
    }
  }
  // `...` repeated on its own passes, as it sets a flag and adds no label.
  if (!route.GroupBy.empty() && route.GroupByAll) {
    return errors::New("cannot have wildcard group_by (`...`) and other other labels at the same time");
  }
  std::set<std::string_view> seen;
  for (const std::string& label : route.GroupBy) {
    if (!seen.insert(label).second) {
      return errors::Format("duplicated label %q in group_by, %s %s", label, route.Receiver, route.GroupBy);
    }
  }
  if (route.GroupInterval == Duration::zero()) {
    return errors::New("group_interval cannot be zero");
  }
  if (route.RepeatInterval == Duration::zero()) {
    return errors::New("repeat_interval cannot be zero");
  }
  for (Route& child : route.Routes) {
    TRY(ValidateChild(child));
  }
  return {};
}

/// What our policies and those of alertmanager/ have alike, but for the policies below them.
auto CommonSettings(auto& route) {
  // Tied references let one list serve both to read and to assign. ObjectMatchers and Provenance
  // aren't in it: AsAMRoute adds the former to Matchers, and neither conversion carries the
  // latter.
  return std::tie(route.Receiver, route.GroupByStr, route.GroupBy, route.GroupByAll, route.Match, route.MatchRE,
                  route.Matchers, route.MuteTimeIntervals, route.Continue, route.GroupWait, route.GroupInterval,
                  route.RepeatInterval);
}

}  // namespace

// The assignment comes last, so the matchers stay as they were when reading fails.
Result<> ObjectMatchers::ReadJSON(json::Reader& reader) {
  Rows rows;
  TRY(json::Read(reader, rows));
  *this = TRY(FromRows(std::move(rows)));
  return {};
}

Result<> ObjectMatchers::WriteJSON(json::Writer& writer) const {
  return json::Write(writer, ToRows(*this));
}

Result<> ObjectMatchers::ReadYAML(const yaml::Node& node) {
  Rows rows;
  TRY(yaml::Read(node, rows));
  *this = TRY(FromRows(std::move(rows)));
  return {};
}

Result<> ObjectMatchers::WriteYAML(yaml::Writer& writer) const {
  return yaml::Write(writer, ToRows(*this));
}

Result<> Route::Validate() {
  if (Receiver.empty()) {
    return errors::New("root route must specify a default receiver");
  }
  if (!Match.empty() || !MatchRE.empty()) {
    return errors::New("root route must not have any matchers");
  }
  if (!MuteTimeIntervals.empty()) {
    return errors::New("root route must not have any mute time intervals");
  }
  return ValidateChild(*this);
}

Result<> Route::ValidateReceivers(const std::set<std::string>& names) const {
  // A policy without a receiver is looked up by the empty name, so it passes only if `names` holds
  // that too.
  if (!names.contains(Receiver)) {
    return errors::Format("receiver '%s' does not exist", Receiver);
  }
  for (const Route& child : Routes) {
    TRY(child.ValidateReceivers(names));
  }
  return {};
}

Result<> Route::ValidateMuteTimes(const std::set<std::string>& names) const {
  for (const std::string& name : MuteTimeIntervals) {
    if (!names.contains(name)) {
      return errors::Format("mute time interval '%s' does not exist", name);
    }
  }
  for (const Route& child : Routes) {
    TRY(child.ValidateMuteTimes(names));
  }
  return {};
}

Result<> Route::ReadYAML(const yaml::Node& node) {
  TRY(yaml::ReadWithoutHook(node, *this));
  // The node may be of any policy in the tree, so the rules for the root wait for Validate.
  return ValidateChild(*this);
}

alertmanager::config::Route AsAMRoute(const Route& route) {
  alertmanager::config::Route converted;
  CommonSettings(converted) = CommonSettings(route);
  // Both kinds of matcher end up in one list, Matchers first. AsZephrinRoute can't tell them apart
  // again, so after a round trip ObjectMatchers is empty.
  converted.Matchers.insert(converted.Matchers.end(), route.ObjectMatchers.begin(), route.ObjectMatchers.end());
  std::ranges::transform(route.Routes, std::back_inserter(converted.Routes), AsAMRoute);
  return converted;
}

Route AsZephrinRoute(const alertmanager::config::Route& route) {
  Route converted;
  CommonSettings(converted) = CommonSettings(route);
  std::ranges::transform(route.Routes, std::back_inserter(converted.Routes), AsZephrinRoute);
  return converted;
}

}  // namespace lumeris::ngalert::definitions
