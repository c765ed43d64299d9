#include "engine/update/quorvane_updater.h"
#include "engine/usage/statistics.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "platform/base/log.h"
#include "ui/base/service_page.h"
#include "ui/base/window_hooks.h"
#include "ui/cloud_profile/bind_cloud_window.h"
#include "ui/cloud_profile/modify_profile_window.h"
#include "ui/folders/mailbox_setting_window.h"
#include "ui/lock/app_locker_window.h"
#include "ui/login_window/cloud_msgbox.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/login_window/tavik_login_window.h"
#include "ui/mail_commands/aggregation.h"
#include "ui/mail_template/mail_template_window.h"
#include "ui/maintenance/relocation_prepare_window.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/settings_page/settings_view.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/signature/signature_manage_window.h"
#include "ui/update/update_window.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using shared::Json;
using Query = qx::JsQueryPtr;

constexpr char kDone[] = "1";
constexpr Json::Type kObject = Json::kObject, kBool = Json::kTrue, kNumber = Json::kNumber, kText = Json::kString;

Json::Type TypeOf(const Json& value) {
  return value.type() == Json::kFalse ? kBool : value.type();
}

int64_t ReadAccount(const Json& value) {
  return value.Get("accountId", int64_t{0});
}

// Handlers that answer "1" when `act` has returned.
template <class Act>
auto Done(Act act) {
  return [act](const Json& value, const Query&) {
    act(value);
    return std::string(kDone);
  };
}
template <class Act>
auto Do(Act act) {
  return Done([act](const Json&) { act(); });
}
template <class T, class Act>
auto With(Act act) {
  return Done([act](const Json& value) {
    T read{};
    value.Read(&read);
    act(read);
  });
}
template <class Act>
auto ForAccount(Act act) {
  return Done([act](const Json& value) { act(ReadAccount(value)); });
}
template <class Act>
auto ForEmail(Act act) {
  return [act](const Json& value, const Query& query) {
    std::string address;
    if (value.Get("email", &address)) {
      act(address);
      return std::string(kDone);
    }
    query->Failure(-1, " Parse value failed.");
    return std::string();
  };
}

auto OpenLock(AppLockerWindow::Mode mode) {
  return Do([mode] { ShowAppLockerWindow(GetMainWindowHWND(), mode); });
}

// The first of these that the page names.
void ModifyCloudProfile(const Json& value) {
  const WindowId owner = GetMainWindowHWND();
  if (value.Find("modifyAvatar")) {
    ChooseCloudPhoto();
  } else if (value.Find("modifyBind")) {
    ShowBindCloudWindow(owner);
  } else if (value.Find("modifyProfile")) {
    ShowModifyProfileWindow(owner);
  } else if (value.Find("logout")) {
    CloudMsgbox::QueryLogout(owner);
  } else if (value.Find("login")) {
    ShowTavikLoginWindow(owner, cache::CloudBinding::kMobile, "", {});
  }
}

}  // namespace

