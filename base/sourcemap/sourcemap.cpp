/*
 * Decodes a source map's JSON into one flat table of mappings and answers lookups by binary
 * search. `Map::Parse` unmarshals a `Document` and hands it to a `Builder`, which walks nested
 * sections recursively, shifts each by its offset and appends to a single `Map`. `Finish` then
 * sorts the table, which `Find` relies on. Indexes count within their own section, so its mappings
 * are decoded before its sources and names are appended: the sizes of the shared lists at that
 * time are the base.
 */
#include "base/sourcemap/sourcemap.h"

#include <algorithm>
#include <tuple>

#include "base/json/json.h"

namespace lumeris::sourcemap {

struct Offset {
  uint32_t Line = 0;
  uint32_t Column = 0;
};

struct Section;

/// A map as it is written: with mappings of its own, or with sections.
struct Document {
  int64_t Version = 0;
  std::string SourceRoot;
  std::vector<std::string> Sources;
  std::vector<std::string> Names;
  std::string Mappings;
  std::optional<std::vector<Section>> Sections;
};

struct Section {
  sourcemap::Offset Offset;
  Document Map;
};

DESCRIBE(Offset, FIELD(Line, .json = "line"), FIELD(Column, .json = "column"));
DESCRIBE(Document, FIELD(Version, .json = "version"), FIELD(SourceRoot, .json = "sourceRoot"),
         FIELD(Sources, .json = "sources"), FIELD(Names, .json = "names"), FIELD(Mappings, .json = "mappings"),
         FIELD(Sections, .json = "sections"));
DESCRIBE(Section, FIELD(Offset, .json = "offset"), FIELD(Map, .json = "map"));

namespace {

constexpr int64_t SupportedVersion = 3;

/// The digits of base64 hold five bits each, the lowest first, and whether more follow. The lowest bit of a number is
/// its sign.
constexpr unsigned DigitBits = 5;
constexpr unsigned MoreFollow = 1U << DigitBits;

// The place in the alphabet is the value: 'A' is 0, 'D' is 3, 'g' is 32. Separators have none, so
// a number cut short by one is malformed.
std::optional<unsigned> DigitValue(char digit) {
  constexpr std::string_view Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const size_t place = Digits.find(digit);
  return place != std::string_view::npos ? std::optional<unsigned>(place) : std::nullopt;
}

/// Takes a number from the front of the text.
Result<int64_t> TakeNumber(std::string_view& text) {
  uint64_t bits = 0;
  // At most seven digits, at shifts 0 to 30, so the bits stay well inside 64. A seventh digit that
  // announces another, or a text that ends too early, leads to the error below.
  for (unsigned shift = 0; !text.empty() && shift <= 30; shift += DigitBits) {
    const std::optional<unsigned> digit = DigitValue(text.front());
    if (!digit) {
      break;
    }
    text.remove_prefix(1);
    bits |= uint64_t{*digit & (MoreFollow - 1)} << shift;
    if ((*digit & MoreFollow) == 0) {
      // "D" is 3: magnitude 1 with the sign bit set, so -1. "gB" is 0, then 1 << 5, and 32 >> 1
      // gives 16.
      const auto magnitude = static_cast<int64_t>(bits >> 1);
      return (bits & 1) != 0 ? -magnitude : magnitude;
    }
  }
  return errors::New("source map: malformed number in the mappings");
}

// Adds in 64 bits, so nothing wraps before the check. The limit also keeps each result apart from
// `Map::None`, which is UINT32_MAX.
Result<uint32_t> Moved(uint32_t value, int64_t distance) {
  const int64_t moved = value + distance;
  if (moved < 0 || moved > INT32_MAX) {
    return errors::New("source map: mapping out of range");
  }
  return static_cast<uint32_t>(moved);
}

/// A position or an index, which each segment gives as its distance from the one before.
Result<> Move(uint32_t& value, std::string_view& text) {
  value = TRY(Moved(value, TRY(TakeNumber(text))));
  return {};
}

}  // namespace

class Builder {
 public:
  Result<> Add(const Document& document, Offset offset) {
    if (document.Version != SupportedVersion) {
      return errors::Format("source map: unsupported version %d", document.Version);
    }
    if (document.Sections) {
      for (const Section& section : *document.Sections) {
        const Offset inner = section.Offset;
        const uint32_t line = TRY(Moved(offset.Line, inner.Line));
        // The enclosing column counts only in the enclosing section's first line: within a section
        // at 1:1, an inner offset of 0:1 starts at 1:2, but 1:0 starts at 2:0.
        const uint32_t column = TRY(Moved(inner.Line == 0 ? offset.Column : 0, inner.Column));
        TRY(Add(section.Map, {.Line = line, .Column = column}));
      }
      return {};
    }
    // Ends what the section before says about this line.
    map.mappings.push_back({offset.Line, offset.Column, Map::None, 0, 0, Map::None});
    TRY(AddMappings(document, offset));
    const std::string root = document.SourceRoot.empty() || document.SourceRoot.ends_with('/')
                                 ? document.SourceRoot
                                 : document.SourceRoot + "/";
    for (const std::string& source : document.Sources) {
      map.sources.push_back(root + source);
    }
    map.names.insert(map.names.end(), document.Names.begin(), document.Names.end());
    return {};
  }

