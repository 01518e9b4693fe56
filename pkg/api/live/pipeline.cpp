#include "pkg/api/live/pipeline.h"

#include "base/http/status.h"
#include "pkg/api/response/or_answer.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/live/pipeline/storage.h"
#include "pkg/services/live/pipeline/trial.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/web/binding.h"

namespace lumeris::api {
namespace {

struct ConvertDryRunRequest {
  std::vector<pipeline::ChannelRule> ChannelRules;
  std::string Channel;
  std::string Data;
};
DESCRIBE(ConvertDryRunRequest, FIELD(ChannelRules, .json = "channelRules"), FIELD(Channel, .json = "channel"),
         FIELD(Data, .json = "data"));

struct ConvertDryRunResponse {
  std::vector<pipeline::ChannelFrame> ChannelFrames;
};
DESCRIBE(ConvertDryRunResponse, FIELD(ChannelFrames, .json = "channelFrames"));

struct ChannelRuleList {
  std::vector<pipeline::ChannelRule> Rules;
};
DESCRIBE(ChannelRuleList, FIELD(Rules, .json = "rules", .emptyAsNull = true));

/// A write configuration without its secrets.
struct WriteConfigDto {
  std::string UID;
  pipeline::WriteSettings Settings;
  std::map<std::string, bool> SecureFields;
};
DESCRIBE(WriteConfigDto, FIELD(UID, .json = "uid"), FIELD(Settings, .json = "settings"),
         FIELD(SecureFields, .json = "secureFields"));

WriteConfigDto ToDto(const pipeline::WriteConfig& config) {
  WriteConfigDto dto{.UID = config.UID, .Settings = config.Settings};
  if (dto.Settings.BasicAuth) {
    dto.Settings.BasicAuth->Password.clear();
  }
  for (const auto& [name, secret] : config.SecureSettings) {
    dto.SecureFields[name] = true;
  }
  return dto;
}

/// An answer with one member.
template <class T>
response::Response Answer(std::string name, T value) {
  return response::JSON(http::StatusOK, std::map<std::string, T>{{std::move(name), std::move(value)}});
}

response::Response Done() {
  return response::JSON(http::StatusOK, std::map<std::string, std::string>());
}

response::Response Failed(std::string_view message, const Error& error) {
  return response::Error(http::StatusInternalServerError, message, error);
}

response::OrAnswer<std::string> ReadBody(models::ReqContext& c) {
  return TRY_OR(web::ReadBody(c.Req()), response::Error(error.Is(io::ErrTooLarge) ? http::StatusRequestEntityTooLarge
                                                                                  : http::StatusInternalServerError,
                                                        "Error reading body", error));
}

/// The body, whatever its content type.
template <class Record>
response::OrAnswer<Record> Decoded(models::ReqContext& c, std::string_view message) {
  return TRY_OR(json::Unmarshal<Record>(TRY(ReadBody(c))), response::Error(http::StatusBadRequest, message, error));
}

response::OrAnswer<> Require(std::string_view value, std::string_view message) {
  if (value.empty()) {
    return response::Error(http::StatusBadRequest, message);
  }
  return {};
}

}  // namespace

void LivePipelineAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  const auto addRoutes = [&](routing::RouteRegister& live) {
    live.Post("/pipeline-convert-test", Wrap(this, &LivePipelineAPI::HandlePipelineConvertTestHTTP));
    live.Get("/pipeline-entities", Wrap(this, &LivePipelineAPI::HandlePipelineEntitiesListHTTP));
    if (services.Storage == nullptr) {
      return;
    }
    live.Get("/channel-rules", Wrap(this, &LivePipelineAPI::HandleChannelRulesListHTTP));
    live.Post("/channel-rules", Wrap(this, &LivePipelineAPI::HandleChannelRulesPostHTTP));
    live.Put("/channel-rules", Wrap(this, &LivePipelineAPI::HandleChannelRulesPutHTTP));
    live.Delete("/channel-rules", Wrap(this, &LivePipelineAPI::HandleChannelRulesDeleteHTTP));
    live.Get("/write-configs", Wrap(this, &LivePipelineAPI::HandleWriteConfigsListHTTP));
    live.Post("/write-configs", Wrap(this, &LivePipelineAPI::HandleWriteConfigsPostHTTP));
    live.Put("/write-configs", Wrap(this, &LivePipelineAPI::HandleWriteConfigsPutHTTP));
    live.Delete("/write-configs", Wrap(this, &LivePipelineAPI::HandleWriteConfigsDeleteHTTP));
  };
  routes.Group("/api/live", addRoutes, middleware::RequireSignedIn, middleware::RequireOrgAdmin);
}

response::Response LivePipelineAPI::HandlePipelineConvertTestHTTP(models::ReqContext& c) const {
  const auto request = TRY(Decoded<ConvertDryRunRequest>(c, "Error decoding request"));
  const auto rule = TRY_OR(services.Trial.FindRule(c.OrgID, request.ChannelRules, request.Channel),
                           Failed("Error getting channel rule", error));
  if (!rule) {
    return response::Error(http::StatusNotFound, "No rule found");
  }
  if (!rule->Converter) {
    return response::Error(http::StatusNotFound, "No converter found");
  }
  std::vector<pipeline::ChannelFrame> frames =
      TRY_OR(services.Trial.Convert(c.Ctx(), *rule, c.OrgID, request.Channel, request.Data),
             Failed("Error converting data", error));
  return response::JSON(http::StatusOK, ConvertDryRunResponse{std::move(frames)});
}

