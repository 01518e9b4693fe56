#include "pkg/web/binding.h"

#include "base/http/testkit/recorder.h"
#include "base/testkit/expect.h"

namespace lumeris::web {
namespace {

struct Item {
  int64_t ID = 0;
  std::string Note;
};
DESCRIBE(Item, FIELD(ID, .json = "id", .binding = "Required"), FIELD(Note));

struct Range {
  int From = 0;
  int To = 0;

  Result<> Validate() const { return From <= To ? Result<>() : errors::New("range runs backwards"); }
};
DESCRIBE(Range, FIELD(From, .binding = "Required"), FIELD(To, .binding = "Required"));

struct Order {
  std::string Name;
  std::vector<Item> Items;
  std::optional<Item> Extra;
  Range Days;
};
DESCRIBE(Order, FIELD(Name, .json = "title", .binding = "Required"), FIELD(Items, .binding = "Required"), FIELD(Extra),
         FIELD(Days));

std::string BindingError(std::string_view contentType, std::string body) {
  http::Request request = http::testkit::IncomingRequest("POST", "/", {{"Content-Type", contentType}}, std::move(body));
  Order order;
  return testkit::ErrorText(Bind(request, order));
}

TEST(Bind, WantsJSON) {
  const std::string valid = R"({"title": "t", "items": [{"id": 1}], "unknown": 1} {"second": )";
  EXPECT_EQ(BindingError("APPLICATION/JSON; charset=utf-8", valid), "(no error)");
  EXPECT_EQ(BindingError("text/plain", valid), "bad content type");
  EXPECT_EQ(BindingError("text/plain", ""), "bad content type");
  EXPECT_EQ(BindingError("", valid), "mime: no media type");
  EXPECT_NE(BindingError("application/json", R"({"title": 1, "items": [{"id": 1}]})"), "(no error)");
}

TEST(Bind, Validates) {
  const std::pair<std::string, std::string> cases[] = {
      {"", "required value Name must not be empty"},
      {" \n", "required value Name must not be empty"},
      {R"({"title": "t", "items": []})", "required slice Items must not be empty"},
      {R"({"title": "t", "items": [{"id": 1}, {}]})", "required value ID must not be empty"},
      {R"({"title": "t", "items": [{"id": 1}], "extra": {}})", "required value ID must not be empty"},
      {R"({"title": "t", "items": [{"id": 1}], "days": {"from": 2, "to": 1}})", "range runs backwards"},
  };
  for (const auto& [body, error] : cases) {
    EXPECT_EQ(BindingError("application/json", body), error) << body;
  }
}

}  // namespace
}  // namespace lumeris::web
