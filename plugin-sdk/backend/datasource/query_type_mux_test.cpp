/*
 * Registers handlers that note their calls, sends requests through the mux and compares the notes.
 * A note such as "b:AD" shows which handler ran, with which queries and in which order. RefIDs
 * follow from a query's place in the list, so the expected strings can be read off the types
 * passed to Ask.
 */
#include "plugin-sdk/backend/datasource/query_type_mux.h"

#include "base/errors/guard.h"
#include "base/testkit/expect.h"

namespace lumeris::backend::datasource {
namespace {

using testing::ElementsAre;

class QueryTypeMuxTest : public testing::Test {
 protected:
  /// Answers each query with an empty list of frames, and notes the call as "name:refs".
  QueryDataHandlerFunc::Function Noting(const std::string& name) {
    return [this, name](const Context&, const QueryDataRequest& request) -> Result<QueryDataResponse> {
      // The request of a group must carry the plug-in context and headers of the whole one.
      EXPECT_EQ(request.PluginContext.OrgID, 7);
      EXPECT_EQ(request.Headers.at("Cookie"), "a=1");
      QueryDataResponse response;
      calls.push_back(name + ":");
      for (const DataQuery& query : request.Queries) {
        calls.back() += query.RefID;
        // An empty list still counts as set, which tells an answer without frames from an error.
        response.Responses[query.RefID].Frames.emplace();
      }
      return response;
    };
  }

  /// The queries are named A, B, C and so on.
  Result<QueryDataResponse> Ask(const std::vector<std::string>& types) {
    QueryDataRequest request{.PluginContext = {.OrgID = 7}, .Headers = {{"Cookie", "a=1"}}};
    for (const std::string& type : types) {
      request.Queries.push_back({.RefID = {static_cast<char>('A' + request.Queries.size())}, .QueryType = type});
    }
    return mux.QueryData(Context(), request);
  }

  QueryTypeMux mux;
  std::vector<std::string> calls;
};

TEST_F(QueryTypeMuxTest, GroupsInTheOrderOfFirstQueriesAndRefusesUnknownTypesOneByOne) {
  mux.HandleFunc("a", Noting("a"));
  mux.HandleFunc("b", Noting("b"));
  // Without queries no group arises, so no handler is called.
  EXPECT_TRUE(MUST(Ask({})).Responses.empty());

  const Responses responses = MUST(Ask({"b", "a", "B", "b", ""})).Responses;
  // The types b, a, B, b and the empty one belong to A to E. A and D make the first group and B
  // the second; C and E go to the fallback, as "B" is not "b".
  EXPECT_THAT(calls, ElementsAre("b:AD", "a:B"));
  std::vector<std::string> outcomes;
  for (const auto& [refID, response] : responses) {
    EXPECT_NE(response.Frames.has_value(), response.Error.has_value());
    outcomes.push_back(refID + " " + std::string(response.Error ? response.Error->Text() : "ok"));
  }
  EXPECT_THAT(outcomes, ElementsAre("A ok", "B ok", "C no handler found for query type 'B'", "D ok",
                                    "E no handler found for query type ''"));
}

TEST_F(QueryTypeMuxTest, TheLastHandlerOfTheEmptyTypeGetsAllUnknownTypesAtOnce) {
  mux.HandleFunc("", Noting("first"));
  // A second registration replaces the first, which only the empty type allows.
  mux.HandleFunc("", Noting("second"));
  EXPECT_OK(Ask({"x", "", "y"}));
  EXPECT_THAT(calls, ElementsAre("second:ABC"));
}

TEST_F(QueryTypeMuxTest, AFailingHandlerEndsTheCall) {
  mux.HandleFunc("a", Noting("a"));
  mux.HandleFunc("bad", [](const Context&, const QueryDataRequest&) { return errors::New("broken"); });
  mux.HandleFunc("c", Noting("c"));
  EXPECT_FAILS(Ask({"a", "bad", "c"}), "broken");
  // The handler of c is not reached, and the answer for a is lost with the call.
  EXPECT_THAT(calls, ElementsAre("a:A"));
}

TEST_F(QueryTypeMuxTest, RefusesWrongRegistrations) {
  mux.HandleFunc("a", Noting("a"));
  EXPECT_FAILS(errors::Guard([&] { mux.HandleFunc("a", Noting("a")); }), "datasource: multiple registrations for a");
  EXPECT_FAILS(errors::Guard([&] { mux.Handle("b", nullptr); }), "datasource: nil handler");
  EXPECT_FAILS(errors::Guard([&] { mux.HandleFunc("", nullptr); }), "datasource: nil handler");
}

}  // namespace
}  // namespace lumeris::backend::datasource
