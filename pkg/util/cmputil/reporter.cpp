/*
 * Turns the steps of a record comparison into a list of differences with readable paths. The
 * comparison pushes a step on the way down and pops it on the way up, so at `Report` the stack is
 * the path to the values just compared, and its last step holds both sides. Whether a difference
 * counts as an addition or a deletion is worked out later from the copies.
 */
#include "pkg/util/cmputil/reporter.h"

#include "base/records/print.h"
#include "base/text/format.h"
#include "base/text/strings.h"

namespace lumeris::cmputil {
namespace {

std::string PrintStep(const records::Step& step) {
  if (const auto* field = std::get_if<const records::Field*>(&step.Place)) {
    return text::Concat(".", (*field)->name);
  }
  if (const auto* indexes = std::get_if<records::Step::Indexes>(&step.Place)) {
    // An entry whose index differs between the sides, or that only one side has, has no common
    // index to show, so the path ends at the list.
    return indexes->Left == indexes->Right ? text::Format("[%d]", *indexes->Left) : "";
  }
  const auto* key = std::get_if<records::Step::Key>(&step.Place);
  return key != nullptr ? text::Concat("[", records::Print(*key), "]") : "";
}

Diff::Value CopyOf(records::ConstRef value) {
  // No value on this side, which a null `Diff::Value` stands for.
  if (value.value == nullptr) {
    return nullptr;
  }
  auto copy = std::make_shared<records::Box>(*value.type);
  value.type->copy(copy->Get().value, value.value);
  return copy;
}

std::string Print(const Diff::Value& value) {
  return value ? records::Print(value->Get()) : "<none>";
}

/// The size of a list or map, or of one that may be absent. Nothing for any other value.
std::optional<size_t> EntryCount(records::ConstRef value) {
  const records::Type& type = *value.type;
  const records::Kind kind = type.kind == records::Kind::Optional ? type.element().kind : type.kind;
  if (kind != records::Kind::List && kind != records::Kind::Map) {
    return std::nullopt;
  }
  const size_t length = type.length(value.value);
  // An optional has length 0 or 1. An absent one counts as 0 entries, a present one as the size of
  // what it holds, so a list going from absent to three entries grows from 0 to 3.
  return kind == type.kind || length == 0 ? length : EntryCount({type.element(), type.at(value.value, 0)});
}

/// Whether one side has a value that the other lacks, or the larger list or map.
bool HasMore(const Diff::Value& side, const Diff::Value& other) {
  // For values other than lists and maps both counts are empty and neither is greater, so a
  // changed text is no addition and no deletion.
  return side && (!other || EntryCount(side->Get()) > EntryCount(other->Get()));
}

}  // namespace

bool Diff::IsAddOperation() const {
  return HasMore(Right, Left);
}

bool Diff::IsDeleteOperation() const {
  return HasMore(Left, Right);
}

std::string Diff::String() const {
  return text::Format("%s:\n\t-: %s\n\t+: %s\n", Path, Print(Left), Print(Right));
}

std::vector<std::string> DiffReport::Paths() const {
  std::vector<std::string> paths;
  for (const Diff& diff : *this) {
    paths.push_back(diff.Path);
  }
  return paths;
}

DiffReport DiffReport::GetDiffsForField(std::string_view path) const {
  DiffReport found;
  for (const Diff& diff : *this) {
    // Capped because `substr` throws beyond the end, and a path may be shorter than the one looked
    // for.
    const std::string_view rest = std::string_view(diff.Path).substr(std::min(path.size(), diff.Path.size()));
    // The match must end at a step: "Labels" finds "Labels[team]" but not "LabelsExtra[team]".
    if (diff.Path.starts_with(path) && (rest.empty() || rest.front() == '.' || rest.front() == '[')) {
      found.push_back(diff);
    }
  }
  return found;
}

std::string DiffReport::String() const {
  return text::Join(*this, "", [](const Diff& diff) { return diff.String() + "\n"; });
}

void DiffReporter::Report(bool equal) {
  if (equal) {
    return;
  }
  const std::string printed = text::Join(path, "", PrintStep);
  Diff diff{printed.substr(printed.starts_with('.') ? 1 : 0), nullptr, nullptr};
  if (!path.empty()) {
    diff.Left = CopyOf(path.back().Left);
    diff.Right = CopyOf(path.back().Right);
  }
  Diffs.push_back(std::move(diff));
}

}  // namespace lumeris::cmputil