response::Response LivePipelineAPI::HandlePipelineEntitiesListHTTP(models::ReqContext& /*c*/) const {
  const auto list = [](std::span<const pipeline::EntityInfo> all) { return std::vector(all.begin(), all.end()); };
  return response::JSON(http::StatusOK, std::map<std::string, std::vector<pipeline::EntityInfo>>{
                                            {"converters", list(pipeline::ConvertersRegistry())},
                                            {"dataOutputs", list(pipeline::DataOutputsRegistry())},
                                            {"frameOutputs", list(pipeline::FrameOutputsRegistry())},
                                            {"frameProcessors", list(pipeline::FrameProcessorsRegistry())},
                                            {"subscribers", list(pipeline::SubscribersRegistry())}});
}

response::Response LivePipelineAPI::HandleChannelRulesListHTTP(models::ReqContext& c) const {
  std::vector<pipeline::ChannelRule> rules =
      TRY_OR(services.Storage->ListChannelRules(c.Ctx(), c.OrgID), Failed("Failed to get channel rules", error));
  return response::JSON(http::StatusOK, ChannelRuleList{std::move(rules)});
}

response::Response LivePipelineAPI::HandleChannelRulesPostHTTP(models::ReqContext& c) const {
  const auto command = TRY(Decoded<pipeline::ChannelRuleCreateCmd>(c, "Error decoding channel rule"));
  return Answer("rule", TRY_OR(services.Storage->CreateChannelRule(c.Ctx(), c.OrgID, command),
                               Failed("Failed to create channel rule", error)));
}

response::Response LivePipelineAPI::HandleChannelRulesPutHTTP(models::ReqContext& c) const {
  const auto command = TRY(Decoded<pipeline::ChannelRuleUpdateCmd>(c, "Error decoding channel rule"));
  TRY(Require(command.Pattern, "Rule pattern required"));
  return Answer("rule", TRY_OR(services.Storage->UpdateChannelRule(c.Ctx(), c.OrgID, command),
                               Failed("Failed to update channel rule", error)));
}

response::Response LivePipelineAPI::HandleChannelRulesDeleteHTTP(models::ReqContext& c) const {
  const auto command = TRY(Decoded<pipeline::ChannelRuleDeleteCmd>(c, "Error decoding channel rule"));
  TRY(Require(command.Pattern, "Rule pattern required"));
  TRY_OR(services.Storage->DeleteChannelRule(c.Ctx(), c.OrgID, command),
         Failed("Failed to delete channel rule", error));
  return Done();
}

response::Response LivePipelineAPI::HandleWriteConfigsListHTTP(models::ReqContext& c) const {
  std::vector<WriteConfigDto> dtos;
  for (const pipeline::WriteConfig& config :
       TRY_OR(services.Storage->ListWriteConfigs(c.Ctx(), c.OrgID), Failed("Failed to get write configs", error))) {
    dtos.push_back(ToDto(config));
  }
  return Answer("writeConfigs", std::move(dtos));
}

response::Response LivePipelineAPI::HandleWriteConfigsPostHTTP(models::ReqContext& c) const {
  const auto command = TRY(Decoded<pipeline::WriteConfigCreateCmd>(c, "Error decoding write config create command"));
  return Answer("writeConfig", ToDto(TRY_OR(services.Storage->CreateWriteConfig(c.Ctx(), c.OrgID, command),
                                            Failed("Failed to create write config", error))));
}

response::Response LivePipelineAPI::HandleWriteConfigsPutHTTP(models::ReqContext& c) const {
  auto command = TRY(Decoded<pipeline::WriteConfigUpdateCmd>(c, "Error decoding write config update command"));
  TRY(Require(command.UID, "UID required"));
  const std::optional<pipeline::WriteConfig> stored =
      TRY_OR(services.Storage->GetWriteConfig(c.Ctx(), c.OrgID, {.UID = command.UID}),
             Failed("Failed to get write config", error));
  // A new password among the settings must not lose to the stored one.
  pipeline::HidePassword(command.Settings, command.SecureSettings);
  if (stored) {
    constexpr std::string_view message = "Error decrypting secure settings";
    Result<encryption::PlainJsonData> kept = services.Secrets.DecryptJsonData(c.Ctx(), stored->SecureSettings);
    if (!kept) {
      logger.Error(message, "error", kept.Err());
      return Failed(message, kept.Err());
    }
    command.SecureSettings.merge(*kept);
  }
  return Answer("writeConfig", ToDto(TRY_OR(services.Storage->UpdateWriteConfig(c.Ctx(), c.OrgID, command),
                                            Failed("Failed to update write config", error))));
}

response::Response LivePipelineAPI::HandleWriteConfigsDeleteHTTP(models::ReqContext& c) const {
  const auto command = TRY(Decoded<pipeline::WriteConfigDeleteCmd>(c, "Error decoding write config delete command"));
  TRY(Require(command.UID, "UID required"));
  TRY_OR(services.Storage->DeleteWriteConfig(c.Ctx(), c.OrgID, command),
         Failed("Failed to delete write config", error));
  return Done();
}

}  // namespace lumeris::api