  Map Finish() && {
    // `Find` takes the last of several mappings at one position, so the sort must be stable: a
    // section's own mapping at its start has to stay behind the `None` marker pushed before it.
    std::ranges::stable_sort(map.mappings, {},
                             [](const Map::Mapping& each) { return std::tuple(each.line, each.column); });
    map.mappings.shrink_to_fit();
    return std::move(map);
  }

 private:
  Result<> AddMappings(const Document& document, Offset offset) {
    std::string_view rest = document.Mappings;
    Map::Mapping at{offset.Line, offset.Column, 0, 0, 0, 0};
    while (!rest.empty()) {
      if (rest.front() == ';') {
        // Only the column starts afresh, without the section's offset; the source position and the
        // name carry over from line to line.
        ++at.line;
        at.column = 0;
        rest.remove_prefix(1);
      } else if (rest.front() == ',') {
        rest.remove_prefix(1);
      } else {
        map.mappings.push_back(TRY(TakeSegment(rest, at, document)));
      }
    }
    return {};
  }

  /// Moves `at` by a segment, which names a column, perhaps with its source, and perhaps with a name.
  Result<Map::Mapping> TakeSegment(std::string_view& rest, Map::Mapping& at, const Document& document) const {
    const auto ends = [&rest] { return rest.empty() || rest.front() == ',' || rest.front() == ';'; };
    TRY(Move(at.column, rest));
    Map::Mapping mapping{at.line, at.column, Map::None, 0, 0, Map::None};
    // A lone column marks code without a source. `at` keeps its other fields, and the next full
    // segment counts from them.
    if (ends()) {
      return mapping;
    }
    TRY(Move(at.source, rest));
    TRY(Move(at.sourceLine, rest));
    TRY(Move(at.sourceColumn, rest));
    const bool hasName = !ends();
    if (hasName) {
      TRY(Move(at.name, rest));
    }
    // Refuses a sixth number, and indexes beyond this document's own lists, which would otherwise
    // reach into another section's entries.
    if (!ends() || at.source >= document.Sources.size() || (hasName && at.name >= document.Names.size())) {
      return errors::New("source map: malformed mapping");
    }
    mapping.source = static_cast<uint32_t>(map.sources.size()) + at.source;
    mapping.sourceLine = at.sourceLine;
    mapping.sourceColumn = at.sourceColumn;
    if (hasName) {
      mapping.name = static_cast<uint32_t>(map.names.size()) + at.name;
    }
    return mapping;
  }

  Map map;
};

Result<Map> Map::Parse(std::string_view json) {
  Builder builder;
  TRY(builder.Add(TRY(json::Unmarshal<Document>(json)), {}));
  return std::move(builder).Finish();
}

std::optional<Original> Map::Find(int64_t line, int64_t column) const {
  if (line < 1) {
    return std::nullopt;
  }
  const auto position = [](const Mapping& each) { return std::tuple(int64_t{each.line}, int64_t{each.column}); };
  // Finds the first mapping after the position. The one before it is the nearest, but may belong
  // to an earlier line, which says nothing about this one.
  const auto after = std::ranges::upper_bound(mappings, std::tuple(line - 1, column), {}, position);
  if (after == mappings.begin()) {
    return std::nullopt;
  }
  const Mapping& nearest = *std::prev(after);
  if (int64_t{nearest.line} != line - 1 || nearest.source == None) {
    return std::nullopt;
  }
  return Original{.Source = sources[nearest.source],
                  .Name = nearest.name != None ? std::string_view(names[nearest.name]) : "",
                  .Line = int64_t{nearest.sourceLine} + 1,
                  .Column = nearest.sourceColumn};
}

}  // namespace lumeris::sourcemap
