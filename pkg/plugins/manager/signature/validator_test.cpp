/*
 * Checks the validator's decisions on plug-ins whose status is set by hand, so no files or keys
 * are involved. One table combines class, status, parent and development mode; a second test
 * covers the list of permitted unsigned ids.
 */
#include "pkg/plugins/manager/signature/validator.h"

#include "base/testkit/expect.h"
#include "pkg/plugins/testkit/back_end.h"

namespace lumeris::plugins::signature {
namespace {

TEST(SignatureValidator, DecidesByClassStatusAndRoot) {
  struct Case {
    plugins::Class Class;
    SignatureStatus Status;
    // Without a value the plug-in gets no parent.
    std::optional<SignatureStatus> RootStatus;
    bool DevMode;
    // No value means accepted. An empty status is something else: the refusal of an unrecognized
    // one.
    std::optional<SignatureStatus> Refusal;
  };
  const SignatureStatus unknown{"odd"};
  // Development mode is on in rows that must still be refused, which shows that it excuses only
  // unsigned plug-ins.
  const Case cases[] = {
      {ClassExternal, SignatureValid, {}, false, {}},
      {ClassExternal, SignatureInvalid, {}, true, SignatureInvalid},
      {ClassExternal, SignatureModified, {}, true, SignatureModified},
      {ClassExternal, SignatureUnsigned, {}, false, SignatureUnsigned},
      {ClassExternal, SignatureUnsigned, {}, true, {}},
      {ClassExternal, unknown, {}, true, SignatureStatus()},
      {ClassBundled, SignatureModified, {}, false, {}},
      {ClassCore, SignatureInternal, {}, false, {}},
      // Inside another plug-in, the signature of that one counts.
      {ClassExternal, SignatureModified, SignatureValid, false, {}},
      {ClassExternal, SignatureUnsigned, SignatureModified, true, SignatureModified},
      {ClassExternal, SignatureValid, SignatureModified, false, {}},
  };
  for (const Case& each : cases) {
    const config::Cfg cfg{.DevMode = each.DevMode};
    const auto plugin = plugins::testkit::NewPlugin("x", TypePanel);
    const auto root = plugins::testkit::NewPlugin("root", TypeApp);
    plugin->Class = each.Class;
    plugin->Signature = each.Status;
    if (each.RootStatus) {
      root->Signature = *each.RootStatus;
      // The validator reaches the parent through a weak pointer, so `root` has to live until the
      // call is over.
      plugin->Parent = root;
    }
    const Result<> valid = Validator(cfg).Validate(*plugin);
    const auto* refusal = valid ? nullptr : valid.Err().As<SignatureError>();
    EXPECT_EQ(refusal != nullptr ? std::optional(refusal->SignatureStatus) : std::nullopt, each.Refusal)
        << each.Class.String() << " " << each.Status.String();
  }
}

TEST(SignatureValidator, UnsignedPluginsMayBeNamed) {
  const config::Cfg cfg{.PluginsAllowUnsigned = {"a", "bc"}};
  // Only the whole id counts: "b" is a part of "bc" and "A" differs from "a" in case, so both are
  // refused.
  for (const auto& [id, allowed] : {std::pair("a", true), {"b", false}, {"A", false}, {"", false}}) {
    const auto plugin = plugins::testkit::NewPlugin(id, TypePanel);
    plugin->Class = ClassExternal;
    plugin->Signature = SignatureUnsigned;
    EXPECT_EQ(Validator(cfg).Validate(*plugin).Ok(), allowed) << id;
  }
}

}  // namespace
}  // namespace lumeris::plugins::signature
