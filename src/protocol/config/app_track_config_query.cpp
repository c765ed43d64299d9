#include "protocol/config/app_track_config_query.h"

#include "platform/base/log.h"
#include "protocol/config/server_config_reader.h"
#include "shared/service_settings.h"
#include "shared/version.h"

namespace {

using shared::Json;

void ParseOAuthSwitches(const Json& conf, AppTrackConfig* config) {
  if (const Json* const gmail = conf.Find("gmailOAuth")) {
    gmail->Get("useOAuth", &config->gmail_use_oauth);
    gmail->Get("authType", &config->gmail_auth_type);
  }
  if (const Json* const hotmail = conf.Find("hotmailOAuth")) {
    hotmail->Get("useOAuth", &config->hotmail_use_oauth);
    hotmail->Get("authType", &config->hotmail_auth_type);
  }
}

void ParseFestivals(const Json& conf, AppTrackConfig* config) {
  const Json* const festivals = conf.Find("festivals");
  if (!festivals) return;
  festivals->Get("tag", &config->festival_tag);
  festivals->Get("url", &config->festival_url);
  festivals->Get("md5", &config->festival_md5);
}

void ParseServerConf(const Json& conf, AppTrackConfig* config) {
  const Json* const domains = conf.Find("serverConf");
  const std::string corporate = shared::GetServiceText("corporate_mail.host");
  const Json* const entry = domains && !corporate.empty() ? domains->Find(corporate) : nullptr;
  if (!entry || !entry->IsObject()) return;
  auto servers = std::make_shared<ServerConfig>();
  ParseServerConfig(ServerConfigFormat::kAppTrack, *entry, servers.get());  // one server alone is of use, too
  // The reader's "localhost" for a server without a name is no place to move an account to.
  if (const Json* const imap = entry->Find("imap")) servers->imap_server = imap->Get("server", std::string());
  config->server_configs[corporate] = std::move(servers);
}

std::unique_ptr<AppTrackConfig> ParseResponse(const protocol::ServiceAnswer& answer) {
  const Json root = answer.ReadRoot();
  if (!root.IsObject()) {
    LOG(ERROR) << "Apptrack config query parse root error.";
    return nullptr;
  }
  if (const int32_t code = root.Get("code", 0); code != 200) {
    LOG(ERROR) << "Apptrack config query parse error, code " << code << " error " << root.Get("error", std::string());
    return nullptr;
  }
  const Json* const conf = root.Find("conf");
  if (!conf || !conf->IsObject()) {
    LOG(ERROR) << "Apptrack config query parse conf error.";
    return nullptr;
  }
  auto config = std::make_unique<AppTrackConfig>();
  ParseOAuthSwitches(*conf, config.get());
  ParseFestivals(*conf, config.get());
  if (answer.authentic) {
    ParseServerConf(*conf, config.get());
  } else if (conf->Find("serverConf")) {
    LOG(WARNING) << "Server settings count only when they come over HTTPS.";
  }
  return config;
}

}  // namespace

void AppTrackConfigQuery::Start(Callback callback) {
  running_ = true;
  callback_ = std::move(callback);
  LOG(INFO) << "Apptrack config query start.";
  request_.Start(protocol::Service::kAppTrack,
                 "/apptrack/confinfo/searchbyappid.do?appid=" + shared::GetPlatformCode() +
                     "&appver=" + shared::GetAppShortVersion(),
                 std::bind_front(&AppTrackConfigQuery::OnComplete, this));
}

void AppTrackConfigQuery::OnComplete(const protocol::ServiceAnswer& answer) {
  running_ = false;
  LOG(INFO) << "Apptrack config query finish.";
  const Callback callback = std::exchange(callback_, nullptr);
  if (!callback) return;
  if (answer.failed()) LOG(WARNING) << "Apptrack config query rseponse code " << answer.code;
  callback(answer.came() ? ParseResponse(answer) : nullptr);
}
