/*
 * Carries out what the user chooses on the settings page. Account actions change the stored
 * configuration and, where needed, the cache and the page; application settings are stored first
 * and then passed on to the open windows, observers or a restart. Methods that return text answer
 * the page in one of two ways: a text that is not empty is the answer itself, while an empty one
 * means that the answer goes through the query, at once on failure or later from a callback. Slow
 * work runs in tasks for the database or file thread.
 */
#include <algorithm>

#include "engine/accounts/sender_name.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/account_config_util.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "shared/win.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "ui/base/main_window_base.h"
#include "ui/base/quit.h"
#include "ui/base/service_page.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/calendar/calendar_prompts.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/calendar_util.h"
#include "ui/login_window/load_mail_data_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/msgbox/msg_box.h"
#include "ui/network/proxy_check.h"
#include "ui/remind/mailbox_remind_window.h"
#include "ui/settings_page/settings_document.h"
#include "ui/settings_page/settings_view.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using config::SysSettingConfigValue;
using shared::Json;

constexpr int64_t kSaveMs = 5000;
// For changes made by the user: they are marked for the cloud, and observers are told.
constexpr storage::FollowUps kByUser{.mark_cloud = true, .notify = true};

// Gives 0 when the page sent no account.
int64_t ReadAccount(const Json& value) {
  return value.Get("accountId", int64_t{0});
}

void SaveSettingsSoon() {
  // The write to disk comes up to five seconds later. Where a restart may follow at once, as in
  // SetEnableGpu, Serialize is called directly instead.
  if (config::ConfigService* settings = config::GetAppConfigService()) settings->SerializeAfter(kSaveMs);
}

// A webmail server has the names of its senders; for all other accounts the client has one. "": that of the address.
void UpdateSenderName(const entity::AccountMeta& account, std::string_view text,
                      std::function<void(bool stored)> stored) {
  const std::string name(shared::TrimAscii(text));
  if (!entity::TraitsOf(account.type).keeps_sender_names) {
    return storage::AccountConfigUtil::UpdateCloudSenderName(account.id, name, kByUser, std::move(stored));
  }
  const std::string& address = account.email;
  // This server gets a real name even when the user emptied the field: the part of the address
  // before the @, or the whole text if there is no @, since find then gives npos and substr takes
  // everything.
  qx::SaveSenderName(account.id, name.empty() ? address.substr(0, address.find('@')) : name, address,
                     std::move(stored));
}

// 0 stands for the local signature, any other number for the web signature with that id. Only the
// content is emptied; the entry stays in the list with its id. An unknown id changes nothing.
void EmptySignature(int32_t signature, entity::WebMailSettings* settings) {
  if (signature == 0) settings->localSignature.clear();
  for (entity::WebSignature& one : settings->signature) {
    if (signature != 0 && one.id == signature) one.content.clear();
  }
}

// QX_DB. True: it is stored.
bool DoCleanSignature(int64_t account, int32_t signature) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) {
    LOG(ERROR) << "DoCleanSignature: Get account storage failed.";
    return false;
  }
  std::shared_ptr<const entity::WebMailSettings> stored;
  if (!storage->config_provider()->GetWebMailSettings(&stored) || !stored) return false;
  // The stored settings are shared and const, so a copy is changed and written back.
  const auto changed = std::make_shared<entity::WebMailSettings>(*stored);
  EmptySignature(signature, changed.get());
  if (storage->config_provider()->SetWebMailSettings(changed)) return true;
  LOG(ERROR) << "Update Web settings failure. Error: " << shared::ToText(storage->GetLastError());
  return false;
}

// Tells the observers whether the proxy can be reached; both the test and the use of a proxy end
// here.
void TellProxyState(bool works) {
  using Observer = notify::ProxyNotification::Observer;
  notify::ProxyNotification::GetList()->Notify(works ? &Observer::OnProxyConnected : &Observer::OnProxyDisconnected);
}

std::string AnswerShortcuts() {
  // The inner settings are written to text first and then put in as a string, so the page has to
  // parse twice: the answer, and then its shortcutSetting member.
  return shared::JsonWrite(Json::Object{{"shortcutSetting", shared::JsonWrite(BuildShortcutSettings())}});
}

