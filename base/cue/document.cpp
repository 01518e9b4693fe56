/*
 * Reads a JSON text into the same Expr tree that the evaluator uses for schemas. Read calls itself
 * through ReadItems and ReadMembers, which collect children on shared stacks and then copy them
 * into the source's memory. Texts and children belong to the Source, so it must outlive the tree.
 */
#include "base/cue/document.h"

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "base/cue/lexer.h"
#include "base/json/reader.h"
#include "base/text/format.h"

namespace lumeris::cue {
namespace {

class DocumentReader {
 public:
  explicit DocumentReader(Source& source) : source(source), reader(source.Text) {}

  Result<Expr> Run() {
    const Expr document = Read();
    reader.ExpectEnd();
    // Asked once after the whole text, so broken syntax is reported before a repeated key.
    TRY(reader.Status());
    if (failure) {
      return SyntaxError(source, failure->first, text::Format("the key %q comes twice", failure->second));
    }
    return document;
  }

 private:
  Expr Read() {
    // Places count values in the order they begin: in [1, {"a": 2}] the list is 0, the 1 is 1, the
    // object 2 and the 2 is 3.
    Expr value{.Place = count++, .Source = &source};
    switch (reader.Peek()) {
      case json::Kind::Null:
        reader.SkipNull();
        break;
      case json::Kind::Bool:
        value.Type = Type::Bool;
        value.Flag = reader.ReadBool() ? 1 : 0;
        break;
      case json::Kind::Number:
        value.SetText(Keep(reader.ReadNumber()));
        // Numbers stay text, so large ones lose no digits. The spelling decides the type: 1.0 and
        // 1e3 are floats.
        value.Type = value.Text().find_first_of(".eE") == std::string_view::npos ? Type::Integer : Type::Float;
        break;
      case json::Kind::String:
        value.Type = Type::String;
        value.SetText(Keep(reader.ReadString()));
        break;
      case json::Kind::Array:
        ReadItems(value);
        break;
      case json::Kind::Object:
        ReadMembers(value);
        break;
    }
    return value;
  }

  /// A text without escapes already lies in the source.
  std::string_view Keep(std::string_view text) {
    const char* begin = source.Text.data();
    const bool lies =
        std::greater_equal<>()(text.data(), begin) && std::less<>()(text.data(), begin + source.Text.size());
    return lies ? text : source.Memory.Copy(text);
  }

  void ReadItems(Expr& list) {
    list.Type = Type::List;
    // Nested lists use the same stack above this mark. In [1, [2, 3]] the inner list starts at 1,
    // copies two items and cuts the stack back before it is pushed itself.
    const size_t begin = items.size();
    reader.BeginArray();
    while (reader.NextItem()) {
      items.push_back(Read());
    }
    list.Count = static_cast<uint32_t>(items.size() - begin);
    list.Parts = source.Memory.Copy(std::span<const Expr>(items).subspan(begin));
    items.resize(begin);
  }

  void ReadMembers(Expr& object) {
    object.Type = Type::Struct;
    const size_t begin = members.size();
    reader.BeginObject();
    while (const std::optional<std::string_view> key = reader.NextKey()) {
      // Kept before the value is read, since the key may lie in a buffer of the reader.
      const std::string_view name = Keep(*key);
      const Expr value = Read();
      members.push_back({.Name = name, .Value = value});
    }
    object.Count = static_cast<uint32_t>(members.size() - begin);
    object.Fields = source.Memory.Copy(std::span<const Decl>(members).subspan(begin));
    members.resize(begin);
    RefuseRepeated(object);
  }

  /// Unifying the values of equal keys could make a value that neither of them has.
  void RefuseRepeated(const Expr& object) {
    names.clear();
    for (const Decl& member : object.Decls()) {
      names.push_back(member.Name);
    }
    std::ranges::sort(names);
    const auto repeated = std::ranges::adjacent_find(names);
    // Inner objects end first, so a repetition inside wins over one in the object around it.
    if (repeated != names.end() && !failure) {
      failure = {object.Place, *repeated};
    }
  }

  Source& source;
  json::Reader reader;
  uint32_t count = 0;
  /// The first object with two equal keys, and the key.
  std::optional<std::pair<uint32_t, std::string_view>> failure;
  // Items and members of all containers that are being read.
  std::vector<Expr> items;
  std::vector<Decl> members;
  std::vector<std::string_view> names;
};

}  // namespace

Result<Expr> ReadDocument(Source& source) {
  return DocumentReader(source).Run();
}

}  // namespace lumeris::cue
