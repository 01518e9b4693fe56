/*
 * Recognises the browser, system or device in a "User-Agent" by trying regular expressions in the
 * order of their list. Each public function has Compile turn its own list of the built-in YAML
 * into rules, then passes them to Apply on every call. Compile also rewrites the replacements into
 * templates, which Apply fills with the groups of the first rule that matches.
 */
#include "base/useragent/useragent.h"

#include <vector>

#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/yaml/node.h"

namespace lumeris::useragent {
namespace {

/// regexes.yaml of uap-core; see cmake/generated.cmake.
constexpr char RulesText[] =
#include <base/useragent/regexes.inc>
    ;

/// The keys under which a list of rules says what takes the place of the groups 1, 2 and 3.
struct ReplacementKeys {
  std::string_view Family;
  std::string_view Major;
  std::string_view Minor;
};

/// The texts are as `regex::Match::Expand` takes them.
struct Rule {
  regex::Regex Pattern;
  std::string Family;
  std::string Major;
  std::string Minor;
};

// The fallback is for a missing key only; a member that is present but empty stays empty.
std::string_view Member(const yaml::Node& rule, std::string_view key, std::string_view fallback) {
  const yaml::Node* member = rule.Find(key);
  return member != nullptr ? member->Text() : fallback;
}

std::vector<Rule> Compile(std::string_view list, const ReplacementKeys& keys) {
  // In the rules a group's number is one digit, whatever follows it.
  const regex::Regex group = regex::Regex::MustCompile(R"(\$(\d))");
  const auto replacement = [&](const yaml::Node& rule, std::string_view key, std::string_view fallback) {
    // Puts braces around the digit: "$$" gives a plain dollar and "${1}" the digit found, so "$1x"
    // becomes "${1}x" and the "x" can't be read as part of the group's name.
    return group.ReplaceAll(Member(rule, key, fallback), "$${${1}}");
  };

  // The document ends with this function. The rules may outlive it because they hold strings and
  // patterns of their own.
  const yaml::Node document = MUST(yaml::Parse(RulesText));
  std::vector<Rule> rules;
  for (const yaml::Node& rule : document.Find(list)->Items()) {
    // Only the flag "i" has an effect: it goes in front of the pattern and makes it ignore case.
    const std::string_view flags = Member(rule, "regex_flag", "") == "i" ? "(?i)" : "";
    rules.push_back({regex::Regex::MustCompile(text::Concat(flags, Member(rule, "regex", ""))),
                     replacement(rule, keys.Family, "$1"), replacement(rule, keys.Major, "$2"),
                     replacement(rule, keys.Minor, "$3")});
  }
  return rules;
}

/// The first rule that matches decides.
Product Apply(const std::vector<Rule>& rules, std::string_view userAgent) {
  for (const Rule& rule : rules) {
    if (!rule.Pattern.Matches(userAgent)) {
      continue;
    }
    const regex::Match match = *rule.Pattern.Find(userAgent);
    // Trimmed after filling, because an empty group can leave a blank behind: "$1 $2" without a
    // second group would end in a space.
    const auto fill = [&](const std::string& form) { return std::string(text::TrimSpace(match.Expand(form))); };
    const std::string family = fill(rule.Family);
    // A rule that matches but yields no family still decides: the family becomes "Other", and the
    // versions are kept.
    return {family.empty() ? std::string(Other) : family, fill(rule.Major), fill(rule.Minor)};
  }
  return {.Family = std::string(Other)};
}

}  // namespace

Product ParseBrowser(std::string_view userAgent) {
  // A static local is initialised once, and threads that arrive meanwhile wait for it. Afterwards
  // the rules are only read.
  static const std::vector<Rule> rules =
      Compile("user_agent_parsers", {"family_replacement", "v1_replacement", "v2_replacement"});
  return Apply(rules, userAgent);
}

Product ParseOS(std::string_view userAgent) {
  static const std::vector<Rule> rules =
      Compile("os_parsers", {"os_replacement", "os_v1_replacement", "os_v2_replacement"});
  return Apply(rules, userAgent);
}

std::string ParseDevice(std::string_view userAgent) {
  // Major and Minor have no keys here; what Apply fills in for them is dropped below.
  static const std::vector<Rule> rules = Compile("device_parsers", {.Family = "device_replacement"});
  return Apply(rules, userAgent).Family;
}

}  // namespace lumeris::useragent
