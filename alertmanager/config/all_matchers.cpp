/*
 * Joins the ways of writing matchers into one list. Nothing is merged, so a label named in two of
 * the arguments gets two matchers; the equality matchers come sorted by name, as the map holds
 * them.
 */
#include "alertmanager/config/all_matchers.h"

namespace lumeris::alertmanager::config {

labels::Matchers AllMatchers(const std::map<std::string, std::string>& match, const MatchRegexps& matchRE,
                             const labels::Matchers& matchers) {
  labels::Matchers all;
  for (const auto& [name, value] : match) {
    all.push_back(MUST(labels::NewMatcher(labels::MatchType::Equal, name, value)));
  }
  for (const auto& [name, pattern] : matchRE) {
    // Anchored here already, since the keys of routes show it so.
    all.push_back(MUST(labels::NewMatcher(labels::MatchType::RegexMatch, name, pattern.Anchored())));
  }
  all.insert(all.end(), matchers.begin(), matchers.end());
  return all;
}

}  // namespace lumeris::alertmanager::config
