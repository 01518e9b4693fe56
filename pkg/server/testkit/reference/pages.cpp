#include "pkg/server/testkit/reference/pages.h"

#include <algorithm>
#include <array>

#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::reference {
namespace {

/// A text without the addresses of its links, which lead to other pages of docs/.
std::string WithoutLinks(std::string_view text) {
  std::string plain;
  while (true) {
    const auto [before, after, isLink] = text::Cut(text, "](");
    plain += isLink ? text::Concat(text::CutLast(before, "[").Before, text::CutLast(before, "[").After) : before;
    if (!isLink) {
      return plain;
    }
    text = text::Cut(after, ")").After;
  }
}

/// The texts between backticks.
std::vector<std::string> Quoted(std::string_view text) {
  std::vector<std::string> quoted;
  const std::vector<std::string> parts = text::Split(text, "`");
  for (size_t i = 1; i < parts.size(); i += 2) {
    quoted.push_back(parts[i]);
  }
  return quoted;
}

/// Several fields may share an explanation: "- `created`, `updated` (time): When."
void ReadRemarks(std::string_view text, std::vector<Remark>& remarks) {
  const auto [subject, explanation, _] = text::Cut(text, ": ");
  for (const std::string_view part : text::SplitViews(subject, ", `")) {
    const auto [name, properties, hasProperties] = text::Cut(part, " (");
    Remark& remark =
        remarks.emplace_back(Remark{.Name = std::string(text::Trim(name, "- `")), .Text = std::string(explanation)});
    for (const std::string_view property : text::SplitViews(text::TrimSuffix(properties, ")"), ", ")) {
      if (property == "needed") {
        remark.IsNeeded = true;
      } else if (property == "or null") {
        remark.MayBeNull = true;
      } else {
        remark.Type = property;
      }
    }
  }
}

bool IsRequest(std::string_view line) {
  constexpr std::array<std::string_view, 5> methods = {"GET /", "POST /", "PUT /", "PATCH /", "DELETE /"};
  return std::ranges::any_of(methods, [&](std::string_view method) { return line.starts_with(method); });
}

/// "200 Team", or "?" before somebody knows.
bool IsStatus(std::string_view line) {
  const std::string_view status = text::Cut(line, " ").Before;
  return status == "?" || (status.size() == 3 && text::IsAsciiDigits(status));
}

/// Makes one line of each paragraph.
void AddText(std::string& text, std::string_view line) {
  if (line.empty()) {
    text += text.empty() || text.ends_with("\n") ? "" : "\n\n";
  } else {
    text += text.empty() || text.ends_with("\n") ? "" : " ";
    text += line;
    text = WithoutLinks(text);  // A link may begin on the line before.
  }
}

void AddLine(std::string& text, std::string_view line) {
  text += text.empty() || line.empty() ? "" : "\n";
  text += line;
}

/// Reads the lines of a page one by one.
class Reader {
 public:
  void Read(std::string_view line) {
    if (!remark.empty()) {
      if (line.starts_with("  ")) {
        remark += line.substr(1);
        return;
      }
      Section& section = sections.back();
      const bool isOfAnswer = !section.Examples.empty() || text::IsAsciiDigits(std::string_view(remark).substr(3, 3));
      ReadRemarks(remark, isOfAnswer ? section.Answers : section.Takes);
      remark.clear();
    }
    if (isInExample) {
      ReadExample(line);
    } else if (line == "```http") {
      isInExample = true;
    } else if (text::ConsumePrefix(line, "# ") || text::ConsumePrefix(line, "## ")) {
      sections.push_back({.Title = std::string(line)});
    } else if (line.starts_with("`") && IsRequest(line.substr(1))) {
      for (const std::string& route : Quoted(line)) {
        const auto [method, pattern, _] = text::Cut(route, " ");
        sections.back().Routes.push_back({std::string(method), std::string(pattern)});
      }
    } else {
      ReadText(line);
    }
  }

  std::vector<Section> sections;

 private:
  void ReadText(std::string_view line) {
    if (line.starts_with("- `")) {
      remark = line;
    } else {
      AddText(sections.back().Text, line);
    }
  }

  void ReadExample(std::string_view line) {
    std::vector<Exchange>& examples = sections.back().Examples;
    if (line == "```") {
      isInExample = false;
    } else if (IsRequest(line)) {
      const std::vector<std::string> parts = text::Fields(line);
      examples.push_back({.Method = parts[0], .Target = parts.at(1), .BodyType = parts.size() > 2 ? parts[2] : ""});
      isInAnswer = false;
    } else if (!isInAnswer && IsStatus(line)) {
      const auto [status, type, _] = text::Cut(line, " ");
      examples.back().Status = status == "?" ? 0 : int(MUST(text::ParseInt(status)));
      examples.back().AnswerType = type;
      isInAnswer = true;
    } else {
      AddLine(isInAnswer ? examples.back().Answer : examples.back().Body, line);
    }
  }

  bool isInExample = false;
  bool isInAnswer = false;
  std::string remark;  ///< The lines so far of one that may go on.
};

}  // namespace

std::optional<std::map<std::string, std::string>> Route::Match(std::string_view method, std::string_view path) const {
  if (Method != method) {
    return {};
  }
  const auto patterns = text::SplitViews(text::TrimSuffix(Pattern, "/"), "/");
  const auto segments = text::SplitViews(text::TrimSuffix(text::Cut(path, "?").Before, "/"), "/");
  std::map<std::string, std::string> parameters;
  for (size_t i = 0; i < patterns.size(); ++i) {
    if (patterns[i] == "*") {
      parameters.emplace("*", text::Join(std::span(segments).subspan(i), "/"));
      return parameters;
    }
    if (i >= segments.size() || (!patterns[i].starts_with(":") && patterns[i] != segments[i])) {
      return {};
    }
    if (patterns[i].starts_with(":")) {
      parameters.emplace(patterns[i], segments[i]);
    }
  }
  return patterns.size() == segments.size() ? std::optional(parameters) : std::nullopt;
}

std::vector<Page> ReadPages() {
  std::vector<Page> pages;
  const std::string list = MUST(os::ReadFile("docs/api/README.md"));
  for (const std::string_view link : text::SplitViews(list, "](")) {
    const std::string_view name = text::Cut(link, ")").Before;
    if (!name.ends_with(".md") || name.contains("/")) {
      continue;
    }
    Page& page = pages.emplace_back(Page{.Path = text::Concat("docs/api/", name)});
    Reader reader;
    for (const std::string& line : text::Split(MUST(os::ReadFile(page.Path)), "\n")) {
      reader.Read(line);
    }
    page.Sections = std::move(reader.sections);
  }
  return pages;
}

}  // namespace lumeris::reference
