/*
 * Builds a tree of nodes from the events of libyaml. The composer pulls one event at a time and
 * descends recursively: each call starts with the first event of a node as the current one and
 * returns with its last. Aliases and merges are resolved on the way from a table of finished
 * anchors. Because they can make a short text stand for a huge tree, their cost is drawn from an
 * allowance for the whole document, and the nesting is bounded as if they were written out.
 */
#include <yaml.h>

#include <algorithm>
#include <map>
#include <new>
#include <set>

#include "base/json/reader.h"
#include "base/text/format.h"
#include "base/yaml/node.h"

namespace lumeris::yaml {
namespace {

/// Aliases, merges and abbreviated tags repeat what stands elsewhere. They may add this much to a document, with a
/// `NodeWeight` for each node, and so many times the document's own length.
constexpr size_t AliasAllowance = size_t{16} << 20;
constexpr size_t AliasAllowancePerByte = 16;
/// What a node weighs besides its text.
constexpr size_t NodeWeight = 32;

// The library gives a null pointer for an anchor or tag that is absent; here that becomes an empty
// text.
std::string_view View(const yaml_char_t* text) {
  return text == nullptr ? "" : reinterpret_cast<const char*>(text);
}

/// The events of the YAML library, one at a time.
class Events {
 public:
  explicit Events(std::string_view text) {
    if (yaml_parser_initialize(&parser) == 0) {
      throw std::bad_alloc();
    }
    // The library reads from the caller's memory without copying it, so the text must outlive this
    // object.
    yaml_parser_set_input_string(&parser, reinterpret_cast<const unsigned char*>(text.data()), text.size());
  }
  // A copy would release the same buffers of the library a second time.
  Events(const Events&) = delete;
  Events& operator=(const Events&) = delete;
  ~Events() {
    // Harmless before the first event too, as the event starts out zeroed.
    yaml_event_delete(&event);
    yaml_parser_delete(&parser);
  }

  Result<yaml_event_type_t> Next() {
    // Frees the memory of the previous event. Views from Anchor, Tag and ScalarText are valid only
    // until this call, so whatever is needed longer must be copied first.
    yaml_event_delete(&event);
    if (yaml_parser_parse(&parser, &event) != 0) {
      return event.type;
    }
    // A failed allocation leaves no description behind.
    std::string_view problem = parser.problem != nullptr ? parser.problem : "out of memory";
    // Input that cannot be decoded is located by its byte, other problems by their line. The
    // library counts lines from 0.
    if (parser.error == YAML_READER_ERROR) {
      return errors::Format("yaml: byte %d: %s", parser.problem_offset, problem);
    }
    return errors::Format("yaml: line %d: %s", parser.problem_mark.line + 1, problem);
  }

  const yaml_event_t& Current() const { return event; }
  int Line() const { return static_cast<int>(event.start_mark.line) + 1; }

  // To be asked only at an event that begins a node or is an alias: the default takes the event
  // for the start of a mapping.
  std::string_view Anchor() const {
    switch (event.type) {
      case YAML_ALIAS_EVENT:
        return View(event.data.alias.anchor);
      case YAML_SCALAR_EVENT:
        return View(event.data.scalar.anchor);
      case YAML_SEQUENCE_START_EVENT:
        return View(event.data.sequence_start.anchor);
      default:
        return View(event.data.mapping_start.anchor);
    }
  }

  /// Of a node that is no alias, with its prefix written out.
  std::string_view Tag() const {
    switch (event.type) {
      case YAML_SCALAR_EVENT:
        return View(event.data.scalar.tag);
      case YAML_SEQUENCE_START_EVENT:
        return View(event.data.sequence_start.tag);
      default:
        return View(event.data.mapping_start.tag);
    }
  }

  // The length is passed along because a scalar can contain zero bytes.
  std::string_view ScalarText() const {
    return {reinterpret_cast<const char*>(event.data.scalar.value), event.data.scalar.length};
  }

  // A quoted "<<" is not plain and stays an ordinary key.
  bool AtMergeKey() const {
    return event.type == YAML_SCALAR_EVENT && event.data.scalar.plain_implicit != 0 && ScalarText() == "<<";
  }

 private:
  yaml_parser_t parser{};
  yaml_event_t event{};
};

/// A node with the measures it would have if its aliases were written out.
struct Measured {
  Node node;
  size_t weight = NodeWeight;
  // How many levels of collections it spans: 0 for a scalar, 1 for a list of scalars, 2 for a list
  // of such lists.
  size_t height = 0;

