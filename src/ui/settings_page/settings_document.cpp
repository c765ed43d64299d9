#include "ui/settings_page/settings_document.h"

#include <algorithm>
#include <ctime>

#include "engine/accounts/oauth_switch_status.h"
#include "engine/lock/app_locker.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/pages/default_mail_client.h"
#include "engine/rules/mail_filter.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/lookup/account_util.h"
#include "model/lookup/calendar_sync_error.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "platform/window/hotkeys.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/version.h"
#include "storage/mail/mailbox_names.h"
#include "ui/base/sys_setting.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/reverify_util.h"
#include "ui/utils/mailbox_names.h"
#include "ui/utils/signature_text.h"

namespace ui {
namespace {

using shared::Json;

constexpr int kQuitOnClose = 1;
constexpr double kPlainDpi = 96.0;

// Whether a login window, and not a password, renews the login.
bool LogsInOnAPage(const entity::AccountInfo& account) {
  if (entity::GetImapServer(account.config) && SignsInWithOAuth(account.config)) return true;
  return shared::IsQQMailDomain(shared::GetMailDomain(account.meta.email)) && !account.config.Authentication &&
         qx::OAuthSwitchStatus::GetInstance()->GetQQLoginVariantNow() != kQQLoginByCode;
}

// "": the user has given none, and that of the address counts.
std::string GetSenderName(const entity::AccountInfo& account) {
  if (!entity::TraitsOf(account.meta.type).keeps_sender_names) return account.config.CloudSenderName;
  const std::string name = qx::GetAccountSenderName(account.meta.id);
  return account.meta.email.starts_with(name + "@") ? "" : name;
}

Json SerializeAccount(const entity::AccountInfo& account) {
  const entity::AccountConfig& config = account.config;
  Json item = Json::Object{
      {"accountId", account.meta.id},
      {"email", account.meta.email},
      {"displayName", account.meta.name},
      {"accountType", static_cast<int>(account.meta.type)},
      {"hasOwnRules", entity::TraitsOf(account.meta.type).has_own_rules},
      {"cloudSenderName", GetSenderName(account)},
      {"mailTemplate", Json::Object{{"writeTempId", config.WriteTemplate},
                                    {"replyTempId", config.ReplyTemplate},
                                    {"forwardTempId", config.ForwardTemplate}}},
      {"isOauth", LogsInOnAPage(account)},
      {"authentication", config.Authentication},
      {"enterprise", config.Enterprise},
      {"freeMailSpace", false},
      {"webMailSetting", config.WebMailSettings ? *config.WebMailSettings : entity::WebMailSettings()},
  };
  if (!config.SignatureInfo.empty()) {
    const auto signature = cache::GetSignatureCache()->GetItem(config.SignatureInfo);
    item.Set("useSignature", signature != nullptr);
    if (signature) item.Set("cloudSignatureInfo", FillSignature(signature->content));
  }
  return item;
}

std::string GetVipExpirationText() {
  int64_t seconds = 0;
  if (!Json(config::GetAppString("VipExpirationTime")).Read(&seconds)) return "";
  const time_t time = seconds;
  tm date{};
  localtime_r(&time, &date);
  return FormatString(GetStringById("STRID_VIP_EXPIRATION_TIME"), date.tm_year + 1900, date.tm_mon + 1, date.tm_mday);
}

Json WriteProxy(const proxy::CustomProxy& proxy) {
  return Json::Object{{"type", proxy.type},
                      {"server", proxy.server},
                      {"port", proxy.port},
                      {"username", proxy.username},
                      {"password", proxy.password}};
}

Json SerializeTemplates(int kind) {
  auto templates = cache::GetMailTemplateCache(kind)->GetAllItems();
  std::ranges::sort(templates, {}, [](const auto& one) { return one->name; });
  Json list = Json::MakeArray();
  for (const auto& one : templates) list.Add(Json::Object{{"name", one->name}, {"id", one->uid}});
  return list;
}

}  // namespace

Json BuildInitDocument() {
  const config::SysSettingConfigValue flags = GetSysSettingConfig();
  const qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  return Json::Object{
      {"cloudProfile", BuildCloudProfile("")},
      {"autoRun", config::GetAppBool("AutoRun")},
      {"enableGPU", config::GetAppBool("EnableGPU")},
      {"playAudio", config::GetAppBool("PlayAudio")},
      {"popupWindow", config::GetAppBool("NewMailFloatWindow")},
      {"briefNotification", !config::GetAppBool("FloatWindowShowSubject")},
      {"quitApp", config::GetAppInt("MainWindowCloseAction") == kQuitOnClose},
      {"defaultClient", qx::IsDefaultMailClient()},
      {"safeLock", locker->IsEnabled()},
      {"SafeLockFirstEnabled", !locker->GetLockGuidingBubbled()},
      {"setSession", flags.ApplySession},
      {"setPromotion", flags.AggregationPromotion},
      {"showSenderPhoto", flags.ShowMailPhoto},
      {"choosePrefixLan", flags.PrefixLan},
      {"customDpi", static_cast<int>(flags.CustomDpi / kPlainDpi * 100)},
      {"version", GetStringById("STRID_QUORVANE_VERSION") + shared::GetAppVersion()},
      {"copyright", "© Brellin"},
      {"accounts", SerializeAllAccountConfigs()},
      {"calendarSetting", shared::JsonWrite(BuildCalendarSettings())},
      {"accountCalendars", shared::JsonWrite(BuildAccountCalendars())},
      {"shortcutSetting", shared::JsonWrite(BuildShortcutSettings())},
      {"hotkeysLimited", platform::AreHotkeysLimited()},
      {"proxySetting", shared::JsonWrite(BuildProxySettings())},
      {"mailTemplates", BuildMailTemplates()},
  };
}

Json SerializeAllAccountConfigs() {
  Json list = Json::MakeArray();
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) list.Add(SerializeAccount(*account));
  if (!cache::GetAppCloudCache()->HasAnyBinding()) return list;
  for (const std::string& address : cache::GetAppCloudCache()->GetRelateEmails()) {
    if (!cache::FindAccountByEmail(address)) list.Add(Json::Object{{"accountId", ""}, {"email", address}});
  }
  return list;
}

