#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The pages of docs/api, which explain the HTTP API. docs/api/README.md tells how they are written.
namespace lumeris::reference {

/// "GET /api/teams/:teamId", as in the table of routes.
struct Route {
  /// The texts that stand for the pattern's parameters in a path that leads here: {":teamId", "7"}.
  std::optional<std::map<std::string, std::string>> Match(std::string_view method, std::string_view path) const;

  std::string Method;
  std::string Pattern;
};

/// A request of an example, and its answer.
struct Exchange {
  /// False if the target is a route's pattern, "/api/folders/:uid". Then nobody sends it, and it only shows its types.
  bool IsCarriedOut() const { return !Target.contains("/:"); }

  std::string Method;
  std::string Target;
  std::string BodyType;  ///< The name of what is sent, or empty.
  std::string Body;
  int Status = 0;          ///< 0 where the page has a "?", for a test to fill in.
  std::string AnswerType;  ///< "Team", "[Team]" for a list of them, or empty.
  std::string Answer;      ///< May be empty if there is a type, which other examples show.
};

/// What a page says about a field, a parameter or a status: "- `title` (text, needed): What people see."
struct Remark {
  std::string Name;
  std::string Type;  ///< Empty where the examples show it.
  bool IsNeeded = false;
  bool MayBeNull = false;
  std::string Text;
};

struct Section {
  std::string Title;
  std::string Text;
  std::vector<Route> Routes;
  std::vector<Remark> Takes;    ///< Those above the first example, but for statuses.
  std::vector<Remark> Answers;  ///< Those below it, and all statuses.
  std::vector<Exchange> Examples;
};

struct Page {
  /// Whether the page names a setting before all its calls.
  bool Introduces(std::string_view setting) const { return Sections.front().Text.contains(setting); }

  std::string Path;
  std::vector<Section> Sections;  ///< The first one introduces the page and has no routes.
};

/// Those that docs/api/README.md lists, in its order.
std::vector<Page> ReadPages();

}  // namespace lumeris::reference
