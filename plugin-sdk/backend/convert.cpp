/*
 * Copies the host's records field by field into protobuf messages for plug-ins, and turns their
 * query answers back into records. The conversions nest: a request converts its plug-in context,
 * which converts the user and the settings, and each query converts its time range. Optional parts
 * that are absent stay unset in the message, so the receiver can tell them from empty ones. The
 * way out cannot fail, while the way back returns an error as soon as a list of frames does not
 * decode.
 */
#include "plugin-sdk/backend/convert.h"

#include "plugin-sdk/backend/pluginv2/backend.pb.h"
#include "plugin-sdk/data/arrow.h"

namespace lumeris::backend {
namespace {

int64_t Milliseconds(const Time& time) {
  // Dividing integers cuts toward zero: 1.5 ms before the epoch gives -1, not -2.
  return Duration(time.UnixNano()) / 1ms;
}

void SetUser(::pluginv2::User& message, const User& user) {
  message.set_login(user.Login);
  message.set_name(user.Name);
  message.set_email(user.Email);
  message.set_role(user.Role);
}

/// What the settings of apps and of data sources have in common.
void SetSettings(auto& message, const auto& settings) {
  // The two message types name these setters alike though their field numbers differ, so one
  // template serves both.
  message.set_jsondata(settings.JSONData);
  message.mutable_decryptedsecurejsondata()->insert(settings.DecryptedSecureJSONData.begin(),
                                                    settings.DecryptedSecureJSONData.end());
  message.set_lastupdatedms(Milliseconds(settings.Updated));
}

}  // namespace

::pluginv2::PluginContext ConvertToProtobuf::PluginContext(const backend::PluginContext& context) {
  ::pluginv2::PluginContext message;
  message.set_orgid(context.OrgID);
  message.set_pluginid(context.PluginID);
  // The test has to come before `mutable_user()`, since that call alone marks the field as
  // present. The same holds for the settings below.
  if (context.User) {
    SetUser(*message.mutable_user(), *context.User);
  }
  if (context.AppInstanceSettings) {
    SetSettings(*message.mutable_appinstancesettings(), *context.AppInstanceSettings);
  }
  if (auto settings = DataSourceInstanceSettings(context.DataSourceInstanceSettings)) {
    *message.mutable_datasourceinstancesettings() = std::move(*settings);
  }
  return message;
}

std::optional<::pluginv2::DataSourceInstanceSettings> ConvertToProtobuf::DataSourceInstanceSettings(
    const std::optional<backend::DataSourceInstanceSettings>& settings) {
  // Absence is handed on as absence, so that `PluginContext` can leave the field unset instead of
  // sending empty settings.
  if (!settings) {
    return std::nullopt;
  }
  ::pluginv2::DataSourceInstanceSettings message;
  message.set_id(settings->ID);
  message.set_uid(settings->UID);
  message.set_name(settings->Name);
  message.set_url(settings->URL);
  message.set_user(settings->User);
  message.set_database(settings->Database);
  message.set_basicauthenabled(settings->BasicAuthEnabled);
  message.set_basicauthuser(settings->BasicAuthUser);
  SetSettings(message, *settings);
  return message;
}

::pluginv2::TimeRange ConvertToProtobuf::TimeRange(const backend::TimeRange& range) {
  ::pluginv2::TimeRange message;
  message.set_fromepochms(Milliseconds(range.From));
  message.set_toepochms(Milliseconds(range.To));
  return message;
}

::pluginv2::DataQuery ConvertToProtobuf::DataQuery(const backend::DataQuery& query) {
  ::pluginv2::DataQuery message;
  message.set_refid(query.RefID);
  message.set_querytype(query.QueryType);
  message.set_maxdatapoints(query.MaxDataPoints);
  // Whole milliseconds, so an interval under 1 ms, such as 999,999 ns, is sent as 0.
  message.set_intervalms(query.Interval / 1ms);
  *message.mutable_timerange() = TimeRange(query.TimeRange);
  message.set_json(query.JSON);
  return message;
}

::pluginv2::QueryDataRequest ConvertToProtobuf::QueryDataRequest(const backend::QueryDataRequest& request) {
  ::pluginv2::QueryDataRequest message;
  *message.mutable_plugincontext() = PluginContext(request.PluginContext);
  message.mutable_headers()->insert(request.Headers.begin(), request.Headers.end());
  // A repeated field keeps its order, so the queries arrive in the caller's order.
  for (const backend::DataQuery& query : request.Queries) {
    *message.add_queries() = DataQuery(query);
  }
  return message;
}

::pluginv2::CallResourceRequest ConvertToProtobuf::CallResourceRequest(const backend::CallResourceRequest& request) {
  ::pluginv2::CallResourceRequest message;
  *message.mutable_plugincontext() = PluginContext(request.PluginContext);
  message.set_path(request.Path);
  message.set_method(request.Method);
  message.set_url(request.URL);
  // Indexing the map creates the entry even when `values` is empty, so a header without values is
  // still sent. Several values keep their order.
  for (const auto& [name, values] : request.Headers) {
    (*message.mutable_headers())[name].mutable_values()->Add(values.begin(), values.end());
  }
  message.set_body(request.Body);
  return message;
}

Result<QueryDataResponse> ConvertFromProtobuf::QueryDataResponse(const ::pluginv2::QueryDataResponse& message) {
  backend::QueryDataResponse converted;
  for (const auto& [refID, answer] : message.responses()) {
    // Creates the entry for this id, so a query that was answered with nothing still appears in
    // the result.
    DataResponse& response = converted.Responses[refID];
    // The list is assigned even when it is empty, which makes `Frames` present and lets the JSON
    // show `"frames":[]`. A failure leaves the function here, and what was converted so far is
    // dropped.
    response.Frames = TRY(data::UnmarshalArrowFrames(answer.frames()));
    // An empty string means no error. Frames that came along with an error are kept.
    if (!answer.error().empty()) {
      response.Error = errors::New(answer.error());
    }
  }
  return converted;
}

}  // namespace lumeris::backend
