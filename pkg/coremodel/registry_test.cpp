/*
 * Checks the core models against documents, some from files and some written here. The tests draw
 * on the one registry of the process. One group runs tables of documents through the schemas and
 * then through a second CUE evaluator, another compares the record types and the defaults with the
 * schemas, and the last test goes through the dashboard validator.
 */
#include "pkg/coremodel/registry.h"

#include <set>

#include "base/cue/testkit/witness.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "corvane/instance.h"
#include "corvane/library.h"
#include "pkg/coremodel/cue_context.h"
#include "pkg/coremodel/dashboard_validator.h"

namespace lumeris::coremodel {
namespace {

using testing::HasSubstr;

TEST(RegistryTest, TheProcessHasOne) {
  const Base& base = NewBase();
  EXPECT_EQ(&base, &NewBase());
  std::vector<std::string> names;
  for (const Coremodel* coremodel : base.All()) {
    names.push_back(text::Concat(coremodel->Lineage().Name(), "@", coremodel->CurrentSchema().Version().String()));
  }
  // The order of `All` counts, since the parameterised tests pick their model by index.
  EXPECT_THAT(names, testing::ElementsAre("dashboard@0.0", "pluginmeta@0.0"));
  EXPECT_EQ(base.All()[0], &base.Dashboard());
  EXPECT_TRUE(SharedSlots().Lookup("pluginTypeMetaSchema.datasource.DSOptions.SecureOptions").Exists());
}

/// A line is "fits" or "refused", and a document.
class SchemaTest : public ::testing::TestWithParam<std::pair<std::string, std::string>> {
 protected:
  const std::string& model = GetParam().first;
  const std::string table = MUST(os::ReadFile(text::Concat("pkg/coremodel/testdata/", GetParam().second)));
  // These views point into `table`, so it has to be a member that is declared before them.
  const std::vector<std::string_view> lines = text::SplitViews(text::TrimSpace(table), "\n");
};
INSTANTIATE_TEST_SUITE_P(Coremodels, SchemaTest,
                         testing::Values(std::pair("dashboard", "dashboards.txt"),
                                         std::pair("pluginmeta", "plugins.txt")));

TEST_P(SchemaTest, TellsWhatFits) {
  const Coremodel& coremodel = *NewBase().All()[model == "dashboard" ? 0 : 1];
  for (const std::string_view line : lines) {
    // The verdict takes up eight characters, `refused` and a space or `fits` padded to the same
    // width, and `substr(8)` leaves the document.
    const Result<corvane::Instance> instance =
        coremodel.CurrentSchema().Validate(MUST(JSONtoCUE("document.json", line.substr(8))));
    EXPECT_EQ(instance.Ok(), line.starts_with("fits")) << line << "\n" << testkit::ErrorText(instance);
  }
}

/// Another evaluator reads the same schema and the same documents.
TEST_P(SchemaTest, TheWitnessAgrees) {
  // The module is put together in memory, with the corvane package under `cue.mod/pkg`, where CUE
  // looks for imported packages.
  std::map<std::string, std::string> module{{"cue.mod/module.cue", R"(module: "zephrin.internal/zephrin")"}};
  for (const auto& [file, contents] : corvane::PackageFiles()) {
    module[text::Concat("cue.mod/pkg/zephrin.internal/corvane/", file)] = contents;
  }
  std::string& source = module["main.cue"];
  // `#Schema` names the first schema of the first sequence, which is version 0.0, the one that the
  // test above validates with.
  source = text::Concat(MUST(os::ReadFile(text::Concat("pkg/coremodel/", model, "/coremodel.cue"))),
                        "\n#Schema: seqs[0].schemas[0]\n");
  std::set<std::string> refused;
  for (size_t i = 0; i < lines.size(); ++i) {
    const std::string field = text::Format("document%d", i);
    // With index 2, a line `refused {}` becomes `document2: #Schema & {}`, and `document2` joins
    // the expected faults.
    source += text::Format("%s: #Schema & %s\n", field, lines[i].substr(8));
    if (lines[i].starts_with("refused")) {
      refused.insert(field);
    }
  }
  EXPECT_EQ(cue::testkit::FaultyFields(module), refused);
}

// `Whole` is the name of a file in testdata, while `Bare` and `Hydrated` are the JSON itself.
struct CoremodelCase {
  size_t Index;               ///< Among the core models.
  std::string_view Whole;     ///< A document with every field.
  std::string_view Bare;      ///< A document with next to no fields.
  std::string_view Hydrated;  ///< `Bare` with the schema's defaults.
};

class CoremodelTest : public ::testing::TestWithParam<CoremodelCase> {
 protected:
  const Coremodel& coremodel = *NewBase().All()[GetParam().Index];
};
INSTANTIATE_TEST_SUITE_P(
    Coremodels, CoremodelTest,
    testing::Values(
        CoremodelCase{
            0, "dashboard.json", R"({"title":"x","panels":[]})",
            R"({"editable":true,"graphTooltip":0,"panels":[],"schemaVersion":36,"style":"dark","title":"x"})"},
        CoremodelCase{
            1, "plugin.json",
            R"({"id":"text","type":"panel","name":"Text","info":{},"dependencies":{"zephrinDependency":"1.0"}})",
            R"({"builtIn":false,"dependencies":{"zephrinDependency":"1.0"},"hideFromList":false,"id":"text",)"
            R"("info":{"keywords":[]},"name":"Text","state":"stable","type":"panel"})"}));

TEST_P(CoremodelTest, TheRecordHoldsAWholeDocument) {
  const std::string text = MUST(os::ReadFile(text::Concat("pkg/coremodel/testdata/", GetParam().Whole)));
  EXPECT_OK(coremodel.CurrentSchema().Validate(MUST(JSONtoCUE("whole.json", text))));
  const records::Box model = coremodel.EmptyModel();
  EXPECT_OK(json::Unmarshal(text, model.Get()));
  // A field that got lost in the record would show up here as a difference. Both sides are parsed
  // first, so the layout of the file doesn't matter.
  EXPECT_EQ(MUST(json::Parse(MUST(json::Marshal(model.Get())))), MUST(json::Parse(text)));
  // Filling one record must leave the next empty one untouched.
  EXPECT_NE(MUST(json::Marshal(coremodel.EmptyModel().Get())), MUST(json::Marshal(model.Get())));
}

TEST_P(CoremodelTest, DefaultsAreFilledIn) {
  const corvane::Instance instance =
      MUST(coremodel.CurrentSchema().Validate(MUST(JSONtoCUE("bare.json", GetParam().Bare))));
  // The texts are compared as they are, so `Hydrated` must have its keys in the order in which
  // they are written, here alphabetical.
  EXPECT_EQ(MUST(json::Marshal(MUST(instance.Hydrate().UnwrapCUE().ToJSON()))), GetParam().Hydrated);
}

// A null passes for `id` and `uid` but not for `title`, whose error names the schema and the
// field.
TEST(DashboardValidatorTest, NewDashboardsHaveNullsForTheirIds) {
  const DashboardValidator validator(NewBase());
  const auto validate = [&](std::string_view model) { return validator.Validate(MUST(simplejson::NewJson(model))); };
  EXPECT_OK(validate(R"({"id":null,"uid":null,"title":"x"})"));
  EXPECT_FAILS(validate(R"({"id":null,"title":null})"), HasSubstr("<dashboard@v0.0>.title: "));
  EXPECT_FAILS(validate(R"([])"), HasSubstr("validation failed"));
}

}  // namespace
}  // namespace lumeris::coremodel
