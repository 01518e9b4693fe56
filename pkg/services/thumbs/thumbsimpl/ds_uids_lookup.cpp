/*
 * Asks the search index for one dashboard and reads its data sources from the "ds_uid" field of
 * the first frame, which holds a JSON list of strings. An index without an answer for the
 * dashboard is an error, whereas a search that is switched off is not.
 */
#include "pkg/services/thumbs/thumbsimpl/ds_uids_lookup.h"

#include "base/json/json.h"
#include "pkg/services/searchV2/search.h"

namespace lumeris::thumbs {
namespace {

constexpr std::string_view ConsoleSource = "zephrin";

}  // namespace

Result<DatasourceUIDs> DsUidsLookup::GetDatasourceUidsForDashboard(const Context& ctx, std::string_view dashboardUID,
                                                                   int64_t orgID) const {
  // Absent and not an empty list, which would say that the dashboard has no data sources.
  if (search.IsDisabled()) {
    return DatasourceUIDs();
  }
  const backend::DataResponse response = search.DoDashboardQuery(
      ctx, backend::User{.Login = auth.AccountOf(orgID).Login, .Role = std::string(CrawlerAuth::OrgRole)}, orgID,
      {.UIDs = {std::string(dashboardUID)}});
  if (response.Error) {
    return *response.Error;
  }
  if (!response.Frames || response.Frames->empty()) {
    return errors::New("empty response");
  }
  const data::FieldPtr field = response.Frames->front()->FieldByName("ds_uid").Field;
  if (!field || field->Len() == 0) {
    return errors::Format("no ds_uid field for uid %s", dashboardUID);
  }
  // The query names a single dashboard, so the first row is the one wanted.
  const data::Value value = field->At(0);
  const auto* const list = value.As<data::RawMessage>();
  if (list == nullptr) {
    return errors::Format("invalid value for uid %s in ds_uid field: %s", dashboardUID, value.String());
  }
  auto uids = TRY(json::Unmarshal<std::vector<std::string>>(list->String()));
  std::erase(uids, ConsoleSource);
  return DatasourceUIDs(std::move(uids));
}

}  // namespace lumeris::thumbs