  // A sequence of the scalars ab and c weighs 32 + 34 + 33 = 99. The weight of an alias goes in
  // whole, so nested aliases multiply here even though their nodes are shared.
  void Include(const Measured& child) {
    weight += child.weight;
    height = std::max(height, child.height + 1);
  }
};

/// The merged entries that no own entry and no earlier source overrides, then the own ones.
std::vector<Entry> Merge(const std::vector<Node>& sources, const std::vector<Entry>& own) {
  std::set<std::string_view> keys;
  for (const Entry& entry : own) {
    keys.insert(entry.Key.Text());
  }
  std::vector<Entry> entries;
  for (const Node& source : sources) {
    for (const Entry& entry : source.Entries()) {
      // The insertion fails for a key already seen, whether among the own entries or in an earlier
      // source. The set views the text of keys that the arguments keep alive.
      if (keys.insert(entry.Key.Text()).second) {
        entries.push_back(entry);
      }
    }
  }
  entries.insert(entries.end(), own.begin(), own.end());
  return entries;
}

class Composer {
 public:
  // For a text of 1,000 bytes the allowance is 16,777,216 + 16,000.
  Composer(std::string_view text, UnknownKeys unknownKeys)
      : events(text), unknownKeys(unknownKeys), aliasAllowance(AliasAllowance + AliasAllowancePerByte * text.size()) {}

  Result<Node> FirstDocument() {
    // The first event only opens the stream. If no document start follows, as in a text of nothing
    // but comments, the result is null.
    TRY(events.Next());
    if (TRY(events.Next()) != YAML_DOCUMENT_START_EVENT) {
      return Node();
    }
    TRY(events.Next());
    Measured root = TRY(Compose(0));
    // The event after the root is asked for as well, so that an error on the way to it still fails
    // the reading. Later documents are not looked at.
    TRY(events.Next());
    return root.node;
  }

 private:
  Error Problem(std::string_view message) const { return errors::Format("yaml: line %d: %s", events.Line(), message); }
  Error TooDeep() const { return Problem(text::Format("nested deeper than %d levels", json::MaxDepth)); }

  /// The node that begins with the current event, inside so many collections.
  Result<Measured> Compose(size_t depth) {
    yaml_event_type_t type = events.Current().type;
    if (type == YAML_ALIAS_EVENT) {
      return Alias(depth);
    }
    // A scalar may still stand inside the deepest collection, but no further collection may.
    // Equality is enough, as the depth grows by one at a time.
    if (type != YAML_SCALAR_EVENT && depth == json::MaxDepth) {
      return TooDeep();
    }
    // A short handle in the text can stand for a long prefix, which the library writes out at
    // every use.
    TRY(Charge(events.Tag().size()));
    // Copied because the events of the children replace the current one before the anchor is
    // stored.
    std::string anchor(events.Anchor());
    Result<Measured> composed = type == YAML_SCALAR_EVENT           ? Scalar()
                                : type == YAML_SEQUENCE_START_EVENT ? Sequence(depth + 1)
                                                                    : Mapping(depth + 1);
    // An anchor is known only once its node is complete, so that no node can contain itself.
    if (composed && !anchor.empty()) {
      // An anchor defined again replaces the earlier one for the aliases that follow. Storing the
      // node copies no subtree.
      anchors[anchor] = *composed;
    }
    return composed;
  }

  Result<Measured> Alias(size_t depth) {
    auto found = anchors.find(events.Anchor());
    if (found == anchors.end()) {
      return Problem("alias of an unknown anchor");
    }
    const Measured& target = found->second;
    // Compose never descends into the target again, so its stored height stands in for the check.
    // With a limit of 1,000, a target of height 3 is refused inside 998 collections.
    if (depth + target.height > json::MaxDepth) {
      return TooDeep();
    }
    // Charged at full weight although the node is shared, because whoever walks the tree visits it
    // each time.
    TRY(Charge(target.weight));
    return target;
  }

  Result<> Charge(size_t weight) {
    // Compared before subtracting, as the unsigned allowance would wrap around instead of going
    // below zero.
    if (weight > aliasAllowance) {
      return Problem("document contains excessive aliasing");
    }
    aliasAllowance -= weight;
    return {};
  }

