#include "pkg/web/binding.h"

#include "base/http/testkit/recorder.h"
#include "base/testkit/expect.h"
#include "pkg/web/testkit/app.h"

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
  return lumeris::testkit::ErrorText(Bind(request, order));
}

TEST(Bind, WantsJSON) {
  const std::string valid = R"({"title": "t", "items": [{"id": 1}], "unknown": 1} {"second": )";
  EXPECT_EQ(BindingError("APPLICATION/JSON; charset=utf-8", valid), "(no error)");
  EXPECT_EQ(BindingError("text/plain", valid), "bad content type");
  EXPECT_EQ(BindingError("text/plain", ""), "bad content type");
  EXPECT_EQ(BindingError("", valid), "mime: no media type");
  EXPECT_NE(BindingError("application/json", R"({"title": 1, "items": [{"id": 1}]})"), "(no error)");
}

TEST(Bind, TakesLittleFromStrangersAndNotEverythingFromAnybody) {
  const auto bind = [](const web::testkit::Identify& caller, size_t size, bool announced) {
    std::string outcome;
    web::testkit::App app;
    app.NotFound({web::testkit::WithReqContext(caller), [&](Context& context) {
                    if (!announced) {
                      context.Req().ContentLength = http::UnknownLength;
                    }
                    const std::shared_ptr<io::Reader> body = context.Req().Body;
                    std::string text;
                    outcome = lumeris::testkit::ErrorText(Bind(context.Req(), text));
                    outcome += MUST(io::ReadAll(*body)).empty() ? "" : ", rest unread";
                  }});
    app.Serve("POST", "/", {{"Content-Type", "application/json"}}, '"' + std::string(size - 2, 'x') + '"');
    return outcome;
  };
  const auto anonymous = [](models::ReqContext& context) { context.AllowAnonymous = true; };
  const web::testkit::Identify user = web::testkit::SignedInAs(roletype::RoleViewer);
  for (const bool announced : {true, false}) {
    EXPECT_EQ(bind({}, 1 << 20, announced), "(no error)");
    EXPECT_EQ(bind({}, 4 << 20, announced), "request body is larger than the limit of 1048576 bytes, rest unread");
    EXPECT_EQ(bind(anonymous, 2 << 20, announced), "(no error)");
    EXPECT_EQ(bind(user, 2 << 20, announced), "(no error)");
    EXPECT_THAT(bind(user, (32 << 20) + 1, announced), testing::HasSubstr("limit of 33554432 bytes"));
  }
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
