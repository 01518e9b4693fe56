/*
 * Changes one thing at a time in a copy of a route and checks which differences are found, and
 * where. Notes turns the steps it is given into a path and writes that down for every difference,
 * so a case is just a change and the expected text. Each case is also compared without an observer
 * and with the sides swapped, since that way ends early but must come to the same answer.
 */
#include "base/records/compare.h"

#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <unordered_map>

#include "base/text/format.h"
#include "base/time/time.h"

namespace lumeris::records {
namespace {

/// What is compared by its own `==`, in which the compiled form has no part.
struct Pattern {
  std::string Text;
  int Compiled = 0;

  bool operator==(const Pattern& other) const { return Text == other.Text; }
};
DESCRIBE_OPAQUE(Pattern);

struct Named {
  std::string Name;
};
DESCRIBE(Named, FIELD(Name));

struct Route : Named {
  // Pointers are followed like optionals, which puts a "*" into the path: equality depends on the
  // routes, not on their addresses.
  std::vector<std::shared_ptr<Route>> Routes;
  std::optional<std::vector<std::string>> GroupBy;
  std::unordered_map<int64_t, double> Weights;
  std::optional<int64_t> Limit;
  Pattern Match;
  Time Since;
  Duration Wait = 0s;
  Bytes Raw;
  int64_t Version = 0;
};
RECORD(Route);
DESCRIBE(Route, EMBEDDED(Named), FIELD(Routes), FIELD(GroupBy), FIELD(Weights), FIELD(Limit), FIELD(Match),
         FIELD(Since), FIELD(Wait), FIELD(Raw), FIELD(Version));

/// Writes down each difference, as the names and places that lead to it.
class Notes final : public ComparisonObserver {
 public:
  void PushStep(const Step& step) override {
    if (const auto* field = std::get_if<const Field*>(&step.Place)) {
      path.push_back(std::string((*field)->name));
    } else if (const auto* indexes = std::get_if<Step::Indexes>(&step.Place)) {
      // A side without the element prints as <nil>, so "2/<nil>" is an element that only the left
      // list has.
      path.push_back(text::Format("%v/%v", indexes->Left, indexes->Right));
    } else if (const auto* key = std::get_if<Step::Key>(&step.Place)) {
      // Reads the key as an integer, which fits Weights, the only map here.
      path.push_back(text::Format("%d", GetInteger(*key)));
    } else {
      path.emplace_back("*");
    }
  }
  void PopStep() override { path.pop_back(); }
  void Report(bool equal) override {
    // Equal values are reported too and must be passed over.
    if (!equal) {
      Text += text::Format("%v", path);
    }
  }

  std::string Text;

 private:
  std::vector<std::string> path;
};

std::shared_ptr<Route> RouteNamed(std::string_view name) {
  auto route = std::make_shared<Route>();
  route->Name = name;
  return route;
}

TEST(Equal, FindsEveryDifferenceInItsPlace) {
  Route original;
  original.Name = "root";
  original.Routes = {RouteNamed("a"), RouteNamed("b"), RouteNamed("c")};
  original.Weights = {{10, 1}, {9, 1}};
  original.Since = Time::FromUnix(1000, 0);
  original.Raw = ToBytes("{}");

  // Some places follow from how lists and maps are walked. Erasing the first of a, b, c leaves b
  // and c matched from the end, so only "0/<nil>" differs. Weights go by the text of their keys,
  // hence 10, 11, 9: the first is only on the left, the second only on the right, and the third
  // has another value. An absent GroupBy equals an empty one, but an absent Limit differs from 0.
  const std::pair<void (*)(Route&), const char*> cases[] = {
      {[](Route&) {}, ""},
      {[](Route& route) { route.Routes[1] = RouteNamed("b"); }, ""},
      {[](Route& route) { route.GroupBy.emplace(); }, ""},
      {[](Route& route) { route.Match.Compiled = 1; }, ""},
      {[](Route& route) { route.Version = 1; }, ""},
      {[](Route& route) { route.Routes[0]->Version = 1; }, ""},
      {[](Route& route) { route.Name = "x"; }, "[Name]"},
      {[](Route& route) { route.Routes[1] = RouteNamed("x"); }, "[Routes 1/1 * Name]"},
      {[](Route& route) { route.Routes.pop_back(); }, "[Routes 2/<nil>]"},
      {[](Route& route) { route.Routes.erase(route.Routes.begin()); }, "[Routes 0/<nil>]"},
      {[](Route& route) { route.Routes.insert(route.Routes.begin() + 1, RouteNamed("x")); }, "[Routes <nil>/1]"},
      {[](Route& route) { route.GroupBy = {"x"}; }, "[GroupBy]"},
      {[](Route& route) { route.Weights = {{9, 2}, {11, 1}}; }, "[Weights 10][Weights 11][Weights 9]"},
      {[](Route& route) { route.Limit = 0; }, "[Limit]"},
      {[](Route& route) { route.Match.Text = "x"; }, "[Match]"},
      {[](Route& route) { route.Since = Time::FromUnix(1000, 1); }, "[Since]"},
      {[](Route& route) { route.Wait = 1s; }, "[Wait]"},
      {[](Route& route) { route.Raw = ToBytes("{ }"); }, "[Raw]"},
  };
  // Nested routes share this description, so their Version is ignored as well.
  const std::vector ignored{&FieldOf<Route>("Version")};
  for (const auto& [change, differences] : cases) {
    Route changed = original;
    // Copying a route copies only the pointers in Routes. Without a route of its own here, a
    // change through Routes[0] would also reach the original.
    changed.Routes[0] = std::make_shared<Route>(*original.Routes[0]);
    change(changed);
    Notes notes;
    const bool equal = Equal(original, changed, ignored, &notes);
    EXPECT_EQ(notes.Text, differences);
    EXPECT_EQ(equal, notes.Text.empty()) << differences;
    EXPECT_EQ(equal, Equal(changed, original, ignored)) << differences;
  }
}

}  // namespace
}  // namespace lumeris::records
