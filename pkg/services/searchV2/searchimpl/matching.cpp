/*
 * Finds, scores, orders and counts the documents that match a query. `FindMatches` translates the
 * query into the numbers of each segment, then checks the documents entity by entity: the match
 * first, then the permission, then the panel's number. What passes is counted for the facets and
 * offered to a heap that keeps no more hits than the page needs. Facets are tallied by keyword
 * number within a segment and merged by text at its end, because the numbers hold only there.
 * `CountPanels` uses the same counting without a query.
 */
#include "pkg/services/searchV2/searchimpl/matching.h"

#include <algorithm>
#include <bit>
#include <compare>
#include <map>
#include <set>

#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/searchV2/searchimpl/analysis.h"

namespace lumeris::searchV2 {
namespace {

constexpr int64_t DefaultLimit = 50;
/// Longer words of a query, in characters, are looked for only as parts of names.
constexpr size_t LongestWord = 7;
constexpr int64_t HighestPanel = 9999;

// Serves pages and facets alike: 0 and -5 give 50, and 1 stays 1.
int64_t LimitOr50(int64_t limit) {
  return limit < 1 ? DefaultLimit : limit;
}

// Words are measured between white space, before `WordsOf` splits them further: "cpu-load" has 8
// characters and is too long, although "cpu" and "load" are short. One such word turns off the
// search by words for the whole query.
bool ShouldLookForWords(std::string_view query) {
  return std::ranges::all_of(text::Fields(query),
                             [](std::string_view word) { return text::RuneCount(word) <= LongestWord; });
}

TextQuery ToTextQuery(std::string_view query) {
  TextQuery wanted{.Part = FormatForNameSortField(query)};
  if (ShouldLookForWords(query)) {
    wanted.Words = WordsOf(query);
    // `unique` drops only equal neighbours, so the words are sorted first: "cpu load cpu" leaves
    // "cpu" and "load".
    std::ranges::sort(wanted.Words);
    const auto repeated = std::ranges::unique(wanted.Words);
    wanted.Words.erase(repeated.begin(), repeated.end());
  }
  return wanted;
}

/// A query as one segment sees it, whose numbers stand for the texts.
class SegmentQuery {
 public:
  // Looks up the query's texts once, so that `Score` has only numbers to compare. Each condition
  // that all matches fulfil gives 1 point in `common`: the kind "panel" and two different tags
  // make 1 + 1 + 2 = 4, before names and uids add theirs.
  SegmentQuery(const Segment& segment, const DashboardQuery& query, const TextQuery& text) : segment(segment) {
    common.push_back({"may be read", 1});
    if (!query.Kind.empty()) {
      // Goes through the known kinds instead of the query's list, so that repeated ones are taken
      // once and unknown ones not at all.
      for (const std::string_view kind : {KindFolder, KindDashboard, KindPanel}) {
        const std::optional<uint32_t> keyword = segment.FindKeyword(Field::Kind, kind);
        if (keyword && std::ranges::find(query.Kind, kind) != query.Kind.end()) {
          kinds.push_back(*keyword);
        }
      }
      // Has to come before the calls of `Require`, which only ever set this to false: a later
      // assignment could undo their finding.
      canMatch = !kinds.empty();
      common.push_back({"kind", 1});
    }
    for (const std::string& tag : query.Tags) {
      Require(Field::Tag, tag, "tag");
    }
    Require(Field::PanelType, query.PanelType, "panel_type");
    Require(Field::DsUID, query.Datasource, "ds_uid");
    Require(Field::Location, query.Location, "location");
    if (!query.UIDs.empty()) {
      // Set even if the segment has none of these uids. `uidBoosts` then stays empty and `Score`
      // refuses every document.
      hasUIDs = true;
      AddUIDs(query.UIDs);
    }
    if (!IsMatchAll(query)) {
      hasText = true;
      names = segment.ScoreNames(text);
      isFound.reserve(names.size());
      for (const NameScore& name : names) {
        isFound.push_back(name.IsMatch());
      }
    } else if (common.size() == 1 && !hasUIDs) {
      // Reached only without text, uids and any other condition that gave a point. Such a hit
      // scores 1 + 1 = 2.
      common.push_back({"matches everything", 1});
    }
    for (const ScorePart& part : common) {
      commonScore += part.Value;
    }
  }