  Result<Kind> ScalarKind() const {
    const auto& scalar = events.Current().data.scalar;
    std::string_view tag = events.Tag();
    if (tag.empty()) {
      // Without a tag, only plain scalars are interpreted: 12 is an integer, while "12" in quotes
      // is a string.
      return scalar.style == YAML_PLAIN_SCALAR_STYLE ? ImplicitKind(events.ScalarText()) : Kind::String;
    }
    static constexpr std::pair<std::string_view, Kind> Tags[] = {{YAML_NULL_TAG, Kind::Null},
                                                                 {YAML_BOOL_TAG, Kind::Bool},
                                                                 {YAML_INT_TAG, Kind::Integer},
                                                                 {YAML_FLOAT_TAG, Kind::Float}};
    for (const auto& [name, kind] : Tags) {
      if (tag != name) {
        continue;
      }
      Kind implicit = ImplicitKind(events.ScalarText());
      // A tag must agree with what the text looks like, so !!int on 1.5 is an error. An integer
      // under !!float is let through, and it keeps the integer kind, which still yields a double.
      // Quotes do not matter once one of these tags is given.
      if (implicit != kind && !(implicit == Kind::Integer && kind == Kind::Float)) {
        return Problem(text::Format("%s tagged as %s", KindName(implicit), KindName(kind)));
      }
      return implicit;
    }
    // A number under !!str ends up here and stays text.
    return Kind::String;
  }

  Result<Measured> Scalar() {
    Kind kind = TRY(ScalarKind());
    std::string_view text = events.ScalarText();
    return Measured{Node::Scalar(kind, std::string(text), events.Line()), NodeWeight + text.size(), 0};
  }

  Result<Measured> Sequence(size_t depth) {
    // Noted before the items are read, since Line follows the current event and would point to the
    // end.
    int line = events.Line();
    // The height starts at 1 for the collection itself, so an empty one counts as a level too.
    Measured sequence{Node(), NodeWeight, 1};
    std::vector<Node> items;
    while (TRY(events.Next()) != YAML_SEQUENCE_END_EVENT) {
      Measured item = TRY(Compose(depth));
      sequence.Include(item);
      items.push_back(std::move(item.node));
    }
    sequence.node = Node::Sequence(std::move(items), line);
    return sequence;
  }

  Result<Measured> Mapping(size_t depth) {
    int line = events.Line();
    Measured mapping{Node(), NodeWeight, 1};
    std::vector<Entry> entries;
    std::vector<Node> mergeSources;
    while (TRY(events.Next()) != YAML_MAPPING_END_EVENT) {
      // Asked now, because reading the value replaces the event of the key.
      bool merges = events.AtMergeKey();
      Measured key = TRY(Compose(depth));
      TRY(events.Next());
      Measured value = TRY(Compose(depth));
      // The key and value of a merge weigh in as well, so an alias of this mapping is charged for
      // them.
      mapping.Include(key);
      mapping.Include(value);
      if (merges) {
        TRY(AddMergeSources(value.node, mergeSources));
      } else {
        entries.push_back({std::move(key.node), std::move(value.node)});
      }
    }
    // Merging waits until the mapping is complete: the merge key may stand anywhere in it, and own
    // entries written after it must still win.
    if (!mergeSources.empty()) {
      entries = Merge(mergeSources, entries);
    }
    mapping.node = Node::Mapping(std::move(entries), line, unknownKeys);
    return mapping;
  }

  Result<> AddMergeSources(const Node& value, std::vector<Node>& sources) {
    // A single mapping is treated as a sequence of one. Aliases have already been replaced by
    // their targets.
    for (const Node& source : value.GetKind() == Kind::Sequence ? value.Items() : std::span(&value, 1)) {
      if (source.GetKind() != Kind::Mapping) {
        return Problem("a merge needs a mapping or a sequence of mappings");
      }
      // Each merge compares the keys and lists the entries anew, also those of a source that is written out in place.
      for (const Entry& entry : source.Entries()) {
        // A source of three entries with keys of one letter costs 3 * (64 + 1) = 195.
        TRY(Charge(2 * NodeWeight + entry.Key.Text().size()));
      }
      sources.push_back(source);
    }
    return {};
  }

  Events events;
  const UnknownKeys unknownKeys;
  size_t aliasAllowance;
  // The transparent comparison lets Alias search with a view, without building a string.
  std::map<std::string, Measured, std::less<>> anchors;
};

}  // namespace

Result<Node> Parse(std::string_view text, UnknownKeys unknownKeys) {
  // An empty view may carry a null pointer, which the library does not take as input.
  if (text.empty()) {
    return Node();
  }
  return Composer(text, unknownKeys).FirstDocument();
}

}  // namespace lumeris::yaml
