/*
 * Stores entities, their documents and their searchable texts in flat arrays, and answers lookups
 * and name scoring by binary search and scans over them. Things refer to each other by number, and
 * a row holds where its part of the next array begins, so its end is the beginning in the
 * following row; a closing row serves the last one. SegmentBuilder collects entities under
 * provisional numbers, and Finish sorts names and keywords, renumbers the references and hands the
 * segment out as read-only.
 */
#include "pkg/services/searchV2/searchimpl/segment.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/services/dashboards/models.h"
#include "pkg/services/searchV2/searchimpl/analysis.h"

namespace lumeris::searchV2 {
namespace {

// This byte doesn't occur in UTF-8, so it can't be part of a valid text.
constexpr char Separator = '\xFF';

template <class T>
size_t SizeOf(const std::vector<T>& items) {
  // Counts the capacity, which is what is allocated, rather than the items in use.
  return items.capacity() * sizeof(T);
}

}  // namespace

// `starts` gets the place where the next text will begin, behind the separator: "ab" added to an
// empty list takes three bytes and appends 3.
void TextList::Add(std::string_view text) {
  bytes += text;
  bytes += Separator;
  starts.push_back(bytes.size());
}

void TextList::ShrinkToFit() {
  bytes.shrink_to_fit();
  starts.shrink_to_fit();
}

// The texts from `first` up to, but not including, `last` must be sorted. Returns the first that
// isn't less than `text`, or `last` if all are: for "d" in "a", "c", "e" it looks at "c", then at
// "e", and returns 2.
uint32_t TextList::LowerBound(std::string_view text, uint32_t first, uint32_t last) const {
  while (first < last) {
    const uint32_t middle = std::midpoint(first, last);
    if ((*this)[middle] < text) {
      first = middle + 1;
    } else {
      last = middle;
    }
  }
  return first;
}

// An entity's first document stands for the entity itself. Its position tells that, not the stored
// panel, which is 0 there and could also be a panel's number.
std::optional<int64_t> Segment::Panel(uint32_t entity, uint32_t document) const {
  return document == FirstDocument(entity) ? std::nullopt : std::optional(documents[document].Panel);
}

// Panel 3 of the dashboard abc is "abc#3"; FindDocuments takes this apart again.
std::string Segment::ID(uint32_t entity, uint32_t document) const {
  const std::optional<int64_t> panel = Panel(entity, document);
  return panel ? text::Concat(UID(entity), "#", text::FormatInt(*panel)) : std::string(UID(entity));
}

std::string Segment::URL(uint32_t entity, uint32_t document) const {
  if (UID(entity) == dashboards::GeneralFolderUID) {
    return "/dashboards";
  }
  // Panel 3 of the dashboard abc with the slug sales becomes "/d/abc/sales?viewPanel=3".
  const std::string own = text::Concat(IsFolder(entity) ? "/dashboards/f/" : "/d/", UID(entity), "/", slugs[entity]);
  const std::optional<int64_t> panel = Panel(entity, document);
  return panel ? text::Concat(own, "?viewPanel=", text::FormatInt(*panel)) : own;
}

// The next row tells where the keywords end: beginnings of 4 and 7 give three keywords. The last
// document needs the closing row that Finish appends.
std::span<const uint32_t> Segment::Keywords(uint32_t document) const {
  const uint32_t first = documents[document].FirstKeyword;
  return std::span(documentKeywords).subspan(first, documents[document + 1].FirstKeyword - first);
}

// Keywords keep the order in which the document had them, so the first one of the field wins.
// Empty if there is none.
std::string_view Segment::FirstValue(uint32_t document, Field field) const {
  for (const uint32_t keyword : Keywords(document)) {
    if (KeywordField(keyword) == field) {
      return KeywordValue(keyword);
    }
  }
  return {};
}

std::optional<uint32_t> Segment::FindEntity(std::string_view uid) const {
  const auto found = std::ranges::lower_bound(entitiesByUID, uid, {}, [this](uint32_t entity) { return UID(entity); });
  return found == entitiesByUID.end() || UID(*found) != uid ? std::nullopt : std::optional(*found);
}

// Relies on the keywords being sorted by field and then by value. The search stays within the
// field's range and may end just behind it, at another field's keyword or at the end of the list,
// hence the three checks.
std::optional<uint32_t> Segment::FindKeyword(Field field, std::string_view value) const {
  const auto fields = std::ranges::equal_range(keywordFields, field);
  const uint32_t first =
      keywords.LowerBound(value, fields.begin() - keywordFields.begin(), fields.end() - keywordFields.begin());
  const bool isFound = first < KeywordCount() && KeywordField(first) == field && keywords[first] == value;
  return isFound ? std::optional(first) : std::nullopt;
}

std::vector<uint32_t> Segment::FindDocuments(std::string_view id) const {
  // The whole id is tried first, so a uid that contains "#" itself is found.
  if (const std::optional<uint32_t> entity = FindEntity(id)) {
    return {FirstDocument(*entity)};
  }
  std::vector<uint32_t> found;
  const text::Halves parts = text::CutLast(id, "#");
  const std::optional<uint32_t> entity = FindEntity(parts.Before);
  const Result<int64_t> panel = text::ParseInt(parts.After);
  if (entity && panel) {
    // Starts behind the entity's own document, so that "abc#0" doesn't find it through its stored
    // 0. Several panels can have the same number, and all of them are returned.
    for (uint32_t document = FirstDocument(*entity) + 1; document < FirstDocument(*entity + 1); ++document) {
      if (documents[document].Panel == *panel) {
        found.push_back(document);
      }
    }
  }
  return found;
}

// Scores belong to names, not to documents, so a name that many documents share is examined once.
// Names without a match keep the default score.
std::vector<NameScore> Segment::ScoreNames(const TextQuery& query) const {
  std::vector<NameScore> scores(names.Size());
  ScoreParts(query.Part, scores);
  ScoreWords(query.Words, scores);
  return scores;
}

// Three characters of a name of twelve give 0.25. The limit matters when several beginnings match
// the same word and add up to more than the name.
float Segment::ShareOfName(size_t length, uint32_t name) const {
  return std::min(1.0F, static_cast<float>(length) / static_cast<float>(nameLengths[name]));
}

// With the sort forms "cpu", "disk usage" and "usage", which begin at 0, 4 and 15, the part
// "usage" is first found at 9. That lies before 15, so it belongs to the second name, which scores
// 6 * 5 / 10 = 3. The search goes on at 15 and gives the third name 6.
void Segment::ScoreParts(std::string_view part, std::vector<NameScore>& scores) const {
  constexpr float Boost = 6;
  const size_t length = text::RuneCount(part);
  // The names lie one behind the other, so one search goes through all of them. It can't find a part that two names
  // share, because there is a separator between them.
  const std::string_view all = sortNames.Bytes();
  size_t position = 0;
  for (uint32_t name = 0; name < names.Size(); ++name) {
    const void* found = memmem(all.data() + position, all.size() - position, part.data(), part.size());
    if (found == nullptr) {
      return;
    }
    position = static_cast<const char*>(found) - all.data();
    while (sortNames.StartOf(name + 1) <= position) {
      ++name;  // Now it is the name in which the part was found.
    }
    // An empty part is found even in an empty name, where the share would be 0 / 0.
    if (!SortName(name).empty()) {
      scores[name].Part = Boost * ShareOfName(length, name);
    }
    position = sortNames.StartOf(name + 1);  // One find is enough.
  }
}

// A name scores only if each beginning starts one of its words. For "cp" and "us", a name "cpu
// usage" of nine characters gets 4 / 9. One word may satisfy several beginnings.
void Segment::ScoreWords(const std::vector<std::string>& beginnings, std::vector<NameScore>& scores) const {
  std::vector<uint32_t> withAll;                                         // The names that have each beginning so far.
  std::vector<uint32_t> countOf(beginnings.empty() ? 0 : names.Size());  // How many of them a name has.
  size_t length = 0;
  for (uint32_t number = 0; number < beginnings.size(); ++number) {
    const std::string_view beginning = beginnings[number];
    length += text::RuneCount(beginning);
    withAll.clear();
    // The words are sorted, so those with this beginning lie side by side from the lower bound on.
    for (uint32_t word = words.LowerBound(beginning, 0, words.Size());
         word < words.Size() && words[word].starts_with(beginning); ++word) {
      for (uint32_t place = firstNameOfWord[word]; place < firstNameOfWord[word + 1]; ++place) {
        const uint32_t name = namesOfWords[place];
        // The comparison also keeps a name from being counted twice when two of its words have the
        // same beginning.
        if (countOf[name] == number) {  // It has all beginnings before this one, which isn't counted yet.
          ++countOf[name];
          withAll.push_back(name);
        }
      }
    }
    if (withAll.empty()) {
      return;
    }
  }
  for (const uint32_t name : withAll) {
    scores[name].Words = ShareOfName(length, name);
  }
}

// Turns the rows back into the form that SegmentBuilder::Add takes. The texts are copied, so the
// result doesn't depend on the segment.
Entity Segment::Read(uint32_t entity) const {
  Entity read{.RowID = RowID(entity),
              .UID = std::string(UID(entity)),
              .Slug = std::string(slugs[entity]),
              .IsFolder = IsFolder(entity),
              .FolderID = FolderID(entity),
              .Created = Created(entity),
              .Updated = Updated(entity)};
  for (uint32_t number = FirstDocument(entity); number < FirstDocument(entity + 1); ++number) {
    Document document{.Panel = Panel(entity, number), .Name = std::string(Name(NameNumber(number)))};
    for (const uint32_t keyword : Keywords(number)) {
      document.Keywords.push_back({KeywordField(keyword), std::string(KeywordValue(keyword))});
    }
    read.Documents.push_back(std::move(document));
  }
  return read;
}

size_t Segment::MemorySize() const {
  size_t size = SizeOf(entities) + SizeOf(entitiesByUID) + SizeOf(documents) + SizeOf(documentKeywords) +
                SizeOf(nameLengths) + SizeOf(firstNameOfWord) + SizeOf(namesOfWords) + SizeOf(keywordFields);
  for (const TextList* texts : {&uids, &slugs, &names, &sortNames, &words, &keywords}) {
    size += texts->MemorySize();
  }
  return size;
}

SegmentBuilder::SegmentBuilder() : segment(std::make_shared<Segment>()) {}

// The first document has to be the one of the entity itself, because Segment::Panel goes by
// position. Beginnings are noted before the items are appended, so an entity without documents
// gets an empty range.
void SegmentBuilder::Add(const Entity& entity) {
  segment->entities.push_back({.RowID = entity.RowID,
                               .FolderID = entity.FolderID,
                               .Created = entity.Created,
                               .Updated = entity.Updated,
                               .FirstDocument = static_cast<uint32_t>(segment->documents.size()),
                               .IsFolder = entity.IsFolder});
  segment->uids.Add(entity.UID);
  segment->slugs.Add(entity.Slug);
  for (const Document& document : entity.Documents) {
    Segment::DocumentRow& row = segment->documents.emplace_back();
    row.Panel = document.Panel.value_or(0);
    row.FirstKeyword = segment->documentKeywords.size();
    if (!document.Name.empty()) {
      // A new name gets the count so far as its provisional number, and a known one keeps its own:
      // "CPU", "Disk", "CPU" become 0, 1, 0.
      row.Name = names.try_emplace(document.Name, names.size()).first->second;
    }
    for (const Keyword& keyword : document.Keywords) {
      segment->documentKeywords.push_back(keywords.try_emplace(keyword, keywords.size()).first->second);
    }
  }
}

// Can be called once, since it gives the segment away and leaves the builder without one.
std::shared_ptr<const Segment> SegmentBuilder::Finish() {
  Segment& own = *segment;
  // Done before the closing row is appended, so that this row doesn't turn up among the uids.
  own.entitiesByUID.resize(own.entities.size());
  std::iota(own.entitiesByUID.begin(), own.entitiesByUID.end(), 0);
  std::ranges::sort(own.entitiesByUID, {}, [&](uint32_t entity) { return own.UID(entity); });
  own.entities.push_back({.FirstDocument = static_cast<uint32_t>(own.documents.size())});
  own.documents.push_back({.FirstKeyword = static_cast<uint32_t>(own.documentKeywords.size())});
  // Has to come before IndexWords, which reads the sorted names and records their final numbers.
  NumberNames();
  NumberKeywords();
  IndexWords();
  own.entities.shrink_to_fit();
  own.documents.shrink_to_fit();
  own.documentKeywords.shrink_to_fit();
  for (TextList* texts : {&own.uids, &own.slugs, &own.names, &own.sortNames, &own.words, &own.keywords}) {
    texts->ShrinkToFit();
  }
  return std::move(segment);
}

// Numbers names in the order of their sort forms, so comparing two numbers compares the names.
// Equal sort forms are told apart by the name itself. If "b" was 0 and "a" was 1, `numbers`
// becomes 1, 0, and the documents' references are rewritten through it.
void SegmentBuilder::NumberNames() {
  struct SortedName {
    std::string SortForm;
    // Views a key of `names`, which mustn't change while the sorted list is in use.
    std::string_view Name;
    uint32_t Former;

    auto operator<=>(const SortedName&) const = default;
  };
  std::vector<SortedName> sorted;
  sorted.reserve(names.size());
  for (const auto& [name, number] : names) {
    sorted.push_back({FormatForNameSortField(name), name, number});
  }
  std::ranges::sort(sorted);
  segment->nameLengths.reserve(sorted.size());
  std::vector<uint32_t> numbers(sorted.size());
  for (uint32_t number = 0; number < sorted.size(); ++number) {
    segment->names.Add(sorted[number].Name);
    segment->sortNames.Add(sorted[number].SortForm);
    segment->nameLengths.push_back(text::RuneCount(sorted[number].SortForm));
    numbers[sorted[number].Former] = number;
  }
  for (Segment::DocumentRow& document : segment->documents) {
    // Rows without a name have no former number to look up.
    if (document.Name != Segment::NoName) {
      document.Name = numbers[document.Name];
    }
  }
}

// Takes over the order in which the map is traversed, which must be by field and then by value for
// Segment::FindKeyword. The documents' references are then changed to the new numbers in place.
void SegmentBuilder::NumberKeywords() {
  std::vector<uint32_t> numbers(keywords.size());
  for (const auto& [keyword, former] : keywords) {
    numbers[former] = segment->keywords.Size();
    segment->keywords.Add(keyword.Value);
    segment->keywordFields.push_back(keyword.In);
  }
  segment->keywordFields.shrink_to_fit();
  for (uint32_t& keyword : segment->documentKeywords) {
    keyword = numbers[keyword];
  }
}

// Lists for each word the names that contain it. If "cpu" is in the names 0 and 2 and "disk" in 1,
// `namesOfWords` is 0, 2, 1 and `firstNameOfWord` is 0, 2, 3, where the last entry closes the
// list.
void SegmentBuilder::IndexWords() {
  std::unordered_map<std::string, std::vector<uint32_t>> namesByWord;
  for (uint32_t name = 0; name < segment->names.Size(); ++name) {
    for (std::string& word : WordsOf(segment->names[name])) {
      std::vector<uint32_t>& found = namesByWord[std::move(word)];
      // Names are visited in ascending order, so a word that repeats within a name can only meet
      // that name at the end of its list.
      if (found.empty() || found.back() != name) {
        found.push_back(name);
      }
    }
  }
  // Pointers spare copying the lists. They stay valid because the map isn't changed any more.
  std::vector<const std::pair<const std::string, std::vector<uint32_t>>*> sorted;
  size_t total = 0;
  for (const auto& entry : namesByWord) {
    sorted.push_back(&entry);
    total += entry.second.size();
  }
  std::ranges::sort(sorted, {}, [](const auto* entry) -> const std::string& { return entry->first; });
  segment->firstNameOfWord.reserve(sorted.size() + 1);
  segment->namesOfWords.reserve(total);
  for (const auto* entry : sorted) {
    segment->words.Add(entry->first);
    segment->firstNameOfWord.push_back(segment->namesOfWords.size());
    segment->namesOfWords.insert(segment->namesOfWords.end(), entry->second.begin(), entry->second.end());
  }
  segment->firstNameOfWord.push_back(total);
}

}  // namespace lumeris::searchV2