  bool CanMatch() const { return canMatch; }

  /// Nothing when the document doesn't match.
  std::optional<double> Score(uint32_t document) const {
    double score = commonScore;
    if (hasText) {
      const uint32_t name = segment.NameNumber(document);
      // A document without a name can't match a text. For the others the short list of bits
      // decides, and the larger scores are read only for names that match.
      if (name == Segment::NoName || !isFound[name]) {
        return std::nullopt;
      }
      score += names[name].Sum();
    }
    if (hasUIDs) {
      const auto found = uidBoosts.find(document);
      if (found == uidBoosts.end()) {
        return std::nullopt;
      }
      score += found->second;
    }
    const std::span<const uint32_t> keywords = segment.Keywords(document);
    const auto has = [&](uint32_t keyword) { return std::ranges::find(keywords, keyword) != keywords.end(); };
    // All the required keywords must be there, but only one of the kinds.
    if (!std::ranges::all_of(required, has) || (!kinds.empty() && std::ranges::none_of(kinds, has))) {
      return std::nullopt;
    }
    return score;
  }

  // Only for documents to which `Score` gave a value: the uid and the name are looked up here
  // without checking that they exist.
  std::vector<ScorePart> Explain(uint32_t document) const {
    std::vector<ScorePart> parts = common;
    if (hasUIDs) {
      parts.push_back({"uid", uidBoosts.at(document)});
    }
    if (hasText) {
      const NameScore& name = names[segment.NameNumber(document)];
      if (name.Part >= 0) {
        parts.push_back({"part of the name", name.Part});
      }
      if (name.Words >= 0) {
        parts.push_back({"words of the name", name.Words});
      }
    }
    return parts;
  }

 private:
  // An empty value sets no condition, except as a tag, where it is looked up like any other. A
  // value that the segment doesn't know rules out the whole segment, and a repeated one is
  // required and scored once.
  void Require(Field field, const std::string& value, std::string_view reason) {
    if (value.empty() && field != Field::Tag) {
      return;
    }
    const std::optional<uint32_t> keyword = segment.FindKeyword(field, value);
    if (!keyword) {
      canMatch = false;
    } else if (std::ranges::find(required, *keyword) == required.end()) {
      required.push_back(*keyword);
      common.push_back({reason, 1});
    }
  }

  void AddUIDs(const std::vector<std::string>& uids) {
    // Earlier uids weigh more: of three, the first gives 6, the second 5 and the third 4. A uid
    // that is listed twice gives its documents both boosts.
    double boost = static_cast<double>(uids.size()) + 3;
    for (const std::string& uid : uids) {
      for (const uint32_t document : segment.FindDocuments(uid)) {
        uidBoosts[document] += boost;
      }
      --boost;
    }
  }

  const Segment& segment;
  bool canMatch = true;
  std::vector<ScorePart> common;  ///< What every match has.
  double commonScore = 0;
  std::vector<uint32_t> kinds;
  std::vector<uint32_t> required;
  bool hasUIDs = false;
  std::map<uint32_t, double> uidBoosts;  ///< By document.
  bool hasText = false;
  std::vector<NameScore> names;
  std::vector<bool> isFound;  ///< Which of them match: small enough to stay in the processor's nearest cache.
};

/// Counts the documents that have each value of some fields.
class Counter {
 public:
  void Add(Field field) { wanted[static_cast<size_t>(field)] = true; }

  // Call it for each part after all calls of `Add`, then `Count` for its documents and `End`.
  // Without wanted fields the list stays empty, and the other two do nothing.
  void Begin(const Segment& segment) { inSegment.assign(HasFields() ? segment.KeywordCount() : 0, {}); }

  void Count(const Segment& segment, uint32_t document) {
    if (!HasFields()) {
      return;
    }
    for (const uint32_t keyword : segment.Keywords(document)) {
      Tally& tally = inSegment[keyword];
      // Works because a document is counted completely before the next one: with the keywords 4, 4
      // and 7, the second 4 finds this document already noted and adds nothing.
      tally.Count += tally.LastDocument != document ? 1 : 0;
      tally.LastDocument = document;
    }
  }

