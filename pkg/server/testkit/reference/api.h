#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "pkg/server/testkit/reference/pages.h"

namespace lumeris::reference {

struct Field;

/// What a value may be.
struct Schema {
  /// "text", "time", "integer", "number", "boolean", "object", "list", "map", "file", "image", "anything", or a name
  /// from `API::Types`. Empty as long as nothing has told it.
  std::string Type;
  std::string Text;
  bool MayBeNull = false;
  std::vector<Field> Fields;    ///< Of an object, in the order in which the pages show them.
  std::vector<Schema> Element;  ///< One, for what a list or a map holds.
  std::string Example;          ///< Only of a type with a name.
};

struct Field {
  std::string Name;
  Schema Value;
  bool IsNeeded = false;
};

struct Parameter {
  std::string Name;
  Schema Value;
  bool IsInPath = false;
  bool IsNeeded = false;
  std::string Example;
};

struct Response {
  std::string Text;
  Schema Body;  ///< Without a type where nothing is answered.
  std::string Example;
  std::string_view MediaType = "application/json";
};

/// How a text begins that itself says who may call, because more than the role decides. The table of routes only knows
/// who gets past the guard.
inline constexpr std::string_view NamesCallers = "For whoever ";

struct Operation {
  reference::Route Route;
  std::string Page;  ///< The title; empty if no page tells of the route.
  std::string Title;
  std::string Callers;  ///< Who may call, unless `Text` says it, and the setting that it takes.
  std::string Text;
  std::vector<Parameter> Parameters;
  Schema Body;                                      ///< Without a type where nothing is sent.
  std::string_view MediaType = "application/json";  ///< Of the body.
  std::string Example;
  std::map<int, Response> Responses;
};

/// The calls of the HTTP API: all routes below /api of the table, as far as pages tell of them. Types come from the
/// examples and from the remarks.
struct API {
  /// Throws when a page names a route that the table doesn't have, or a type that nothing shows.
  explicit API(std::vector<Page> pages);

  /// The API as docs/api and testdata/routes.txt have it.
  static const API& Documented();

  /// The operation that a request leads to, or null.
  const Operation* Find(std::string_view method, std::string_view target) const;

  /// The type itself where a schema names one.
  const Schema& Resolved(const Schema& schema) const;

  /// Why a value doesn't fit a schema, or nothing. A field that the schema doesn't have is a misfit.
  std::string Misfit(const Schema& schema, const json::Value& value) const;

  /// Why an answer contradicts the pages: a status, a field or a type that they don't have. Empty if it doesn't.
  std::string Contradiction(std::string_view method, std::string_view target, int status, std::string_view body) const;

  /// As an OpenAPI 3.0 document.
  std::string OpenAPI() const;

  std::vector<Page> Pages;
  std::vector<Operation> Operations;
  std::map<std::string, Schema, std::less<>> Types;
};

}  // namespace lumeris::reference
