#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/cue/syntax.h"

/// A value is a tree of nodes, one for each field and element. A node is the conjunction of expressions, each with the
/// scopes that its names are looked up in. Where two structs meet, both their expressions go to the one new node, so a
/// reference in either sees what the other has added.
namespace lumeris::cue {

struct Prepared;

/// A list in an arena.
template <class T>
class List {
 public:
  void Push(Arena& memory, const T& item) {
    if (size == capacity) {
      capacity = std::max<uint32_t>(2, size * 2);
      T* grown = memory.Array<T>(capacity);
      std::uninitialized_copy(items, items + size, grown);
      items = grown;
    }
    items[size++] = item;
  }

  /// The same items; what is pushed to either list later is not in the other.
  List Fork() const {
    List fork = *this;
    fork.capacity = size;
    return fork;
  }

  T& operator[](size_t index) { return items[index]; }
  const T& operator[](size_t index) const { return items[index]; }
  T* begin() { return items; }
  T* end() { return items + size; }
  const T* begin() const { return items; }
  const T* end() const { return items + size; }
  size_t Size() const { return size; }
  bool IsEmpty() const { return size == 0; }

 private:
  T* items = nullptr;
  uint32_t size = 0;
  uint32_t capacity = 0;
};

/// A scope: the fields of a struct, or a few values with names of their own.
struct Scope {
  const Scope* Up = nullptr;
  Node* Struct = nullptr;
  Node* const* Slots = nullptr;
};

/// Conjuncts that decide together which fields a closed struct has. A definition that is referred to is a group of its
/// own within the one that refers to it; an embedded one belongs to the struct around it.
struct Group {
  const Group* Parent = nullptr;

  bool IsWithin(const Group* other) const {
    const Group* group = this;
    while (group != nullptr && group != other) {
      group = group->Parent;
    }
    return group != nullptr;
  }
};

/// Which alternatives were chosen, in the order in which the disjunctions are met.
struct Choices {
  std::span<const uint16_t> Made;
  size_t Next = 0;
  Choices* Outer = nullptr;
};

struct Conjunct {
  const cue::Expr* Expr = nullptr;
  const cue::Scope* Scope = nullptr;
  const cue::Group* Group = nullptr;
  cue::Choices* Choices = nullptr;  ///< only while its node is evaluated
  bool Closed = false;
  bool Embedded = false;
};

/// A conjunct as it takes effect, with references followed: a literal, a type or a bound.
struct Part {
  Conjunct Of;
  const Scope* Inner = nullptr;  ///< of a struct
  uint32_t Count = 0;            ///< of a list
  bool IsOpen = false;           ///< `...`
  bool HasRules = false;         ///< optional fields or patterns
};

struct Problem {
  Failure::Reason Why = Failure::Reason::Other;
  Conjunct First;
  Conjunct Second;
  std::string_view Message;
};

struct Alternative {
  cue::Node* Node = nullptr;
  bool IsDefault = false;
};

struct Node {
  enum class State : uint8_t { New, Busy, Done };

  Graph* Owner = nullptr;
  Node* Parent = nullptr;
  cue::Label Label;
  Node::State Is = State::New;
  bool HasMarks = false;      ///< Alternatives were marked as defaults, though perhaps none of those is left.
  bool IsUnresolved = false;  ///< A part of it waits for a value that isn't concrete.
  Kind Kinds = Kind::Top;
  const Expr* Scalar = nullptr;
  const cue::Problem* Problem = nullptr;

  List<Conjunct> Given;
  std::span<const uint16_t> Chosen;
  List<Part> Parts;
  List<Node*> Arcs;
  List<Conjunct> Disjunctions;
  const Conjunct* Undecided = nullptr;  ///< the first for which no alternative is chosen
  List<Conjunct> Deferred;
  /// The alternatives that are left. The only one, or the default, stands for this node: see `Graph::Settle`.
  List<Alternative> Alternatives;
};

/// Nodes that are made together for one value, their root. They are evaluated when the value is first looked into, by
/// one thread and only as far as the root needs them; then any thread may read them, and nothing in them changes. Other
/// graphs refer to them, and evaluate what is left in copies of their own.
class Graph {
 public:
  explicit Graph(const Context& context);
  ~Graph();
  Graph(const Graph&) = delete;
  Graph& operator=(const Graph&) = delete;

  const cue::Context& Context;
  Arena Memory;
  Node* Root = nullptr;
  /// Whether expressions of the root look up names in this graph. If not, other graphs can refer to it unevaluated.
  bool HasScopes = false;

  void Keep(std::shared_ptr<const void> other) { kept.push_back(std::move(other)); }

  Node* NewNode(Node* parent, const Label& label);
  Node* NewNode(Node* parent, const Label& label, const Conjunct& only);
  /// A conjunct that stands for all of another node, which may lie in another graph.
  Conjunct ConjunctOf(const Node& node);
  Expr* NewExpr(const Expr& expr) { return Memory.New<Expr>(expr); }
  /// The value of a package's files.
  Node* BuildPackage(const Parsed& package);