  void End(const Segment& segment) {
    for (uint32_t keyword = 0; keyword < inSegment.size(); ++keyword) {
      const auto field = static_cast<size_t>(segment.KeywordField(keyword));
      // `Count` tallies the keywords of all fields, and the unwanted ones are dropped only here,
      // once for each keyword instead of once for each document.
      if (inSegment[keyword].Count > 0 && wanted[field]) {
        counts[field][std::string(segment.KeywordValue(keyword))] += inSegment[keyword].Count;
      }
    }
  }

  std::vector<FacetValue> MostFrequent(Field field, int64_t limit) const {
    std::vector<FacetValue> values;
    for (const auto& [value, count] : counts[static_cast<size_t>(field)]) {
      values.push_back({value, count});
    }
    // The map yields the values in ascending order, which the stable sort keeps among equal
    // counts: b with 2, a with 2 and c with 5 come out as c, a, b.
    std::ranges::stable_sort(values, std::ranges::greater(), &FacetValue::Count);
    values.resize(std::min<size_t>(values.size(), LimitOr50(limit)));
    return values;
  }

 private:
  struct Tally {
    uint32_t Count = 0;
    uint32_t LastDocument = UINT32_MAX;  ///< Which may have the keyword several times.
  };

  // Covers all fields only as long as `Transformer` is the last of them.
  static constexpr size_t FieldCount = static_cast<size_t>(Field::Transformer) + 1;

  bool HasFields() const { return std::ranges::find(wanted, true) != wanted.end(); }

  std::array<bool, FieldCount> wanted{};
  std::array<std::map<std::string, uint64_t>, FieldCount> counts;
  std::vector<Tally> inSegment;  ///< By keyword.
};

enum class Key : uint8_t { Score, Name, ID, Created, Updated, None };

/// The order of the hits. Those without the sorted value come last, and equal ones by name.
class Order {
 public:
  explicit Order(std::string_view sort) {
    if (sort.empty()) {
      return;
    }
    isDescending = text::ConsumePrefix(sort, "-");
    text::ConsumePrefix(sort, "+");
    // "-created_at" gives `Created`, descending. A name that isn't known gives `None`, under which
    // all values are equal and the names decide.
    key = sort == "_score"       ? Key::Score
          : sort == "name_sort"  ? Key::Name
          : sort == "_id"        ? Key::ID
          : sort == "created_at" ? Key::Created
          : sort == "updated_at" ? Key::Updated
                                 : Key::None;
  }

  bool operator()(const Hit& left, const Hit& right) const {
    // Decided before the direction is applied, so hits without the value are last in descending
    // order too. The direction doesn't reach the tie-breakers either: with "-created_at",
    // dashboards of the same time still stand by ascending name.
    const bool leftHasValue = HasValue(left);
    if (leftHasValue != HasValue(right)) {
      return leftHasValue;
    }
    if (const std::strong_ordering order = leftHasValue ? CompareValues(left, right) : std::strong_ordering::equal;
        std::is_neq(order)) {
      return isDescending ? std::is_gt(order) : std::is_lt(order);
    }
    if (const std::strong_ordering order = CompareNames(left, right); std::is_neq(order)) {
      return std::is_lt(order);
    }
    const std::strong_ordering order = CompareIDs(left, right);
    return std::is_neq(order) ? std::is_lt(order) : left.Document < right.Document;  // Panels may share a number.
  }

 private:
  static bool HasName(const Hit& hit) { return hit.Segment->NameNumber(hit.Document) != Segment::NoName; }
  static bool IsPanel(const Hit& hit) { return hit.Segment->Panel(hit.Entity, hit.Document).has_value(); }

  bool HasValue(const Hit& hit) const {
    // Panels count as having no times, though their dashboard has them, and so stand behind
    // folders and dashboards when sorted by these.
    return key == Key::Name ? HasName(hit) : key != Key::Created && key != Key::Updated ? true : !IsPanel(hit);
  }

