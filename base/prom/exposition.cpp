/*
 * Writes gathered families as the text of a scrape. Negotiate picks the format from the "Accept"
 * header, ContentType names it, and Expose writes a heading for each family and then a line for
 * each sample that Samples makes of it. The formats differ in the names and types of counters, the
 * escaping of help texts, the form of bounds, the exemplars and the last line.
 */
#include "base/prom/exposition.h"

#include <array>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::prom {
namespace {

// Indexed by the value of Type, so the order must be that of the enum.
constexpr std::array<std::string_view, 4> TypeNames{"counter", "gauge", "histogram", "summary"};

// Each sample takes one line, so a line feed becomes a backslash and "n". Quotes matter in label
// values, which stand in quotes, and in the help of OpenMetrics.
void AppendEscaped(std::string& out, std::string_view value, bool quotesToo) {
  for (const char letter : value) {
    if (letter == '\\' || letter == '\n' || (letter == '"' && quotesToo)) {
      out += '\\';
    }
    out += letter == '\n' ? 'n' : letter;
  }
}

void AppendLabels(std::string& out, const auto& labels) {
  const char* separator = "";
  out += '{';
  for (const auto& [name, value] : labels) {
    // The exchange yields "" before the first label and "," before each later one.
    out.append(std::exchange(separator, ",")).append(name).append("=\"");
    AppendEscaped(out, value, /*quotesToo=*/true);
    out += '"';
  }
  out += '}';
}

void AppendNumber(std::string& out, double value, text::FloatLayout layout = text::FloatLayout::General) {
  out += ' ';
  text::AppendFloat(out, value, layout);
}

void AppendHeading(std::string& out, const Family& family, Format format) {
  std::string_view name = family.Name;
  std::string_view type = TypeNames.at(static_cast<size_t>(family.Type));
  // In OpenMetrics only the samples of a counter end in "_total", and they must.
  if (format == Format::OpenMetrics && family.Type == Type::Counter) {
    // So "hits_total" is headed "hits" with the type "counter", while a counter named "hits" keeps
    // its name and becomes "unknown".
    type = name.ends_with("_total") ? type : "unknown";
    name = text::TrimSuffix(name, "_total");
  }
  out.append("# HELP ").append(name).append(" ");
  AppendEscaped(out, family.Help, /*quotesToo=*/format == Format::OpenMetrics);
  out.append("\n# TYPE ").append(name).append(" ").append(type).append("\n");
}

void AppendSample(std::string& out, Sample sample, Type type, Format format) {
  // Samples appends the bound after the series' own labels, so looking at the last one is enough.
  const bool endsWithBound = (type == Type::Histogram || type == Type::Summary) && !sample.Labels.empty() &&
                             sample.Labels.back().first == (type == Type::Histogram ? "le" : "quantile");
  // OpenMetrics wants bounds in one canonical form, as reals: "1.0".
  if (format == Format::OpenMetrics && endsWithBound &&
      sample.Labels.back().second.find_first_of(".eI") == std::string::npos) {
    // "5" becomes "5.0", while "0.5", "1e+06" and "+Inf" stay as they are.
    sample.Labels.back().second += ".0";
  }
  out += sample.Name;
  if (!sample.Labels.empty()) {
    AppendLabels(out, sample.Labels);
  }
  AppendNumber(out, sample.Value);
  if (format == Format::OpenMetrics && sample.Exemplar) {
    out += " # ";
    AppendLabels(out, sample.Exemplar->Labels);
    AppendNumber(out, sample.Exemplar->Value);
    AppendNumber(out, sample.Exemplar->UnixSeconds, text::FloatLayout::Plain);
  }
  out += '\n';
}

}  // namespace

Format Negotiate(std::string_view accept) {
  Format best = Format::Text;
  double bestQuality = 0;
  for (const std::string_view range : text::SplitViews(accept, ",")) {
    const std::string_view mediaType = text::TrimSpace(text::Cut(range, ";").Before);
    const std::string_view weight = text::Cut(text::Cut(range, "q=").After, ";").Before;
    // A weight that cannot be parsed as a number counts as 1.
    const double quality = text::ParseFloat(text::TrimSpace(weight)).Or(1);
    // Of equal weights the first wins, and a weight of 0 never does. For
    // "text/plain;q=0.5,application/openmetrics-text" the best goes from 0.5 to 1, which gives
    // OpenMetrics. When no entry names either type, Text remains.
    if (quality > bestQuality && (mediaType == "application/openmetrics-text" || mediaType == "text/plain")) {
      best = mediaType == "text/plain" ? Format::Text : Format::OpenMetrics;
      bestQuality = quality;
    }
  }
  return best;
}

std::string_view ContentType(Format format) {
  return format == Format::Text ? "text/plain; version=0.0.4; charset=utf-8"
                                : "application/openmetrics-text; version=1.0.0; charset=utf-8";
}

std::string Expose(const std::vector<Family>& families, Format format) {
  std::string out;
  for (const Family& family : families) {
    AppendHeading(out, family, format);
    for (Sample& sample : Samples(family)) {
      AppendSample(out, std::move(sample), family.Type, format);
    }
  }
  // The end mark lets a reader notice a response that was cut off.
  return format == Format::OpenMetrics ? out + "# EOF\n" : out;
}

}  // namespace lumeris::prom
