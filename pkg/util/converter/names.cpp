/*
 * Writes label sets as Prometheus does and puts label values into legend formats.
 */
#include "pkg/util/converter/names.h"

#include <algorithm>
#include <vector>

#include "base/regex/regex.h"
#include "base/text/quote.h"
#include "base/text/strings.h"

namespace lumeris::converter {

std::string LabelsText(const data::Labels& labels, std::string_view except) {
  std::vector<std::string> pairs;
  for (const auto& [name, value] : labels) {
    if (name != except) {
      pairs.push_back(text::Concat(name, "=", text::Quote(value)));
    }
  }
  // Not the order of the names: "a0" comes before "a" once "=" follows.
  std::ranges::sort(pairs);
  return text::Concat("{", text::Join(pairs, ", "), "}");
}

std::string FillInLegend(std::string_view format, const data::Labels& labels) {
  static const auto placeholder = regex::Regex::MustCompile(R"(\{\{\s*(.+?)\s*\}\})");
  // The lazy group ends at the first closing braces, so "{{a}}-{{b}}" has two placeholders and not
  // one long name. The text between them is kept as it is.
  return placeholder.ReplaceAllWith(
      format, [&](const regex::Match& match) { return std::string(labels.Get(text::TrimSpace(match[1]))); });
}

}  // namespace lumeris::converter