  std::strong_ordering CompareValues(const Hit& left, const Hit& right) const {
    switch (key) {
      case Key::Score:  // The best come first, whatever the direction.
        // The direction is turned round here because the caller turns it round again: when
        // descending, 5 against 3 gives "greater", which the caller takes as coming first.
        return left.Score == right.Score                    ? std::strong_ordering::equal
               : (left.Score > right.Score) != isDescending ? std::strong_ordering::less
                                                            : std::strong_ordering::greater;
      case Key::Name:
        return CompareNames(left, right);
      case Key::ID:
        return CompareIDs(left, right);
      case Key::Created:
        return left.Segment->Created(left.Entity) <=> right.Segment->Created(right.Entity);
      case Key::Updated:
        return left.Segment->Updated(left.Entity) <=> right.Segment->Updated(right.Entity);
      case Key::None:
        break;
    }
    return std::strong_ordering::equal;
  }

  static std::strong_ordering CompareNames(const Hit& left, const Hit& right) {
    const uint32_t leftName = left.Segment->NameNumber(left.Document);
    const uint32_t rightName = right.Segment->NameNumber(right.Document);
    // Relies on a segment numbering its names in their sorted order, which saves comparing texts.
    // `NoName` has no text to look up, so there the numbers decide as well.
    if (left.Segment == right.Segment || leftName == Segment::NoName || rightName == Segment::NoName) {
      return leftName <=> rightName;
    }
    // The names as written decide only between those with the same sorted form, such as "CPU" and
    // "Cpu".
    const std::strong_ordering order = left.Segment->SortName(leftName) <=> right.Segment->SortName(rightName);
    return std::is_neq(order) ? order : left.Segment->Name(leftName) <=> right.Segment->Name(rightName);
  }

  static std::strong_ordering CompareIDs(const Hit& left, const Hit& right) {
    // Within one uid the panel's number decides. An empty optional is less than any number, so the
    // dashboard precedes its panels.
    const std::strong_ordering order = left.Segment->UID(left.Entity) <=> right.Segment->UID(right.Entity);
    return std::is_neq(order)
               ? order
               : left.Segment->Panel(left.Entity, left.Document) <=> right.Segment->Panel(right.Entity, right.Document);
  }

  Key key = Key::Score;
  bool isDescending = false;
};

/// The first hits in an order.
class Best {
 public:
  Best(Order order, size_t limit) : order(order), limit(limit) {}

  void Add(const Hit& hit) {
    if (hits.size() == limit) {
      // The front is the last of the hits kept, so one comparison is enough to refuse a worse one.
      // With room for two and the scores 5 and 3, a 4 replaces the 3 and a 2 is dropped. The limit
      // must be at least 1 for there to be a front, which `LimitOr50` ensures.
      if (!order(hit, hits.front())) {
        return;
      }
      std::ranges::pop_heap(hits, order);
      hits.pop_back();
    }
    hits.push_back(hit);
    std::ranges::push_heap(hits, order);
  }

  std::vector<Hit> Sorted() && {
    std::ranges::sort_heap(hits, order);
    return std::move(hits);
  }

