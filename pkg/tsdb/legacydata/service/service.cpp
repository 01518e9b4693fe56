/*
 * Turns a query of legacy alerting into one plug-in request, and the plug-in's answer into results
 * by reference id. `HandleRequest` lets `GenerateRequest` gather the settings, secrets and
 * sub-queries, adds the user's token where wanted, and then sends. A failure before or during
 * sending ends the whole request, while an error the plug-in gives for one sub-query is kept in
 * that result.
 */
#include "pkg/tsdb/legacydata/service/service.h"

#include "base/time/duration_text.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/oauthtoken/oauth_token.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::legacydata::service {
namespace {

/// The text of a document, which is empty when there is none.
Result<std::string> TextOf(const simplejson::Json& document) {
  return document.IsZero() ? std::string() : document.Encode();
}

}  // namespace

Result<DataResponse> Service::HandleRequest(const Context& ctx, const datasources::DataSource& dataSource,
                                            const DataQuery& query) {
  backend::QueryDataRequest request = TRY(GenerateRequest(ctx, dataSource, query));
  // Without a token the request still goes out, only without the header.
  if (oauthtoken::OAuthTokenService::IsOAuthPassThruEnabled(dataSource)) {
    if (const auto token = services.OAuthTokens.GetCurrentOAuthToken(ctx, query.User)) {
      // This must come after `GenerateRequest`, which assigns all the headers from the query; it
      // replaces an `Authorization` given there.
      request.Headers["Authorization"] = token->Authorization();
    }
  }
  const backend::QueryDataResponse answer = TRY(services.Plugins.QueryData(ctx, request));

  DataResponse response;
  for (const auto& [refID, answered] : answer.Responses) {
    // An answer without frames, such as one with only an error, gets an empty list, so
    // `Dataframes` is set either way.
    const data::Frames frames = answered.Frames.value_or(data::Frames());
    for (const data::FramePtr& frame : frames) {
      // A reference id chosen by the plug-in stays; under key A, frames with the ids "" and
      // "other" end up as "A" and "other".
      if (frame->RefID.empty()) {
        frame->RefID = refID;
      }
    }
    response.Results[refID] = {.Error = answered.Error, .RefID = refID, .Dataframes = DataFrames(frames)};
  }
  return response;
}

Result<backend::QueryDataRequest> Service::GenerateRequest(const Context& ctx,
                                                           const datasources::DataSource& dataSource,
                                                           const DataQuery& query) const {
  backend::DataSourceInstanceSettings settings{.ID = dataSource.Id,
                                               .UID = dataSource.Uid,
                                               .Name = dataSource.Name,
                                               .URL = dataSource.Url,
                                               .User = dataSource.User,
                                               .Database = dataSource.Database,
                                               .BasicAuthEnabled = dataSource.BasicAuth,
                                               .BasicAuthUser = dataSource.BasicAuthUser,
                                               .Updated = dataSource.Updated};
  // If the secrets can't be decrypted, nothing is sent.
  settings.DecryptedSecureJSONData = TRY(services.DataSources.DecryptedValues(ctx, dataSource));
  settings.JSONData = TRY(TextOf(dataSource.JsonData));

  backend::QueryDataRequest request;
  request.PluginContext = {.OrgID = dataSource.OrgId, .PluginID = dataSource.Type};
  request.PluginContext.DataSourceInstanceSettings = std::move(settings);
  if (query.User != nullptr) {
    request.PluginContext.User = {query.User->Login, query.User->Name, query.User->Email, query.User->OrgRole.String()};
  }
  request.Headers = query.Headers;
  // Worked out once, so that the sub-queries share one range. A text that can't be read becomes
  // 1970 here and doesn't fail the request.
  const backend::TimeRange range{query.TimeRange.GetFromAsTimeUTC(), query.TimeRange.GetToAsTimeUTC()};
  for (const DataSubQuery& part : query.Queries) {
    request.Queries.push_back({.RefID = part.RefID,
                               .QueryType = part.QueryType,
                               .MaxDataPoints = part.MaxDataPoints,
                               .Interval = SpanOf(part.IntervalMS, 1ms),
                               .TimeRange = range});
    // One model that can't be encoded fails the request for all sub-queries.
    request.Queries.back().JSON = TRY(TextOf(part.Model));
  }
  return request;
}

}  // namespace lumeris::legacydata::service