// The change is saved and marked before the sync is asked for, so that the sync can find it.
void StoreShortcuts() {
  qx::ShortcutManager::GetInstance()->Save();
  cache::GetAppCloudCache()->MarkHotkeysChanged();
  qx::GetServices().cloud->SyncSettings();
}

}  // namespace

// Accounts.

std::string SettingsViewController::ModifySenderName(const Json& value, const qx::JsQueryPtr& query) {
  // The page hears of success only when the name is stored, and the cloud sync starts then, too.
  // The statistic counts the attempt, whatever comes of it.
  const int64_t account = ReadAccount(value);
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) {
    LOG(ERROR) << "SettingEventHandler: Get account failed.";
    query->Failure(0, "Get account failed. Account id=" + value.Get("accountId", std::string()));
    return "";
  }
  UpdateSenderName(info->meta, value.Get("senderName", std::string()), [query](bool stored) {
    if (!stored) return query->Failure(-1, "not stored");
    qx::GetServices().cloud->SyncSettings();
    query->Success("1");
  });
  qx::Statistics::IncreaseCount("stat_sender_name_modify_count");
  return "";
}

std::string SettingsViewController::ModifyDisplayName(const Json& value, const qx::JsQueryPtr& query) {
  const int64_t account = ReadAccount(value);
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  std::string name;
  if (!meta || !value.Get("displayName", &name)) {
    query->Failure(-1, "invalid params.");
    return "";
  }
  // Blanks around the name are dropped. If nothing is left, the account is called by its email
  // address, so its name in the list is not empty.
  name = shared::TrimAscii(name);
  storage::AccountConfigUtil::UpdateAccountName(account, name.empty() ? meta->email : name, kByUser,
                                                [query](bool stored) {
                                                  if (!stored) return query->Failure(-1, "not stored");
                                                  query->Success("1");
                                                });
  return "";
}

// The account uses none from now on, wherever it had one from.
void SettingsViewController::CleanSignature(int64_t account, int32_t signature) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return;
  // The account's own configuration can hold a signature as well. It belongs to number 0, so a web
  // signature that is cleared leaves it alone.
  if (signature == 0 && !config->SignatureInfo.empty()) {
    storage::AccountConfigUtil::UpdateSignatureInfo(account, "", kByUser);
  }
  if (!config->WebMailSettings) return;
  // The database comes first and the cache follows only when it was stored, so the two do not part
  // after a failed write.
  shared::PostTaskForResult(
      shared::QX_DB, [account, signature] { return DoCleanSignature(account, signature); },
      [account, signature](bool stored) {
        // Read anew, because the account or its settings may have changed or gone while the
        // database worked. The same edit is then made on a copy of what is there now.
        const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
        if (!stored || !config || !config->WebMailSettings) return;
        entity::WebMailSettings settings = *config->WebMailSettings;
        EmptySignature(signature, &settings);
        cache::SetWebMailSettings(account, &settings);
      });
}

std::string SettingsViewController::SetDefaultTemplates(const Json& value, const qx::JsQueryPtr& query) {
  if (!value.Find("accountId")) {
    query->Failure(-1, " Parse value failed.");
    return "";
  }
  const int64_t account = ReadAccount(value);
  if (const cache::AccountConfigPtr config = cache::GetAccountConfig(account)) {
    // A template that the page did not send keeps its present value: with replyTempId alone, those
    // for writing and forwarding stay as they are.
    storage::AccountConfigUtil::UpdateMailTemplates(
        account, value.Get("writeTempId", config->WriteTemplate), value.Get("replyTempId", config->ReplyTemplate),
        value.Get("forwardTempId", config->ForwardTemplate), {.mark_cloud = true});
    PushAccountTemplate(account);  // an older state may have reached the page since the choice
  }
  qx::Statistics::IncreaseCount("op_set_default_mailtemplate_count");
  return "{}";
}

