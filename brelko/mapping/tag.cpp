/*
 * Reads a field's tag in two passes. SplitTag cuts the text into words, and ReadTag goes through
 * them from left to right, splitting each into an upper-cased keyword and its parameters and
 * writing the effect into a single Tag. A word that is neither a keyword nor an SQL type becomes
 * the column's name. Some words depend on their neighbours: NULL looks back for NOT, and DEFAULT
 * may consume the word after it.
 */
#include "brelko/mapping/tag.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/zone.h"

namespace lumeris::brelko {
namespace {

/// One word such as varchar(64).
struct Word {
  std::string keyword;  // In upper case.
  // Views into the tag text, which must outlive the word.
  std::vector<std::string_view> params;
};

Result<Word> ReadWord(std::string_view fieldName, std::string_view written) {
  const size_t open = written.find('(');
  if (open == std::string_view::npos) {
    return Word{.keyword = text::AsciiUpper(written)};
  }
  if (open == 0) {
    return errors::New("( could not be the first character");
  }
  // The closing parenthesis must be the last character, so varchar(64)x is an error and the x is
  // not silently dropped.
  if (!written.ends_with(')')) {
    return errors::Format("field %s tag %s cannot match ) character", fieldName, written);
  }
  // In decimal(10,2) the parenthesis is at 7 and the size is 13, so 13 - 7 - 2 = 4 characters from
  // 8 on remain: 10,2.
  return Word{.keyword = text::AsciiUpper(written.substr(0, open)),
              .params = text::SplitViews(written.substr(open + 1, written.size() - open - 2), ",")};
}

Result<> ApplySQLType(const Word& word, Column& column) {
  column.SQLType = {word.keyword};
  if (column.SQLType.Is("ENUM", "SET")) {
    Column::Options& options = column.SQLType.Is("ENUM") ? column.EnumOptions : column.SetOptions;
    options.clear();
    int position = 0;
    for (const std::string_view option : word.params) {
      // Each option maps to its position from zero: enum('a','b') gives a 0 and b 1. Blanks go
      // first, so that the quotes are at the ends when they are trimmed.
      options[std::string(text::Trim(text::TrimSpace(option), "'"))] = position++;
    }
    return {};
  }
  // varchar(64) sets only Length, decimal(10,2) also sets Length2. Any other number of parameters
  // leaves both as they were.
  if (word.params.size() == 1 || word.params.size() == 2) {
    column.Length = static_cast<int>(TRY(text::ParseInt(word.params[0], 10, 32)));
  }
  if (word.params.size() == 2) {
    column.Length2 = static_cast<int>(TRY(text::ParseInt(word.params[1], 10, 32)));
  }
  return {};
}

/// The keywords that only switch something on. False for any other.
bool ApplyFlag(std::string_view keyword, Tag& tag) {
  Column& column = tag.Column;
  if (keyword == "<-") {
    column.MapType = MapType::OnlyFromDB;
  } else if (keyword == "->") {
    column.MapType = MapType::OnlyToDB;
  } else if (keyword == "PK") {
    column.IsPrimaryKey = true;
    column.Nullable = false;
  } else if (keyword == "NOTNULL") {
    column.Nullable = false;
  } else if (keyword == "AUTOINCR") {
    column.IsAutoIncrement = true;
  } else if (keyword == "CREATED") {
    column.IsCreated = true;
  } else if (keyword == "UPDATED") {
    column.IsUpdated = true;
  } else if (keyword == "DELETED") {
    column.IsDeleted = true;
  } else if (keyword == "VERSION") {
    column.IsVersion = true;
    column.Default = "1";
  } else if (keyword == "UTC") {
    column.TimeZone = &Zone::UTC();
  } else if (keyword == "CACHE") {
    tag.HasCacheTag = true;
  } else if (keyword == "NOCACHE") {
    tag.HasNoCacheTag = true;
  } else {
    // NOT has no effect of its own, but it must count as known or it would become the column's
    // name.
    return keyword == "NOT";
  }
  return true;
}

void ApplyIndex(const Word& word, Tag& tag) {
  const bool unique = word.keyword == "UNIQUE";
  if (word.params.empty()) {
    (unique ? tag.IsUnique : tag.IsIndex) = true;
  } else {
    tag.Column.Indexes[std::string(word.params.front())] = unique ? IndexType::Unique : IndexType::Index;
  }
}

std::string_view ColumnName(std::string_view word) {
  // The size check keeps a lone quote from serving as both the opening and the closing one.
  const bool quoted = word.size() >= 2 && word.starts_with('\'') && word.ends_with('\'');
  return quoted ? word.substr(1, word.size() - 2) : word;
}

}  // namespace

std::vector<std::string_view> SplitTag(std::string_view tag) {
  std::vector<std::string_view> words;
  bool quoted = false;
  size_t start = 0;
  // Runs one step past the end, so that the end of the text closes the last word as a space does.
  for (size_t i = 0; i <= tag.size(); ++i) {
    if (i < tag.size() && (tag[i] != ' ' || quoted)) {
      quoted = quoted != (tag[i] == '\'');
      continue;
    }
    if (const std::string_view word = text::TrimSpace(tag.substr(start, i - start)); !word.empty()) {
      words.push_back(word);
    }
    start = i + 1;
  }
  return words;
}

Result<Tag> ReadTag(std::string_view fieldName, std::span<const std::string_view> words) {
  Tag tag;
  Column& column = tag.Column;
  for (size_t i = 0; i < words.size(); ++i) {
    const Word word = TRY(ReadWord(fieldName, words[i]));
    if (word.keyword == "NULL") {
      column.Nullable = i == 0 || !text::AsciiEqualFold(words[i - 1], "not");
    } else if (word.keyword == "DEFAULT") {
      column.DefaultIsEmpty = false;
      if (!word.params.empty()) {
        column.Default = word.params.front();
      } else {
        // The increment skips the value, which would otherwise be read as a word of its own. At
        // the end of the tag the default is the empty text.
        column.Default = i + 1 < words.size() ? words[++i] : "";
      }
    } else if (word.keyword == "LOCAL") {
      column.TimeZone = TRY(Zone::Load(word.params.empty() ? "Local" : word.params.front()));
    } else if (word.keyword == "INDEX" || word.keyword == "UNIQUE") {
      ApplyIndex(word, tag);
    } else if (word.keyword == "COMMENT") {
      if (!word.params.empty()) {
        column.Comment = text::Trim(word.params.front(), "' ");
      }
    } else if (SQLType{word.keyword}.IsKnown()) {
      TRY(ApplySQLType(word, column));
    } else if (!ApplyFlag(word.keyword, tag)) {
      // Takes the word as written, since the keyword has lost its letter case. A quoted 'pk' still
      // carries its quotes when compared, so it can name a column.
      column.Name = ColumnName(words[i]);
    }
  }
  return tag;
}

}  // namespace lumeris::brelko
