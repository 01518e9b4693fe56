#pragma once

// The template language. Text is copied; actions stand between delimiters, "{{- " and " -}}" trim the white space
// beside them.
//
//   {{/* comment */}}   {{.Field.key.Method "argument"}}   {{$name := pipeline}}   {{$name = pipeline}}
//   {{printf "%d" (len .List) | function}}              the value before "|" becomes the last argument
//   {{if p}} {{else if p}} {{else}} {{end}}             {{with p}} {{else}} {{end}}
//   {{range $key, $element := p}} {{break}} {{continue}} {{else}} {{end}}
//   {{define "name"}} {{end}}   {{template "name" p}}   {{block "name" p}} {{end}}
//
// Built in: and or not len index slice print printf println html js urlquery eq ne lt le gt ge call.
//
// Times have the methods Format UTC Local Unix Add Sub Before After IsZero. "Sub" gives a duration, which has Seconds
// Minutes Hours; "Add" takes one, or nanoseconds. A layout of "Format" shows how Monday, 2 January 2006, 15:04:05 would
// be written in a zone called MST, seven hours behind UTC:
//
//   2006 06   January Jan 01 1   Monday Mon   02 _2 2   15 03 3 PM pm   04 4   05 5   .000 .999 (of any length; the
//   second drops zeros at its end)   MST -0700 -07:00 Z07:00 ("Z" for UTC)

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/tmpl/function.h"
#include "base/tmpl/value.h"

namespace lumeris::tmpl {

struct Tree;

enum class Output : uint8_t {
  Text,
  /// Every value is escaped for its place: element text, attribute, URL, script (as JSON) or style.
  Html,
};

/// What selecting an absent key of a map gives.
enum class MissingKey : uint8_t {
  NoValue,  ///< a value that prints as "<no value>", in HTML as nothing
  Zero,     ///< zero in a map of numbers, otherwise the empty text
  Error,
};

struct Options {
  Output Produces = Output::Text;
  std::string LeftDelimiter = "{{";
  std::string RightDelimiter = "}}";
  MissingKey OnMissingKey = MissingKey::NoValue;

  /// Users write templates, so one execution is bounded: in the bytes it writes, and in its work (see `Budget`).
  size_t MaxOutput = size_t{32} << 20;
  size_t MaxWork = DefaultMaxWork;
};

/// Named templates that can call each other. A copy is an independent clone and costs next to nothing. Any number of
/// tasks may execute and copy a set that nobody parses into any more.
class Set {
 public:
  /// The functions take precedence over the built-in ones.
  explicit Set(Options options = {}, FuncMap functions = {});

  /// Adds functions or replaces those of the same names, also for what is parsed already.
  void AddFunctions(const FuncMap& added);

  /// Adds the text as the template `name`, and the definitions in it under their own names. Each replaces an earlier
  /// one unless it is only white space. A failure changes nothing.
  Result<> Parse(std::string_view name, std::string_view text);

  bool Has(std::string_view name) const { return trees->contains(name); }

  /// Appends a template's output to `out`. After a failure, such as the end of the context, `out` holds what was
  /// written before it.
  Result<> Execute(const Context& ctx, std::string_view name, const Value& data, std::string& out) const;

  /// The whole output of a template that needs no watching.
  Result<std::string> Render(std::string_view name, const Value& data) const;

 private:
  friend class Execution;
  using Trees = std::map<std::string, std::shared_ptr<const Tree>, std::less<>>;

  const Function* FindFunction(std::string_view name) const;

  Options options;
  std::shared_ptr<const FuncMap> functions;
  std::shared_ptr<const Trees> trees;
};

}  // namespace lumeris::tmpl