// Of several names in one request the first of this table counts. One without a handler waits for its window or
// service: whoever brings that puts the call here.
std::vector<SettingsViewController::Request> SettingsViewController::MakeRequests() {
  const auto call = [this](auto method) { return std::bind_front(method, this); };
  const auto is_in_cloud = [] { return cache::GetAppCloudCache()->HasAnyBinding(); };
  using Page = SettingsViewController;
  return {
      {"modifyCloudProfile", kObject, HasCloudAccountService() ? Handler(Done(ModifyCloudProfile)) : Handler()},
      {"addAccount", kObject, Do([this] { view()->AddAccount(); })},
      {"removeAccount", kObject, ForAccount([=, this](int64_t id) { view()->RemoveAccount(id, is_in_cloud(), true); })},
      {"importMail", kObject, Done([this](const Json& value) { ImportMailFrom(value.Get("type", std::string())); })},
      {"selectPerformane", kObject, Do(call(&Page::ShowDbOptimizationPrompt))},
      {"privacyPolicy", kObject, Do(call(&Page::OpenPrivacyPolicy))},
      {"folderSetting", kObject, ForAccount(ShowMailboxSettingWindow)},
      {"serverSetting", kObject, ForAccount([](int64_t account) { ShowServerSettingWindow(account); })},
      {"checkVersion", kObject, updater::IsUpdatable() ? Handler(Do(ShowUpdateWindow)) : Handler()},
      {"autoRun", kBool, With<bool>(call(&Page::AutoRunChanged))},
      {"enableGPU", kBool, With<bool>(call(&Page::SetEnableGpu))},
      {"playAudio", kBool, With<bool>([this](bool on) { SetAppBool("PlayAudio", "stat_play_audio", on); })},
      {"popupWindow", kBool,
       With<bool>([this](bool on) { SetAppBool("NewMailFloatWindow", "stat_new_mail_float_window", on); })},
      {"briefNotification", kBool,
       With<bool>([this](bool on) { SetAppBool("FloatWindowShowSubject", "stat_float_window_show_subject", !on); })},
      {"setRemindMailbox", kObject, Do(call(&Page::SetRemindMailbox))},
      {"quitapp", kBool, With<bool>(call(&Page::SetQuitOnClose))},
      {"setSession", kBool, With<bool>(call(&Page::SetSession))},
      {"setPromotion", kBool, With<bool>(call(&Page::SetPromotion))},
      {"showSenderPhoto", kBool, With<bool>(call(&Page::ShowSenderPhoto))},
      {"setMailManageRules", kText, Do([] {
         ShowAggregationRulesWindow();
         qx::Statistics::IncreaseCount("stat_setting_click_aggregation_count");
       })},
      {"defaultClient", kBool, [this](const Json&, const Query& query) { return SetDefaultClient(query); }},
      {"selectRelocationPath", kBool, Do([] {
         ChooseRelocationFolder();
         qx::Statistics::IncreaseCount("stat_setting_click_relocation_count");
       })},
      {"modifySenderName", kObject, call(&Page::ModifySenderName)},
      {"modifyDisplayName", kObject, call(&Page::ModifyDisplayName)},
      {"changeSignature", kObject, ForAccount([](int64_t account) {
         qx::Statistics::IncreaseCount("op_setting_signature_click_count");
         ShowSignatureManageWindow(GetMainWindowHWND(), account);
       })},
      {"reverifyAccount", kObject,
       [this](const Json& value, const Query& query) {
         view()->ReverifyAccount(ReadAccount(value), query);
         return std::string();
       }},
      {"addClassification", kObject, ForAccount(call(&Page::AddRule))},
      {"modifyClassification", kObject, call(&Page::ModifyRule)},
      {"removeSignature", kObject,
       Done([this](const Json& value) { CleanSignature(ReadAccount(value), value.Get("signatureId", 0)); })},
      {"removeClassification", kObject,
       Done([this](const Json& value) { AskDeleteRule(ReadAccount(value), value.Get("classificationId", -1)); })},
      {"enableClassification", kObject, Done([this](const Json& value) {
         EnableClassification(ReadAccount(value), value.Get("classificationId", -1), value.Get("Enable", false));
       })},
      {"openSafeLock", kObject, OpenLock(AppLockerWindow::kSetCode)},
      {"modifySafeLockPass", kObject, OpenLock(AppLockerWindow::kChangeCode)},
      {"closeSafeLock", kObject, OpenLock(AppLockerWindow::kRemoveLock)},
      {"accountCalendar", kObject, call(&Page::DoAccountCalendarAction)},
      {"calendarSetting", kObject, call(&Page::ApplyCalendarSetting)},
      {"shortcutSetting", kObject, [this](const Json& value, const Query&) { return ApplyShortcut(value); }},
      {"shortcutModify", kObject,
       Done([](const Json& value) { qx::ShortcutManager::GetInstance()->SetEditing(value.Get("state", 0)); })},
      {"shortcutReset", kObject, [this](const Json&, const Query&) { return ResetShortcuts(); }},
      {"proxyTest", kObject, call(&Page::TestProxy)},
      {"proxyApply", kObject, [this](const Json& value, const Query&) { return ApplyProxy(value); }},
      {"showConfirmWindow", kObject, call(&Page::ShowConfirmWindow)},
      {"enableEmail", kObject, ForEmail([this](const std::string& address) { view()->EnableEmail(address); })},
      {"disableEmail", kObject, ForAccount([this](int64_t account) { view()->RemoveAccount(account, true, false); })},
      {"removeCloudAccount", kObject,
       ForEmail([this](const std::string& address) { view()->RemoveCloudAddress(address); })},
      {"modifyAccountPhoto", kObject, HasPortraitUpload() ? Handler(ForAccount(ChooseEmailPhoto)) : Handler()},
      {"customDpi", kNumber, With<int>(call(&Page::SetCustomDpi))},
      {"choosePrefixLan", kNumber, With<int>(call(&Page::SetPrefixLanguage))},
      {"selectMailTemplate", kObject, call(&Page::SetDefaultTemplates)},
      {"manageMailTemplates", kObject,
       [](const Json&, const Query&) {
         ShowMailTemplateWindow();
         qx::Statistics::IncreaseCount("op_settings_mailtemplate_clicked_count");
         return std::string("{}");
       }},
  };
}

Json SettingsViewController::GetUnavailable() const {
  Json names = Json::MakeArray();
  for (const Request& request : requests_) {
    if (!request.run) names.Add(request.name);
  }
  if (!GetWindowHooks().start_migration) names.Add("importMail Zephyrvane");
  if (!HasServicePage("privacy") && !HasServicePage("legal")) names.Add("privacyPolicy");
  return names;
}

void SettingsViewController::SettingEventHandler(const std::string& text, const Query& query) {
  const Json request = shared::JsonRead(text);
  if (!request.IsObject()) {
    LOG(ERROR) << "SettingEventHandler: Get value failed.";
    return query->Failure(-1, " Parse value failed.");
  }
  for (const auto& [name, type, run] : requests_) {
    const Json* const value = request.Find(name);
    if (!value || TypeOf(*value) != type) continue;
    if (!run) {
      LOG(ERROR) << "SettingEventHandler: nothing here does " << name;
      return query->Failure(-1, std::string("Not available: ") + name);
    }
    if (const std::string answer = run(*value, query); !answer.empty()) query->Success(answer);
    return;
  }
  query->Failure(-1, "Could not find func name.");
}

}  // namespace ui