std::string SettingsViewController::DoAccountCalendarAction(const Json& value, const qx::JsQueryPtr& query) {
  const int64_t account = ReadAccount(value);
  // This also catches a request without accountId, which reads as 0.
  if (account <= 0) {
    LOG(WARNING) << "accountCalendar: invalid params. ";
    query->Failure(-1, "invalid params.");
    return "";
  }
  const std::string action = value.Get("actionType", std::string());
  config::ConfigService* const settings = config::GetAccountConfigService(account);
  // Handed on for the actions not handled here. It is wrapped as a weak callback because it uses
  // this controller and may be called much later.
  const auto retried = ToWeakCallback([this, account] { PushAccountCalendarLoading(account); });
  if (!settings) {
    LOG(WARNING) << "DoAccountCalendarAction: Account not exist, id=" << account;
  } else if (action == "disable" || action == "enable") {
    // Configuration, cache, calendar list and page follow in this order, so that the later ones
    // already find the new value. Only switching on starts a sync.
    settings->SetBool("EnableCalendar", action == "enable");
    settings->Serialize();  // an invitation that is accepted next goes by it
    cache::SetEnableCalendar(account, action == "enable");
    CalendarUtil::RefreshCalendarList();
    PushAccountCalendars();
    if (action == "enable") CalendarUtil::SyncAccountCalendars(account, false);
  } else if (action == "auth") {
    ReverifyAccount(account);
  } else {
    ShowCalendarTrouble(account, action, retried);
  }
  // Says that the request was taken, not how it ended; what comes of it reaches the page through
  // the Push calls.
  return "1";
}

// The application.

void SettingsViewController::SetAppBool(const char* key, const char* statistic, bool value) {
  config::SetAppBool(key, value);
  SaveSettingsSoon();
  qx::Statistics::SetValue(statistic, value);
}

void SettingsViewController::AutoRunChanged(bool value) {
  SetAppBool("AutoRun", "stat_auto_run", value);
  // The system entry is changed on the file thread. If that fails, it is only logged, and the
  // setting keeps the user's choice.
  shared::PostTask(shared::QX_FILE, [value] {
    if (!(value ? shared::win::AddAutoRunEntry() : shared::win::RemoveAutoRunEntry())) {
      LOG(ERROR) << "AutoRunChanged: the desktop's entry stays as it is";
    }
  });
}

void SettingsViewController::SetQuitOnClose(bool value) {
  config::SetAppInt("MainWindowCloseAction", value ? 1 : 0);
  SaveSettingsSoon();
}

void SettingsViewController::SetSession(bool value) {
  SetSysSetting(&SysSettingConfigValue::ApplySession, value);
  MainWindowBase* const window = GetMainWindow();
  // The mail page exists only with a main window. Without one, the setting alone is stored. The
  // statistic counts only switching off.
  if (MailTabPage* page = window ? window->GetMailPage() : nullptr) page->SetConversationMode(value);
  if (!value) qx::Statistics::IncreaseCount("op_settings_close_session");
}

void SettingsViewController::SetPromotion(bool value) {
  // The observers take an account id; 0 is passed here because the setting is not tied to one
  // account.
  constexpr int64_t kAllAccounts = 0;
  SetSysSetting(&SysSettingConfigValue::AggregationPromotion, value);
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnPromotionListChanged,
                                              kAllAccounts);
  if (!value) qx::Statistics::IncreaseCount("stat_setting_close_promotion_count");
}

void SettingsViewController::ShowSenderPhoto(bool value) {
  SetSysSetting(&SysSettingConfigValue::ShowMailPhoto, value);
  // Observers get the new value with the call, after it has been stored.
  notify::SwitchesNotification::GetList()->Notify(&notify::SwitchesNotification::Observer::OnShowMailPhotoChanged,
                                                  value);
  if (!value) qx::Statistics::IncreaseCount("op_portrait_setting_hide_photo");
}

std::string SettingsViewController::SetDefaultClient(const qx::JsQueryPtr& query) {
  // Without a main window this counts as a failure, because the window does the registering.
  const bool is_default = GetMainWindow() && GetMainWindow()->SetDefaultMailClient(true);
  if (!is_default) query->Failure(-1, "");
  // Sent after success and failure alike, so the page shows the state that was really reached.
  PushDefaultClientEnabled();
  return is_default ? "1" : "";
}

void SettingsViewController::SetRemindMailbox() {
  // Whoever opens the reminder settings from here needs the tip no more: it is kept from coming
  // back and then hidden, before the window opens.
  SetSysSetting(&SysSettingConfigValue::NeverShowRemindTip, true);
  if (MainWindowBase* window = GetMainWindow()) window->ShowBottomTip(false);
  ShowMailboxRemindWindow(GetMainWindowHWND());
}