 private:
  const Order order;
  const size_t limit;
  std::vector<Hit> hits;  ///< A heap with the last one in front.
};

}  // namespace

// Builds a hash table whose places hold 0 when free, or else the uid's index plus one. It has more
// than twice as many places as uids, so a search always meets a free one and ends: 3 uids need 7
// and get 8. Without uids there is one free place, and nothing is permitted.
ResourceFilter::ResourceFilter(std::vector<std::string> uids)
    : uids(std::move(uids)), places(std::bit_ceil(2 * this->uids.size() + 1)) {
  for (uint32_t number = 1; number <= this->uids.size(); ++number) {
    places[PlaceOf(this->uids[number - 1])] = number;
  }
}

bool ResourceFilter::operator()(std::string_view uid) const {
  return places[PlaceOf(uid)] != 0;
}

// Gives the place that holds the uid or, if there is none, the free one where it would go. That
// serves both filling the table and asking it.
size_t ResourceFilter::PlaceOf(std::string_view uid) const {
  size_t place = std::hash<std::string_view>()(uid) % places.size();
  while (places[place] != 0 && uids[places[place] - 1] != uid) {
    place = (place + 1) % places.size();
  }
  return place;
}

bool IsMatchAll(const DashboardQuery& query) {
  return query.Query.empty() || query.Query == "*";
}

Matches FindMatches(const OrgIndex& index, const ResourceFilter& filter, const DashboardQuery& query) {
  Counter counter;
  for (const FacetField& facet : query.Facet) {
    if (const std::optional<Field> field = FieldNamed(facet.Field)) {
      counter.Add(*field);
    }
  }
  Matches matches;
  const TextQuery text = ToTextQuery(query.Query);
  std::map<const Segment*, SegmentQuery> queries;
  const size_t first = std::max<int64_t>(query.From, 0);
  // The heap must also hold the hits before the page: from 20 with a limit of 10, it keeps the
  // first 30.
  Best best(Order(query.Sort), first + LimitOr50(query.Limit));
  for (const OrgIndex::Part& part : index.Parts()) {
    const Segment& segment = *part.Segment;
    // Kept for the whole search, as `Explain` needs it again for the hits of the page. Entries of
    // a map don't move, so the reference stays valid while others are added.
    const SegmentQuery& own = queries.try_emplace(&segment, segment, query, text).first->second;
    if (!own.CanMatch()) {
      continue;
    }
    counter.Begin(segment);
    for (uint32_t entity = 0; entity < part.IsRemoved.size(); ++entity) {
      if (part.IsRemoved[entity]) {
        continue;
      }
      bool isPermitted = false;
      // The documents of an entity lie side by side and end where those of the next begin.
      for (uint32_t document = segment.FirstDocument(entity); document < segment.FirstDocument(entity + 1);
           ++document) {
        const std::optional<double> score = own.Score(document);
        if (!score) {
          continue;
        }
        // Asked only when a document matches, and once for the whole entity: a permission is
        // remembered, and a refusal skips the remaining documents.
        isPermitted = isPermitted || filter(segment.UID(entity));
        if (!isPermitted) {
          break;
        }
        const int64_t panel = segment.Panel(entity, document).value_or(0);
        // Such panels are missing from the count, the facets and the page alike. A folder or
        // dashboard itself has no number, is taken as 0 and passes.
        if (panel < 0 || panel > HighestPanel) {
          continue;
        }
        matches.MaxScore = std::max(matches.MaxScore, *score);
        counter.Count(segment, document);
        ++matches.Count;
        best.Add({.Segment = &segment, .Entity = entity, .Document = document, .Score = *score});
      }
    }
    counter.End(segment);
  }
  matches.Page = std::move(best).Sorted();
  // A start behind the last hit leaves an empty page, while the count stays: with 12 matches and a
  // start at 20, all 12 are erased.
  matches.Page.erase(matches.Page.begin(), matches.Page.begin() + std::min(first, matches.Page.size()));
  if (query.Explain) {
    for (const Hit& hit : matches.Page) {
      matches.Explanations.push_back(queries.at(hit.Segment).Explain(hit.Document));
    }
  }

  std::set<std::string_view> counted;
  for (const FacetField& facet : query.Facet) {
    // A facet that is asked for twice is answered once, with the limit of the first. A name that
    // is no field gets an empty list.
    if (counted.insert(facet.Field).second) {
      const std::optional<Field> field = FieldNamed(facet.Field);
      matches.Facets.push_back(
          {.Field = facet.Field,
           .Values = field ? counter.MostFrequent(*field, facet.Limit) : std::vector<FacetValue>()});
    }
  }
  return matches;
}

std::vector<FacetValue> CountPanels(const OrgIndex& index, Field field, int64_t limit) {
  Counter counter;
  counter.Add(field);
  for (const OrgIndex::Part& part : index.Parts()) {
    const Segment& segment = *part.Segment;
    counter.Begin(segment);
    for (uint32_t entity = 0; entity < part.IsRemoved.size(); ++entity) {
      // The end 0 keeps the loop from running for removed entities. For the others it begins
      // behind the folder or dashboard itself: of the documents 10 to 13, it counts 11 to 13.
      const uint32_t end = part.IsRemoved[entity] ? 0 : segment.FirstDocument(entity + 1);
      for (uint32_t panel = segment.FirstDocument(entity) + 1; panel < end; ++panel) {
        counter.Count(segment, panel);
      }
    }
    counter.End(segment);
  }
  return counter.MostFrequent(field, limit);
}

}  // namespace lumeris::searchV2