Json BuildCloudProfile(const std::string& avatar_url) {
  constexpr std::pair<int, const char*> kBindings[] = {{1, "mobile"}, {2, "weixin"}, {3, "qq"}, {4, "weibo"}};
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  if (!cloud->HasAnyBinding()) return Json::Object{{"login", false}};
  const cache::CloudProfile& known = cloud->GetProfile();
  std::string job;
  for (const std::string& part : {known.company, known.department, known.career}) {
    if (!part.empty()) job += (job.empty() ? "" : " / ") + part;
  }
  const bool is_vip = config::GetAppBool("IsVip");
  Json profile = Json::Object{{"nickname", known.nickname}, {"job", job}, {"isVip", is_vip}};
  if (!avatar_url.empty()) profile.Set("avatar", avatar_url);
  if (const std::string text = is_vip ? GetVipExpirationText() : ""; !text.empty()) {
    profile.Set("vipExpirationText", text);
  }
  Json bind = Json::MakeObject();
  for (const auto& [kind, name] : kBindings) {
    if (cloud->IsBound(kind)) bind.Set(name, cloud->GetBinding(kind).nickname);
  }
  return Json::Object{{"login", true}, {"profile", std::move(profile)}, {"bind", std::move(bind)}};
}

Json BuildCalendarSettings() {
  const CalendarSettings& settings = GetCalendarSettings();
  return Json::Object{
      {"is24HoursFormat", settings.Is24HoursFormat},     {"firstDayIsMonday", settings.FirstDayIsMonday},
      {"reminderTime", settings.EventStartTime},         {"calendarDuration", settings.CalendarDuration},
      {"showTodayCalendar", settings.ShowTodayCalendar}, {"enableChineseFestival", settings.EnableChineseFestival}};
}

Json BuildAccountCalendars() {
  Json list = Json::MakeArray();
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (!CalendarUtil::HasCalendar(account->config, false)) continue;
    list.Add(Json::Object{
        {"accountId", account->meta.id},
        {"accountName", account->meta.name},
        {"accountEmail", account->meta.email},
        {"enabled", account->config.EnableCalendar},
        {"status", account->config.Authentication ? GetCalendarSyncErrorSource(account->meta.id) : "auth"}});
  }
  return list;
}

Json BuildShortcutSettings() {
  Json shortcuts = Json::MakeObject();
  for (int i = 0; i < qx::kShortcutCount; ++i) {
    shortcuts.Set(kShortcutNames[i], qx::ShortcutManager::GetInstance()->GetHotkeyState(i));
  }
  return shortcuts;
}

Json BuildProxySettings() {
  using proxy::CustomProxy;
  constexpr std::pair<int, const char*> kKinds[] = {
      {CustomProxy::kHttp, "http"}, {CustomProxy::kSocks4, "socks4"}, {CustomProxy::kSocks5, "socks5"}};
  const auto* const manager = proxy::CustomProxyManager::GetInstance();
  const proxy::CustomProxyPtr applied = manager->GetProxyConfig();
  Json settings = Json::Object{{"appliedProxy", applied ? applied->type : int{CustomProxy::kNone}}};
  for (const auto& [kind, name] : kKinds) {
    if (const auto known = manager->GetProxyConfigOfKind(kind)) settings.Set(name, WriteProxy(*known));
  }
  return settings;
}

Json BuildMailTemplates() {
  return Json::Object{{"custom", SerializeTemplates(0)}, {"common", SerializeTemplates(1)}};
}

qx::FilterManager::Rules TransMailboxIdToName(int64_t account, qx::FilterManager::Rules rules) {
  if (!cache::GetMailboxCache(account)) return rules;
  const std::map<std::string, std::string> ids = storage::BuildMailboxTree(cache::GetMailboxes(account));
  for (shared::filter::Rule& rule : rules) {
    rule.invalid |= !rule.IsUnderstood();
    for (shared::filter::Operation& operation : rule.operations) {
      if (operation.type != qx::kRuleMove) continue;
      if (const auto id = ids.find(operation.value); id != ids.end()) {
        operation.value = GetMailboxDisplayName(cache::GetMailboxById(account, id->second));
      } else {
        LOG(INFO) << "TransMailboxIdToName: Mailbox is not find, removed maybe.";
        operation.value.clear();
        rule.invalid = true;
      }
    }
  }
  return rules;
}

proxy::CustomProxy ReadProxy(const Json& object) {
  proxy::CustomProxy proxy;
  object.Get("type", &proxy.type);
  object.Get("server", &proxy.server);
  if (const int port = object.Get("port", 0); port > 0 && port <= 65535) proxy.port = static_cast<uint16_t>(port);
  object.Get("username", &proxy.username);
  object.Get("password", &proxy.password);
  return proxy;
}

}  // namespace ui
