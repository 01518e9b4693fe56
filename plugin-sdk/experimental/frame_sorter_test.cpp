#include "plugin-sdk/experimental/frame_sorter.h"

#include <cmath>

#include "base/testkit/expect.h"

namespace lumeris::experimental {
namespace {

using data::NewField;
using data::Optional;

/// Where each row was before the frame was sorted by this field.
std::vector<int64_t> SortedRows(const data::FieldPtr& key) {
  const data::FieldPtr rows = NewField<int64_t>("row");
  std::vector<std::string> before;
  for (int64_t row = 0; row < key->Len(); ++row) {
    rows->Push(row);
    before.push_back(key->At(row).String());
  }
  data::Frame frame{.Fields = {rows, key}};
  MUST(FrameSorter(frame, *key).Sort());
  for (int64_t row = 0; row < key->Len(); ++row) {
    EXPECT_EQ(key->At(row).String(), before.at(static_cast<size_t>(*rows->Find<int64_t>(row))));
  }
  return {rows->Cells<int64_t>().begin(), rows->Cells<int64_t>().end()};
}

TEST(FrameSorter, MovesWholeRowsAndPutsWhatHasNoOrderLast) {
  const std::pair<data::FieldPtr, std::vector<int64_t>> cases[] = {
      {NewField<std::string>("texts", {}, {"é", "9", "10", "a", "B"}), {2, 1, 4, 3, 0}},
      {NewField<Optional<std::string>>("null texts", {}, {nullptr, "b", nullptr, "", "a"}), {3, 4, 1, 0, 2}},
      {NewField<Optional<double>>("numbers", {}, {nullptr, HUGE_VAL, std::nan(""), 2.0, nullptr, -1.0}),
       {5, 3, 1, 0, 2, 4}},
      {NewField<Time>("times", {}, {Time::FromUnix(3), Time::FromUnix(-1), Time::FromUnix(2)}), {1, 2, 0}},
      {NewField<bool>("flags", {}, {true, false, true, false}), {1, 3, 0, 2}},
      {data::NewFieldFromFieldType(data::types::JSON, 3), {0, 1, 2}},
      {NewField<int8_t>("no rows"), {}},
  };
  for (const auto& [key, rows] : cases) {
    EXPECT_EQ(SortedRows(key), rows) << key->Name;
  }
}

TEST(FrameSorter, KeepsTheOrderOfEqualRowsInALongFrame) {
  const data::FieldPtr key = NewField<double>("key");
  std::vector<int64_t> expected;
  for (int64_t row = 0; row < 300; ++row) {
    key->Push(row % 3 == 0 ? std::nan("") : static_cast<double>(-(row % 3)));
    expected.push_back(row % 100 * 3 + 2 - row / 100);
  }
  EXPECT_EQ(SortedRows(key), expected);
}

TEST(FrameSorter, LeavesAFrameOfUnequalFieldsAlone) {
  const data::FieldPtr key = NewField<double>("key", {}, {2, 1});
  data::Frame frame{.Fields = {key, NewField<double>("short", {}, {1})}};
  EXPECT_FALSE(FrameSorter(frame, *key).Sort().Ok());
  EXPECT_THAT(key->Cells<double>(), testing::ElementsAre(2, 1));
  EXPECT_EQ(FrameSorter(frame = {}, *key).Len(), 0);
}

}  // namespace
}  // namespace lumeris::experimental
