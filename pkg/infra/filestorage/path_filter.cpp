/*
 * Turns lists of allowed and disallowed paths and prefixes into one ordered set of lower-case
 * rules and answers from it in three ways: yes or no for a path, a text for logs and an SQL
 * condition. The in-memory test and the SQL condition express the same decision separately, so
 * they have to change together. A combined filter holds no rules itself and asks its members for
 * each answer.
 */
#include "pkg/infra/filestorage/path_filter.h"

#include <algorithm>
#include <set>

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::filestorage {
namespace {

using accesscontrol::SQLFilter;

enum class Effect : uint8_t { Allow, Deny };
enum class Reach : uint8_t { Path, Prefix };

struct Rule {
  std::string Key;  ///< In lower case.
  Effect Does = Effect::Allow;
  Reach On = Reach::Path;

  // Compares Key, then Does, then On, as the fields are declared, so moving a field can change the
  // order of the log text and of the SQL arguments. Rules with equal fields become one entry of
  // the set.
  auto operator<=>(const Rule&) const = default;

  bool Matches(std::string_view lowerPath) const {
    return On == Reach::Prefix ? lowerPath.starts_with(Key) : lowerPath == Key;
  }

  std::string ToString() const {
    return text::Concat(Does == Effect::Deny ? "!" : "", Key, On == Reach::Prefix ? "*" : "");
  }
};

/// In ascending order of the keys. One key can have several rules.
using Rules = std::set<Rule>;

Rules CreateRules(const PathRules& given) {
  Rules rules;
  const auto add = [&](const std::vector<std::string>& keys, Effect effect, Reach reach) {
    for (const std::string& key : keys) {
      Rule rule{text::ToLower(key), effect, reach};
      // Tells whether a denial covers every path the new rule could match. A denied prefix "/c"
      // covers both the path and the prefix "/c/x"; a denied path "/a" covers the allowed path
      // "/a" but not the allowed prefix "/a", which still lets "/ab" through.
      const auto refusesAllOfIt = [&](const Rule& other) {
        return other.Does == Effect::Deny && other.Matches(rule.Key) &&
               (other.On == Reach::Prefix || reach == Reach::Path);
      };
      if (effect == Effect::Deny || std::ranges::none_of(rules, refusesAllOfIt)) {
        rules.insert(std::move(rule));
      }
    }
  };
  const std::vector<std::string> none;
  // Denials go in first, because each allowance is checked against the rules already in the set.
  add(given.DisallowedPrefixes, Effect::Deny, Reach::Prefix);
  add(given.DisallowedPaths, Effect::Deny, Reach::Path);
  add(given.AllowedPaths.value_or(none), Effect::Allow, Reach::Path);
  add(given.AllowedPrefixes.value_or(none), Effect::Allow, Reach::Prefix);
  return rules;
}

// The root's final "/" replaces the key's first one: root "/1/r/" and key "/a/" give "/1/r/a/".
SQLFilter ConditionOf(const Rule& rule, const migrator::Dialect& dialect, std::string_view rootFolder) {
  // A key that is not absolute matches no caller's path, and must not come to match a row by getting the root.
  const std::string key = rule.Key.starts_with(Delimiter) ? text::Concat(rootFolder, rule.Key.substr(1)) : rule.Key;
  // MySQL's collation overlooks accents and trailing spaces.
  const std::string_view placeholder = dialect.DriverName() == migrator::MySQL ? "BINARY ?" : "?";
  const bool allows = rule.Does == Effect::Allow;
  if (rule.On == Reach::Path) {
    return {text::Concat(allows ? "LOWER(PATH) = " : "LOWER(PATH) != ", placeholder), {key}};
  }
  // Escaping comes before the "%" is added, so wildcards in the key stay literal and only the last
  // "%" matches freely.
  const migrator::LikeLiteral prefix = dialect.EscapeLike(key);
  return {allows ? text::Concat("LOWER(PATH) LIKE ", placeholder, prefix.EscapeClause)
                 : text::Concat("LOWER(PATH) NOT LIKE ", placeholder, prefix.EscapeClause, " "),
          {prefix.Pattern + "%"}};
}

/// The conditions' texts between `before` and `after`, with all their arguments.
SQLFilter Joined(std::string_view before, const std::vector<SQLFilter>& conditions, std::string_view separator,
                 std::string_view after) {
  const auto where = [](const SQLFilter& condition) { return condition.Where; };
  SQLFilter joined{.Where = text::Concat(before, text::Join(conditions, separator, where), after)};
  // Placeholders are positional, so the arguments must follow in the order of the joined texts.
  for (const SQLFilter& condition : conditions) {
    joined.Args.insert(joined.Args.end(), condition.Args.begin(), condition.Args.end());
  }
  return joined;
}

class RulePathFilter final : public PathFilter {
 public:
  explicit RulePathFilter(const PathRules& given) : rules(CreateRules(given)) {}

  bool IsAllowed(std::string_view path) const override {
    const std::string lowerPath = text::ToLower(path);
    const auto meets = [&](Effect effect) {
      return std::ranges::any_of(rules,
                                 [&](const Rule& rule) { return rule.Does == effect && rule.Matches(lowerPath); });
    };
    // Leaving out covered allowances changes nothing here: a path that matched one also matches
    // the denial that covered it.
    return meets(Effect::Allow) && !meets(Effect::Deny);
  }

  std::string ToString() const override {
    return text::Join(rules, "\n", [](const Rule& rule) { return rule.ToString(); });
  }

  SQLFilter AsSQLFilter(const migrator::Dialect& dialect, std::string_view rootFolder) const override {
    std::vector<SQLFilter> allowing;
    std::vector<SQLFilter> denying;
    for (const Rule& rule : rules) {
      (rule.Does == Effect::Allow ? allowing : denying).push_back(ConditionOf(rule, dialect, rootFolder));
    }
    if (allowing.empty()) {
      return {.Where = "1 = 0"};
    }
    const SQLFilter allowed = Joined("", allowing, " OR ", "");
    // AND binds tighter than OR, so the allowances need parentheses before denials are added.
    // Without denials the ORs stay bare, and whoever adds conditions must enclose them, as AllOf
    // does.
    return denying.empty() ? allowed : Joined("(", {allowed, Joined("", denying, " AND ", "")}, ") AND ( ", " )");
  }

 private:
  const Rules rules;
};

class AllOf final : public PathFilter {
 public:
  explicit AllOf(std::vector<PathFilterPtr> filters) : filters(std::move(filters)) {}

  bool IsAllowed(std::string_view path) const override {
    return std::ranges::all_of(filters, [&](const PathFilterPtr& filter) { return filter->IsAllowed(path); });
  }

  std::string ToString() const override {
    std::string written;
    for (const PathFilterPtr& filter : filters) {
      written += text::Concat(written.empty() ? "" : "\n\nAND\n", filter->ToString());
    }
    return written;
  }

  SQLFilter AsSQLFilter(const migrator::Dialect& dialect, std::string_view rootFolder) const override {
    // Agrees with IsAllowed, which is true when there are no members; joining nothing would leave
    // "(())", which is no condition.
    if (filters.empty()) {
      return {.Where = "1 = 1"};
    }
    std::vector<SQLFilter> conditions;
    conditions.reserve(filters.size());
    for (const PathFilterPtr& filter : filters) {
      conditions.push_back(filter->AsSQLFilter(dialect, rootFolder));
    }
    return Joined("((", conditions, ") AND (", "))");
  }

 private:
  const std::vector<PathFilterPtr> filters;
};

}  // namespace

PathFilterPtr NewPathFilter(const PathRules& rules) {
  if (rules.AllowedPrefixes && rules.AllowedPrefixes->empty() && rules.AllowedPaths && rules.AllowedPaths->empty()) {
    return DenyAllPathFilter();
  }
  // A present list restricts even when it is empty: an empty AllowedPrefixes alone gives a filter
  // without rules, which allows nothing.
  if (rules.AllowedPrefixes || rules.AllowedPaths || !rules.DisallowedPrefixes.empty() ||
      !rules.DisallowedPaths.empty()) {
    return std::make_shared<RulePathFilter>(rules);
  }
  return AllowAllPathFilter();
}

PathFilterPtr AllowAllPathFilter() {
  // A relative path does not begin with "/", so it is refused even here.
  return std::make_shared<RulePathFilter>(PathRules{.AllowedPrefixes = {{"/"}}});
}

PathFilterPtr DenyAllPathFilter() {
  return std::make_shared<RulePathFilter>(PathRules{.DisallowedPrefixes = {"/"}});
}

PathFilterPtr AllOfPathFilter(std::vector<PathFilterPtr> filters) {
  return std::make_shared<AllOf>(std::move(filters));
}

}  // namespace lumeris::filestorage
