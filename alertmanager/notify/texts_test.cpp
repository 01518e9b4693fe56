/*
 * Checks that template data follows the context and the given time, and that texts are cut by
 * characters, not bytes.
 */
#include "alertmanager/notify/texts.h"

#include "alertmanager/notify/context_values.h"
#include "alertmanager/template/template.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::notify {
namespace {

using testing::ElementsAre;

TEST(GetTemplateData, TakesWhatTheContextHas) {
  const testkit::CapturedLog log;
  const templates::Template tmpl = MUST(templates::Template::FromGlobs({}));
  const Time now = Time::FromUnix(100);
  const types::AlertSlice alerts{std::make_shared<types::Alert>(types::Alert{{.EndsAt = now}})};
  const Context ctx = Context().With(ReceiverName, "team").With(GroupLabels, {{"job", "api"}});
  const templates::Data data = GetTemplateData(ctx, tmpl, alerts, now, log);
  EXPECT_EQ(data.Receiver, "team");
  EXPECT_EQ(data.GroupLabels.at("job"), "api");
  EXPECT_EQ(data.Status, "resolved");
  EXPECT_THAT(log.Lines(), testing::IsEmpty());

  // One second before its end the same alert still fires. The empty context lacks both values,
  // which gives two log lines but no failure.
  EXPECT_EQ(GetTemplateData({}, tmpl, alerts, now - 1s, log).Status, "firing");
  EXPECT_THAT(log.Lines(), ElementsAre("error Missing receiver", "error Missing group labels"));
}

TEST(Truncate, CutsBetweenCharacters) {
  // Three characters fit the limit of 3, though they take six bytes in UTF-8. A fourth leaves room
  // for two and "…".
  EXPECT_EQ(Truncate("äöü", 3), std::nullopt);
  EXPECT_EQ(Truncate("äöüß", 3), "äö…");
}

}  // namespace
}  // namespace lumeris::alertmanager::notify
