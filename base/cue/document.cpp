#include "base/cue/document.h"

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "base/json/reader.h"

namespace lumeris::cue {
namespace {

class DocumentReader {
 public:
  explicit DocumentReader(Source& source) : source(source), reader(source.Text) {}

  Result<Expr> Run() {
    const Expr document = Read();
    reader.ExpectEnd();
    TRY(reader.Status());
    return document;
  }

 private:
  Expr Read() {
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

  /// What had no escapes already lies in the source.
  std::string_view Keep(std::string_view text) {
    const char* begin = source.Text.data();
    const bool lies =
        std::greater_equal<>()(text.data(), begin) && std::less<>()(text.data(), begin + source.Text.size());
    return lies ? text : source.Memory.Copy(text);
  }

  void ReadItems(Expr& list) {
    list.Type = Type::List;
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
      const std::string_view name = Keep(*key);
      const Expr value = Read();
      members.push_back({.Name = name, .Value = value, .Place = value.Place});
    }
    MergeRepeated(begin);
    object.Count = static_cast<uint32_t>(members.size() - begin);
    object.Fields = source.Memory.Copy(std::span<const Decl>(members).subspan(begin));
    members.resize(begin);
  }

  /// Makes one member of those with equal keys.
  void MergeRepeated(size_t begin) {
    const std::span<Decl> object = std::span(members).subspan(begin);
    if (!HasRepeated(object)) {
      return;
    }
    std::ranges::stable_sort(object, {}, &Decl::Name);
    auto last = object.begin();
    for (auto member = last + 1; member != object.end(); ++member) {
      if (member->Name != last->Name) {
        *++last = *member;
      } else if (last->Value.Type != Type::Repeated && !SameData(last->Value, member->Value)) {
        Expr both{.Type = Type::Repeated, .Place = last->Value.Place, .Source = &source, .Count = 2};
        both.Parts = source.Memory.Array<Expr>(2);
        both.Parts[0] = last->Value;
        both.Parts[1] = member->Value;
        last->Value = both;
        source.HasRepeated = true;
      }
    }
    members.resize(static_cast<size_t>(last + 1 - object.begin()) + begin);
  }

  bool HasRepeated(std::span<const Decl> object) {
    static constexpr size_t FewMembers = 8;
    if (object.size() <= FewMembers) {
      for (size_t right = 1; right < object.size(); ++right) {
        for (size_t left = 0; left < right; ++left) {
          if (object[left].Name == object[right].Name) {
            return true;
          }
        }
      }
      return false;
    }
    names.clear();
    for (const Decl& member : object) {
      names.push_back(member.Name);
    }
    std::ranges::sort(names);
    return std::ranges::adjacent_find(names) != names.end();
  }

  static bool SameData(const Expr& left, const Expr& right) {
    if (left.Type != right.Type || left.IsScalar()) {
      return SameScalar(left, right);
    }
    if (left.Type == Type::Struct) {
      return std::ranges::equal(left.Decls(), right.Decls(), [](const Decl& one, const Decl& other) {
        return one.Name == other.Name && SameData(one.Value, other.Value);
      });
    }
    return std::ranges::equal(left.Items(), right.Items(), SameData);
  }

  Source& source;
  json::Reader reader;
  uint32_t count = 0;
  // Of all containers that are open.
  std::vector<Expr> items;
  std::vector<Decl> members;
  std::vector<std::string_view> names;
};

}  // namespace

Result<Expr> ReadDocument(Source& source) {
  return DocumentReader(source).Run();
}

}  // namespace lumeris::cue
