/*
 * Turns a sample into a Graphite path, and cleans path prefixes. PathOf splits the name at a known
 * category, sanitizes it, appends the sorted labels and ends with a roll-up suffix. A space marks
 * a new level until Sanitize makes it a dot, so dots in the input cannot add levels. A counter
 * `api_calls_total` with `to` as `/a.b` becomes `api.calls_total.to._a_b.count`.
 */
#include "pkg/infra/metrics/graphitebridge/path.h"

#include <algorithm>
#include <array>

#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::graphitebridge {
namespace {

/// Beginnings of names that become a level of their own in the path.
constexpr std::array<std::string_view, 9> Categories = {"proxy_", "api_",  "page_", "alerting_", "aws_",
                                                        "db_",    "stat_", "go_",   "process_"};

bool FitsInPath(char byte) {
  return text::IsAsciiAlphanumeric(byte) || byte == '-' || byte == '_' || byte == ':';
}

/// Only a space starts a new level: a dot in a label's value must not.
std::string Sanitize(std::string_view words) {
  std::string sanitized;
  for (const char byte : words) {
    const char replacement = byte == ' ' ? '.' : FitsInPath(byte) ? byte : '_';
    // Underscores never double here, so a character of several bytes leaves one underscore, and
    // `a__b` becomes `a_b`.
    if (replacement != '_' || !sanitized.ends_with('_')) {
      sanitized += replacement;
    }
  }
  return sanitized;
}

std::string WithCategoryApart(std::string_view name) {
  std::string words(text::TrimPrefix(name, "zephrin_"));
  for (const std::string_view category : Categories) {
    if (words.starts_with(category)) {
      // Replaces the underscore that ends the category: `api_calls` becomes `api calls`, which no
      // later category can match.
      words[category.size() - 1] = ' ';
    }
  }
  return words;
}

std::string_view RollupSuffix(std::string_view name, prom::Type type) {
  // Buckets and quantiles get no suffix, nor does a summary's sum.
  const bool isDistribution = type == prom::Type::Summary || type == prom::Type::Histogram;
  if (type == prom::Type::Counter || (isDistribution && name.ends_with("_count"))) {
    return ".count";
  }
  return type == prom::Type::Histogram && name.ends_with("_sum") ? ".sum" : "";
}

}  // namespace

std::string SanitizePrefix(std::string_view prefix) {
  std::string sanitized;
  while (!prefix.empty()) {
    const char first = prefix.front();
    sanitized += first == ' ' || first == '.' ? '.' : FitsInPath(first) ? first : '_';
    // Steps by character and not by byte, so each unfit one gives its own underscore; unlike in
    // Sanitize, runs are kept.
    prefix.remove_prefix(text::FirstRunes(prefix, 1).size());
  }
  return sanitized;
}

std::string PathOf(const prom::Sample& sample, prom::Type type) {
  std::vector<std::string> labels;
  for (const auto& [name, value] : sample.Labels) {
    labels.push_back(text::Concat(name, " ", value));
  }
  // Sorting makes the path independent of the order in which the labels arrive.
  std::ranges::sort(labels);

  std::string path = Sanitize(WithCategoryApart(sample.Name));
  for (const std::string& label : labels) {
    path += '.';
    path += Sanitize(label);
  }
  path += RollupSuffix(sample.Name, type);
  return path;
}

}  // namespace lumeris::graphitebridge
