#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

/// Evaluates CUE: schemas and the data that they describe, in one lattice of values.
///
/// The language, as far as it is here: packages; imports of packages of the same module and of "strings" (MinRunes);
/// definitions, which are closed; regular, optional and hidden fields, quoted labels, `...`, pattern constraints; open
/// and closed lists; `&`, `|` with defaults, bounds; the predeclared types; references, selectors, indexes; `for` and
/// `if`; arithmetic, comparisons (`x != _|_` asks whether x is there), `&&`, `||`; len and or. Attributes are skipped.
///
/// Nothing here blocks or touches the disk. Every value is immutable, cheap to copy and safe to share between threads.
namespace lumeris::cue {

class Value;
class Graph;
struct Conjunct;
struct Label;
struct Node;
struct Parsed;

/// What a value is or may become: a set of kinds, one bit each.
enum class Kind : uint8_t {
  Bottom = 0,  ///< nothing: an error, or no value at all
  Null = 1,
  Bool = 2,
  Int = 4,
  Float = 8,
  Number = 12,  ///< Int or Float
  String = 16,
  Struct = 32,
  List = 64,
  Top = 127,  ///< anything
};

constexpr Kind operator&(Kind left, Kind right) {
  return static_cast<Kind>(static_cast<uint8_t>(left) & static_cast<uint8_t>(right));
}
constexpr Kind operator|(Kind left, Kind right) {
  return static_cast<Kind>(static_cast<uint8_t>(left) | static_cast<uint8_t>(right));
}

/// "string", "(int|string)", "_" for Top and "_|_" for Bottom.
std::string KindText(Kind kind);

/// A place in a source or a document. Lines and columns count from 1, columns in bytes.
struct Position {
  std::string File;
  size_t Line = 0;
  size_t Column = 0;

  /// "dashboard.json:3:14".
  std::string String() const;
  bool operator==(const Position&) const = default;
};

/// One thing that is wrong with a value.
struct Failure {
  enum class Reason : uint8_t {
    Conflict,    ///< Two sides don't agree: `Schema` and `Data`, with their kinds.
    NotAllowed,  ///< The path ends in a field that a closed struct doesn't declare. `Data` is the field's value.
    Incomplete,  ///< Only where concreteness is required: `Schema` is what the value would have to be.
    Other,       ///< `Message` says it: a reference to nothing, a division by zero, a bad index.
  };

  Reason Why = Reason::Other;
  /// From the root of the value's origin: labels as they are, without quotes; list indexes in decimal.
  std::vector<std::string> Path;
  /// The two sides as CUE or JSON would write them. The argument of `Check` or `Unify` is the data; within one source
  /// the two sides stand in its order.
  std::string Schema;
  std::string Data;
  Kind SchemaKind = Kind::Bottom;
  Kind DataKind = Kind::Bottom;
  /// The whole failure in one line, without path and positions.
  std::string Message;
  /// Those of the schema first, then those of the data.
  std::vector<Position> Positions;
};

/// The payload of every error that an evaluation returns (`error.As<cue::Failures>()`); never empty. At most
/// `MaxFailures`, in the order of the document.
struct Failures {
  static constexpr size_t MaxFailures = 1000;

  std::vector<Failure> All;

  /// "path: message" for each, joined by line feeds.
  std::string Text() const;
};

/// Sources by their absolute, cleaned paths.
using Overlay = std::map<std::string, std::string>;

struct LoadConfig {
  std::string ModuleRoot;  ///< "/module"
  std::string ModulePath;  ///< what import paths of the module's own packages begin with; may be empty
  std::string Directory;   ///< of the package to load, absolute
  std::string Package;     ///< its name; files of other packages in the directory are passed over
};

/// A parsed package with everything that it imports.
class Instance {
 public:
  explicit Instance(std::shared_ptr<const Parsed> parsed) : parsed(std::move(parsed)) {}

 private:
  friend class Context;

  std::shared_ptr<const Parsed> parsed;
};

/// Parses a package from memory. An import is looked for below the module's root when it begins with the module's path,
/// and else below the root's cue.mod/pkg. What is wrong with a source, or missing, is the error, with its position.
Result<Instance> Load(const LoadConfig& config, const Overlay& files);

/// Where values are made. It bounds what one operation on them may cost, so no schema and no document runs without end;
/// beyond that a value is an error. Must outlive its values, and those of several contexts don't mix.
class Context {
 public:
  static constexpr size_t DefaultMaxWork = 4'000'000;