void SettingsViewController::SetEnableGpu(bool value) {
  config::SetAppBool("EnableGPU", value);
  // Written at once and not after the usual delay, as the user may agree to a restart in the very
  // next moment.
  if (config::ConfigService* settings = config::GetAppConfigService()) settings->Serialize();
  AskRelaunch();
}

void SettingsViewController::SetCustomDpi(int percent) {
  // Stored as dots per inch, where 96 is 100 percent: 150 gives 144, and 125 gives 120. The
  // division drops the remainder, so 110 gives 105.
  SetSysSetting(&SysSettingConfigValue::CustomDpi, percent * 96 / 100);
  AskRelaunch();
}

void SettingsViewController::SetPrefixLanguage(int value) {
  // Negative values are stored as 0. Only 1 and 2 are counted in the statistics.
  SetSysSetting(&SysSettingConfigValue::PrefixLan, std::max(value, 0));
  if (value == 1) qx::Statistics::IncreaseCount("op_reply_forward_zh_click_count");
  if (value == 2) qx::Statistics::IncreaseCount("op_reply_forward_en_click_count");
}

// Used for settings that take effect with a new start. They are stored before the question, so a
// no merely puts them off.
void SettingsViewController::AskRelaunch() {
  view()->ShowConfirm("STRID_SETTING_HIDG_DPI_SETTING_TIPS", "STRID_UPDATE_RELAUNCH", "STRID_UPDATE_NO_RELAUNCH", "",
                      [](int answer) {
                        if (answer == MsgBox::kYes) ReLaunchApp();
                      });
}

std::string SettingsViewController::ShowConfirmWindow(const Json& value, const qx::JsQueryPtr& query) {
  enum { kClosed = 3 };
  if (value.members().empty()) {
    query->Failure(-1, " Parse value failed.");
    return "";
  }
  const auto read = [&value](const char* name) { return value.Get(name, std::string()); };
  view()->ShowConfirm(read("contentId"), read("okId"), read("noId"), read("cancelId"), [query](int answer) {
    // Closing the box is told as 3. The other answers move down by one for the page, so 1 becomes
    // 0. The query is answered only now, when the user has decided.
    query->Success(shared::JsonWrite(Json::Object{{"type", answer == MsgBox::kClosed ? kClosed : answer - 1}}));
  });
  return "";
}

std::string SettingsViewController::ApplyCalendarSetting(const Json& value, const qx::JsQueryPtr& query) {
  if (value.members().empty()) {
    LOG(WARNING) << "calendarSetting: No valid params. ";
    query->Failure(-1, "no valid params.");
    return "";
  }
  // A reference to the settings in use: the calls below write straight into them, so the new value
  // holds before the database has it. Get gives true when it has found its member, and the chain
  // stops there.
  CalendarSettings& settings = GetCalendarSettings();
  // Only the first that is there.
  value.Get("is24HoursFormat", &settings.Is24HoursFormat) ||
      value.Get("firstDayIsMonday", &settings.FirstDayIsMonday) ||
      value.Get("reminderTime", &settings.EventStartTime) ||
      value.Get("calendarDuration", &settings.CalendarDuration) ||
      value.Get("showTodayCalendar", &settings.ShowTodayCalendar) ||
      value.Get("enableChineseFestival", &settings.EnableChineseFestival);
  shared::PostTaskToDb(SaveCalendarSettings());
  return "1";
}

std::string SettingsViewController::ApplyShortcut(const Json& value) {
  if (value.members().empty()) return "1";
  // One call changes one shortcut: the first in the order of kShortcutNames that came as an
  // object. The rest of the request is left unread.
  for (int i = 0; i < qx::kShortcutCount; ++i) {
    const Json* const member = value.Find(kShortcutNames[i]);
    if (!member || !member->IsObject()) continue;
    qx::HotkeyState keys;
    keys.FromJson(*member);
    bool conflict = false, changed = false;
    // Both flags are set by the manager. A conflict is counted but is no error for the page.
    qx::ShortcutManager::GetInstance()->SetHotkey(i, keys, &conflict, &changed);
    if (changed) qx::Statistics::IncreaseCount("op_shortcut_modify_count");
    if (conflict) qx::Statistics::IncreaseCount("op_shortcut_conflict_count");
    StoreShortcuts();
    break;
  }
  // The page gets the whole list as it now stands, so it also sees what became of a shortcut in
  // conflict.
  return AnswerShortcuts();
}