  /// Evaluates a node of this graph, not what lies in it.
  void Evaluate(Node& node);
  /// The node, evaluated. For a node that another graph has left unevaluated, this is a copy.
  Node* Evaluated(Node& node);
  /// Evaluates all that lies in the root, once.
  void Finish();
  bool IsFinished() const { return isFinished.load(std::memory_order_acquire); }

  /// What stands for the node where one value is needed: its only alternative, or its default. Null if there is none.
  Node* Settle(Node& node);
  static const Node* Settled(const Node& node);
  static Node* DefaultOf(const Node& disjunction);
  static Node* Find(const Node& node, const Label& label);

  /// A field as it would be if it were there: what optional fields, patterns and open lists ask of it.
  Node* Member(Node& node, const Label& label);
  /// The part of a closed struct that refuses the field, or null.
  static const Part* RefusalOf(const Node& node, const Node& field);

  /// An alternative as it is written.
  struct Option {
    Conjunct Of;
    bool IsMarked = false;
  };
  std::vector<Option> OptionsOf(const Conjunct& disjunction);

  Failure Describe(Problem problem, std::vector<std::string> path);

  /// Work left. At 0 nothing more is evaluated, and no value of this graph counts.
  bool IsExhausted() const { return work == 0; }
  /// Whether a regular field in here was referred to, so that a further unification could change other fields too.
  bool HasInnerReferences = false;

  /// For documents to be checked against the node; made at the first call.
  const Prepared& PreparedFor(const Node& node);

 private:
  struct Following {
    const Expr* Reference;
    const Scope* Where;
    const Following* Outer;
  };

  /// Counts a unit of work; false when none is left.
  bool Charge();
  void Descend();
  void Add(Node& node, const Conjunct& conjunct);
  void Restrict(Node& node, const Part& part, Kind kinds);
  void AddScalar(Node& node, const Conjunct& conjunct);
  void AddStruct(Node& node, const Conjunct& conjunct);
  void AddList(Node& node, const Conjunct& conjunct);
  void AddBound(Node& node, const Conjunct& conjunct);
  void AddPart(Node& node, const Part& part);
  void AddReferent(Node& node, const Conjunct& reference, const Node& referent);
  void AddGiven(Node& node, const Conjunct& conjunct);
  Choices* ChoicesFor(const Node& added, const Conjunct& by);
  void Decide(Node& node, const Conjunct& disjunction);
  void Fail(Node& node, const Problem& problem);

  Node* Arc(Node& node, const Label& label);
  void Give(Node& node, const Conjunct& conjunct);
  void ApplyRules(const Part& part, Node& arc);
  bool Matches(const Expr& pattern, const Scope* scope, std::string_view label);

  void CheckScalar(Node& node);
  void CheckLength(Node& node);
  void CheckClosed(Node& node);
  void Choose(Node& node);
  bool Fails(Node& root);

  Node* Resolve(const Expr& expr, const Scope* scope);
  const Expr* Concrete(const Expr& expr, const Scope* scope);
  const Expr* Compute(const Expr& expr, const Scope* scope);
  const Expr* Calculate(const Expr& expr, const Expr& left, const Expr& right);
  const Expr* Wrong(const Expr& expr, std::string_view message);
  const Expr* Truth(const Expr& expr, bool value);
  const Expr* Number(const Expr& expr, Type type, long double value);
  /// Calls `visit` with each struct that a comprehension makes; false if that is not known yet.
  bool Expand(const Conjunct& comprehension, const std::function<void(const Conjunct&)>& visit);
  Kind KindsOf(const Conjunct& conjunct);
  std::string WrittenForm(const Conjunct& conjunct);

  struct WideKey {
    const Node* Struct;
    cue::Label Label;
    bool operator==(const WideKey&) const = default;
  };
  struct WideHash {
    size_t operator()(const WideKey& key) const;
  };

  std::once_flag finishing;
  std::atomic<bool> isFinished = false;
  size_t work;
  size_t depth = 0;
  const Following* following = nullptr;
  std::deque<Node> nodes;
  std::unordered_map<WideKey, Node*, WideHash> wide;
  std::unordered_map<const Parsed*, Node*> packages;
  std::unordered_map<const Node*, Node*> copies;
  std::vector<std::shared_ptr<const void>> kept;

  std::mutex preparing;
  std::unordered_map<const Node*, std::unique_ptr<const Prepared>> prepared;
};

bool IsOpenList(const Node& node);
/// Whether two evaluated nodes are the same data.
bool Same(const Node& left, const Node& right);
/// Whether a scalar fulfils a type, a bound or a call such as MinRunes whose operand is concrete.
bool Fulfils(const Expr& scalar, const Expr& requirement);
/// The labels from the root, without quotes.
std::vector<std::string> PathOf(const Node& node);
std::string TextOf(const Label& label);

}  // namespace lumeris::cue
