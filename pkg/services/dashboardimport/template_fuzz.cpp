/*
 * Feeds arbitrary JSON through the import's steps and checks two things: evaluating a template a
 * second time changes nothing, and neither does connecting, loading and cleaning the library
 * panels of a stored dashboard. Input that can't be parsed or evaluated is passed over. The
 * library elements are a fake that keeps no state, so no run depends on an earlier one.
 */
#include <cstdint>

#include "base/json/json.h"
#include "pkg/services/dashboardimport/template_evaluator.h"
#include "pkg/services/libraryelements/testkit/idle.h"
#include "pkg/services/librarypanels/librarypanelsimpl/service.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::dashboardimport {
namespace {

/// Has the library panel "a", and lets any other be created.
class Elements final : public libraryelements::testkit::IdleElements {
 public:
  Result<libraryelements::LibraryElementDTO> GetElement(const Context&, const user::SignedInUser&,
                                                        std::string_view uid) override {
    if (uid != "a") {
      return libraryelements::ErrElementNotFound;
    }
    return Panel();
  }
  Result<std::map<std::string, libraryelements::LibraryElementDTO>> GetElementsForDashboard(const Context&,
                                                                                            int64_t) override {
    return std::map<std::string, libraryelements::LibraryElementDTO>{{"a", Panel()}};
  }
  Result<libraryelements::LibraryElementDTO> CreateElement(
      const Context&, const user::SignedInUser&, const libraryelements::CreateLibraryElementCommand& command) override {
    // Whatever model the import hands over must be valid JSON.
    MUST(json::Validate(command.Model.Text));
    return Panel();
  }
  Result<> ConnectElementsToDashboard(const Context&, const user::SignedInUser&, const std::vector<std::string>&,
                                      int64_t) override {
    return {};
  }

 private:
  static libraryelements::LibraryElementDTO Panel() {
    return {.UID = "a", .Kind = libraryelements::PanelElement, .Model = {R"({"type":"stat"})"}};
  }
};

// Callers pass the original input, not the state that was reached, so that a failure can be
// repeated from what is printed.
void Require(bool holds, const simplejson::Json& document) {
  if (!holds) {
    errors::Fail("%s", MUST(document.Encode()));
  }
}

/// What is stored of a dashboard must not depend on how often it was read and saved.
void Exercise(const simplejson::Json& document) {
  // The input has no type, so it only fits definitions without one. Its value looks like a
  // placeholder on purpose.
  const Result<simplejson::Json> evaluated = EvaluateTemplate(document, {{.Name = "*", .Value = "${a}"}});
  if (!evaluated) {
    return;
  }
  // The first evaluation removed "__inputs", so this one needs no inputs, and an inserted "${a}"
  // must stay.
  Require(*EvaluateTemplate(*evaluated, {}) == *evaluated, document);

  Elements elements;
  const auto panels = librarypanels::ProvideService(elements);
  const Context ctx;
  const user::SignedInUser user;
  models::Dashboard dashboard{.Data = *evaluated};
  // The whole document serves as the elements, with its top-level keys as uids. Odd input may well
  // fail here, which is no finding.
  panels->ImportLibraryPanelsForDashboard(ctx, user, document, dashboard).Ignore();
  // Brings the model into the form in which it is stored, and may refuse it. After this step a
  // failure counts as a finding, hence the `MUST` on the others.
  if (!panels->CleanLibraryPanelsForDashboard(dashboard)) {
    return;
  }
  // A deep copy, because the steps below change the model in place.
  const simplejson::Json stored = dashboard.Data.DeepCopy();
  MUST(panels->ConnectLibraryPanelsForDashboard(ctx, user, dashboard));
  MUST(panels->LoadLibraryPanelsForDashboard(ctx, dashboard));
  MUST(panels->CleanLibraryPanelsForDashboard(dashboard));
  Require(dashboard.Data == stored, document);
}

}  // namespace
}  // namespace lumeris::dashboardimport

// The entry point that libFuzzer calls with each input. The bytes have no terminating zero, so
// their size goes along.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  if (const auto document = simplejson::NewJson({reinterpret_cast<const char*>(data), size})) {
    dashboardimport::Exercise(*document);
  }
  return 0;
}