  /// One unit of `maxWork` is about one value or reference that is looked at.
  explicit Context(size_t maxWork = DefaultMaxWork) : maxWork(maxWork) {}
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  /// The package's value. What it holds may be faulty: `Validate` tells.
  Value Build(const Instance& instance) const;

  /// One source without imports; the name only stands in positions. Fails when it can't be parsed.
  Result<Value> Compile(std::string_view file, std::string_view source) const;

  /// One JSON document, whose positions name the file. A number with a point or an exponent is a float. The error is
  /// the JSON reader's, or names a key that an object has twice.
  Result<Value> ReadJSON(std::string_view file, std::string_view text) const;

  /// A new closed list, and a new struct of regular fields.
  Value List(std::span<const Value> items) const;
  Value Struct(std::span<const std::pair<std::string, Value>> fields) const;

  size_t MaxWork() const { return maxWork; }

 private:
  size_t maxWork;
};

/// Whether what is merely incomplete, such as a field of type `string` or a missing reference, is an error too.
enum class Completeness : uint8_t { Any, Concrete };

enum class Subsumption : uint8_t {
  Plain,  ///< Defaults are taken.
  Final,  ///< The argument is complete data or a schema as it stands: closedness is ignored, defaults are not taken.
};

struct Field;

class Value {
 public:
  /// A value that doesn't exist.
  Value() = default;

  /// False for a value that a look-up didn't find. It keeps its path, has the kind `Bottom`, and every operation on it
  /// returns another such value or fails.
  bool Exists() const { return node != nullptr; }

  /// From the root of the package or document that it was looked up in, "a.b[0]"; empty for a root.
  std::string Path() const;

  const Context* Origin() const;

  /// What the value may be: `String` for "a" and for string, `Null | String` for null | string.
  Kind Kinds() const;

  /// By a path in CUE's syntax: `a.b`, `#Def`, `_hidden`, `"odd label"`, `seqs[0]`. Optional fields are not found.
  /// Throws on a path that can't be parsed.
  Value Lookup(std::string_view path) const;
  /// A regular field by its very name.
  Value Get(std::string_view name) const;
  /// Whether a further field could be there: `path` is one label in CUE's syntax.
  bool Allows(std::string_view path) const;

  /// This value with another one unified into it at the path, which is made if it is missing. References to the path
  /// see the new value. What stands at a definition's label becomes closed.
  Value Fill(std::string_view path, const Value& value) const;
  Value Unify(const Value& data) const;

  /// Everything that is wrong in it, at any depth.
  Result<> Validate(Completeness completeness = Completeness::Any) const;

  /// What `Unify(data).Validate()` would say, in a time that grows with the document alone. For a schema that is used
  /// again and again: it is prepared at its first use. `data` comes from `ReadJSON`.
  Result<> Check(const Value& data) const;

  /// Whether every instance of `other` is one of this value. The error tells the first place where not.
  Result<> Subsumes(const Value& other, Subsumption how = Subsumption::Plain) const;

  /// The value that counts where none is chosen: of a disjunction the marked alternative, of an open list its given
  /// elements, closed. Nothing where there is none.
  std::optional<Value> Default() const;

  /// Of a disjunction the alternatives, in their written order and without their marks; empty for other values.
  std::vector<Value> Alternatives() const;

  /// What an open list asks of further elements. Nothing for closed lists, for `[...]`, and for what is no list.
  std::optional<Value> Element() const;

  /// The elements that a list has; empty for other kinds.
  std::vector<Value> Items() const;

  /// The regular fields of a struct, in their order, with the optional ones after them if asked for. No definitions, no
  /// hidden fields; empty for other kinds.
  std::vector<Field> Fields(bool withOptional = false) const;

  /// These take a default, and fail for what is not concrete or of another kind.
  Result<std::string> AsString() const;
  Result<int64_t> AsInt64() const;
  /// The value as data; optional fields, definitions and hidden fields are left out.
  Result<json::Value> ToJSON() const;

 private:
  friend class Context;

  Value(std::shared_ptr<Graph> graph, Node* node);
  const Node* Evaluated() const;
  const Node* Settled() const;
  Value Find(std::span<const Label> labels, std::string_view path) const;
  Value Missing(std::string_view path) const;
  Conjunct JoinTo(Graph& other) const;

  std::shared_ptr<Graph> graph;
  Node* node = nullptr;
  std::string missingPath;
};

struct Field {
  std::string Label;
  bool Optional = false;
  cue::Value Value;
};

}  // namespace lumeris::cue