std::string SettingsViewController::ResetShortcuts() {
  qx::ShortcutManager::GetInstance()->ResetDefaults();
  StoreShortcuts();
  return AnswerShortcuts();
}

// Tries the proxy from the form without using it. The page gets the result as a number, where 0
// means that it works. If the same proxy is already in use, the result also holds for the
// connection, and the observers are told. Whether it is the same is settled before the test
// starts.
std::string SettingsViewController::TestProxy(const Json& value, const qx::JsQueryPtr& query) {
  const proxy::CustomProxy tested = ReadProxy(value);
  const proxy::CustomProxyPtr used = proxy::CustomProxyManager::GetInstance()->GetProxyConfig();
  const bool is_used = used && ProxySettingsEqual(*used, tested);
  TestProxyValidity(tested, ToWeakCallback([query, is_used](int result) {
                      query->Success(std::to_string(result));
                      if (is_used) TellProxyState(result == 0);
                    }));
  qx::Statistics::IncreaseCount("op_proxy_test_on_setting");
  return "";
}

// It is used at once; the test only tells the user whether it works.
std::string SettingsViewController::ApplyProxy(const Json& value) {
  const proxy::CustomProxy proxy = ReadProxy(value);
  auto* const manager = proxy::CustomProxyManager::GetInstance();
  // The test of an earlier choice may still be running. Its result must not be reported as the
  // state of the new proxy, nor after the proxy has been switched off, so this comes before both
  // branches.
  proxy_applied_.Cancel();
  if (proxy.type == proxy::CustomProxy::kNone) {
    manager->ApplyProxy(proxy::CustomProxy::kNone);
    return "0";
  }
  qx::Statistics::IncreaseCount("op_proxy_apply_on_setting");
  manager->SetProxyConfig(std::make_shared<proxy::CustomProxy>(proxy), true);
  // The page already has its "0" by then; the result reaches only the statistics and the
  // observers.
  TestProxyValidity(proxy, proxy_applied_.ToWeakCallback([](int result) {
    if (result == 0) qx::Statistics::IncreaseCount("op_proxy_apply_succeed_on_setting");
    TellProxyState(result == 0);
  }));
  return "0";
}

void SettingsViewController::ImportMailFrom(const std::string& type) {
  const bool own = type == "Quorvane";
  // The second type needs the start_migration hook. Without it, and for unknown types, nothing
  // happens and nothing is counted.
  if (!own && (type != "Zephyrvane" || !GetWindowHooks().start_migration)) return;
  qx::Statistics::IncreaseCount(own ? "op_settings_import_quor_vane" : "op_settings_import_zephy_rine");
  ShowLoadMailDataWindow(GetMainWindowHWND(),
                         own ? LoadMailDataWindow::kLoadAccounts : LoadMailDataWindow::kEarlierProduct, {});
}

// It needs the databases closed, so the client starts anew for it.
void SettingsViewController::ShowDbOptimizationPrompt() {
  view()->ShowConfirm("STRID_DB_OPTIMIZATION_TIPS", "STRID_DB_OPTIMIZATION_NOW", "STRID_DB_OPTIMIZATION_LATER", "",
                      [](int answer) {
                        if (answer != MsgBox::kYes) return;
                        platform::CommandLine line = GetRelaunchCommandLine();
                        // The new process learns of its task from this switch, so it has to be on
                        // the line before the restart.
                        line.Append("db-optimization");
                        ReLaunchAppHelper(line);
                      });
}

void SettingsViewController::OpenPrivacyPolicy() {
  privacy_query_.Start([](std::optional<bool> in_eu) {
    // An unknown region counts as outside the EU. With both pages there, only a certain yes opens
    // "privacy"; if there is no "legal" page, "privacy" serves everyone. If "privacy" is missing,
    // "legal" is opened in any case.
    const bool eu_page = HasServicePage("privacy") && (in_eu.value_or(false) || !HasServicePage("legal"));
    OpenServicePage(eu_page ? "privacy" : "legal");
  });
}

}  // namespace ui
