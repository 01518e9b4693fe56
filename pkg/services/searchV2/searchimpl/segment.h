#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <span>
#include <unordered_map>

#include "pkg/services/searchV2/searchimpl/documents.h"

namespace lumeris::searchV2 {

/// Many texts in one piece of memory, with a byte between them that no UTF-8 has.
class TextList {
 public:
  void Add(std::string_view text);
  void ShrinkToFit();

  size_t Size() const { return starts.size() - 1; }
  size_t StartOf(size_t index) const { return starts[index]; }
  std::string_view operator[](size_t index) const {
    return std::string_view(bytes).substr(starts[index], starts[index + 1] - starts[index] - 1);
  }

  /// The first of the sorted texts in [first, last) that doesn't come before `text`; `last` without one.
  uint32_t LowerBound(std::string_view text, uint32_t first, uint32_t last) const;

  /// The texts with those bytes.
  std::string_view Bytes() const { return bytes; }

  size_t MemorySize() const { return bytes.capacity() + starts.capacity() * sizeof(uint32_t); }

 private:
  std::string bytes;
  std::vector<uint32_t> starts{0};
};

/// What to look for in names.
struct TextQuery {
  std::string Part;                ///< Of the name in its sort form.
  std::vector<std::string> Words;  ///< Beginnings of words of the name, all of them. None: only `Part` counts.
};

/// How well a name fits. What is negative wasn't found.
struct NameScore {
  float Part = -1;
  float Words = -1;

  bool IsMatch() const { return Part >= 0 || Words >= 0; }
  double Sum() const { return std::max(Part, 0.0F) + std::max(Words, 0.0F); }
};

/// A part of an index that never changes, laid out for scanning. Equal names and keywords are stored once, and known by
/// their numbers, which ascend with the texts.
class Segment {
 public:
  static constexpr uint32_t NoName = UINT32_MAX;

  size_t EntityCount() const { return entities.size() - 1; }

  std::string_view UID(uint32_t entity) const { return uids[entity]; }
  int64_t RowID(uint32_t entity) const { return entities[entity].RowID; }
  const Time& Created(uint32_t entity) const { return entities[entity].Created; }
  const Time& Updated(uint32_t entity) const { return entities[entity].Updated; }
  bool IsFolder(uint32_t entity) const { return entities[entity].IsFolder; }
  int64_t FolderID(uint32_t entity) const { return entities[entity].FolderID; }

  /// The first document of an entity; the following ones are its panels, up to the next entity's first.
  uint32_t FirstDocument(uint32_t entity) const { return entities[entity].FirstDocument; }

  /// Nothing for the folder or dashboard itself.
  std::optional<int64_t> Panel(uint32_t entity, uint32_t document) const;

  /// "uid" or "uid#7".
  std::string ID(uint32_t entity, uint32_t document) const;

  /// Its path below the server's address.
  std::string URL(uint32_t entity, uint32_t document) const;

  uint32_t NameNumber(uint32_t document) const { return documents[document].Name; }
  /// Empty for `NoName`.
  std::string_view Name(uint32_t name) const { return name == NoName ? std::string_view() : names[name]; }
  std::string_view SortName(uint32_t name) const { return sortNames[name]; }

  std::span<const uint32_t> Keywords(uint32_t document) const;
  Field KeywordField(uint32_t keyword) const { return keywordFields[keyword]; }
  std::string_view KeywordValue(uint32_t keyword) const { return keywords[keyword]; }
  size_t KeywordCount() const { return keywords.Size(); }
  /// The document's first value in the field; empty without one.
  std::string_view FirstValue(uint32_t document, Field field) const;

  std::optional<uint32_t> FindEntity(std::string_view uid) const;
  std::optional<uint32_t> FindKeyword(Field field, std::string_view value) const;
  /// Those with an id such as `ID` makes. A careless editor may have given two panels the same number.
  std::vector<uint32_t> FindDocuments(std::string_view id) const;

  /// By the names' numbers.
  std::vector<NameScore> ScoreNames(const TextQuery& query) const;

  /// What the entity was made of.
  Entity Read(uint32_t entity) const;

  /// In bytes, of all that grows with the documents.
  size_t MemorySize() const;

 private:
  friend class SegmentBuilder;

  /// Those of the names that contain the text.
  void ScoreParts(std::string_view part, std::vector<NameScore>& scores) const;
  /// Those of the names in which each of the beginnings begins a word.
  void ScoreWords(const std::vector<std::string>& beginnings, std::vector<NameScore>& scores) const;
  /// How much of a name so many characters are, 1 at most.
  float ShareOfName(size_t length, uint32_t name) const;

  // Both lists end with one row more, which says where the last one's documents or keywords end.
  struct EntityRow {
    int64_t RowID = 0;
    int64_t FolderID = 0;
    Time Created;
    Time Updated;
    uint32_t FirstDocument = 0;
    bool IsFolder = false;
  };
  struct DocumentRow {
    int64_t Panel = 0;
    uint32_t Name = NoName;
    uint32_t FirstKeyword = 0;
  };

  std::vector<EntityRow> entities;
  TextList uids;
  TextList slugs;
  std::vector<uint32_t> entitiesByUID;

  std::vector<DocumentRow> documents;
  std::vector<uint32_t> documentKeywords;

  TextList names;  ///< By their sort forms.
  TextList sortNames;
  std::vector<uint32_t> nameLengths;  ///< Of the sort forms, in characters.

  TextList words;
  std::vector<uint32_t> firstNameOfWord;  ///< In `namesOfWords`, with one more for the end.
  std::vector<uint32_t> namesOfWords;

  TextList keywords;  ///< By field, then value.
  std::vector<Field> keywordFields;
};

class SegmentBuilder {
 public:
  SegmentBuilder();

  void Add(const Entity& entity);

  /// Called once, as the last.
  std::shared_ptr<const Segment> Finish();

 private:
  void NumberNames();
  void NumberKeywords();
  void IndexWords();

  std::shared_ptr<Segment> segment;
  std::unordered_map<std::string, uint32_t> names;
  std::map<Keyword, uint32_t> keywords;
};

}  // namespace lumeris::searchV2
