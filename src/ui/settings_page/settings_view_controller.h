#pragma once

// SettingsView is the page and opens its windows, SettingsViewController fills the page and does what it asks; their
// headers list the files. MakeRequests (settings_requests.cpp) is the table of all requests. One without a handler
// waits for a window or service: the page does not offer it, and offers it as soon as the line has a call. What the
// page is told is made in settings_document.cpp, out of caches and settings only. A change that comes from elsewhere is
// pushed by an observer in BindNotifications, so whoever changes a setting tells the observers and need not know the
// page. Mail rules are named by their place in the list that the page shows, which may be an old one: FindShownRule has
// the id.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/lock/app_locker.h"
#include "engine/lock/shortcut_notification_delegate.h"
#include "engine/pages/js_module.h"
#include "engine/rules/filter_manager.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "protocol/config/gdpr_config_query.h"
#include "protocol/proxy/custom_proxy.h"
#include "shared/json.h"
#include "ui/webview/web_view_controller.h"

namespace qx {
class JsUIModule;
}

namespace ui {

class SettingsView;

// Drives the settings page: fills it, tells it what changes elsewhere, and does what it asks. What the page shows is
// made in settings_document.h. UI thread.
//
//   settings_view_controller.cpp  how the page is filled, and what it hears
//   settings_requests.cpp         the table of all that it may ask
//   settings_actions.cpp          what is more than one line of that table
//   settings_rules.cpp            mail rules
class SettingsViewController final : public WebViewController<SettingsView>, private qx::AppLockerObserver {
 public:
  explicit SettingsViewController(SettingsView* view);
  ~SettingsViewController() override;

  void RegisterEventHandler(qx::JsUIModule* module);
  void InitController();  // once
  void OnWebReady(const std::string& params) override;
  void OnPageAgain() override { LoadPage(); }

  void SelectAccount(int64_t account);       // 0: none in particular. Fills the page anew
  void GotoLabel(const std::string& label);  // a section of the page
  void PushDefaultClientEnabled();           // the desktop may have changed it
  void PushAccountCalendars();

 private:
  // Filling the page.
  void LoadPage();
  void OnRenderCrash();
  void InitWebuiData();
  void CheckAccountPath();
  void RequestPhotos() const;
  std::string BuildClassification();

  // What it hears.
  void BindNotifications();
  void Push(const char* name, const shared::Json& argument);
  void PushAllAccounts();
  void PushCloudProfile(const std::string& avatar_url);
  void PushAccountAuthStatus(int64_t account, bool verified);
  void PushAccountTemplate(int64_t account);
  void PushMailTemplates();
  void PushAccountCalendarLoading(int64_t account);
  void DidModifySignature(int64_t account);
  void ResetAllSignatures();
  void DoResetMailPhoto(const std::string& address, const std::string& path);
  void OnAppLockEnabled() override;
  void OnAppLockDisabled() override;

  // What it asks. A handler answers the text for the page, or "" when the query is answered elsewhere.
  using Handler = std::function<std::string(const shared::Json& value, const qx::JsQueryPtr& query)>;
  struct Request {
    const char* name;
    shared::Json::Type type;  // of its value; kTrue: either
    Handler run;              // none: the window or service that it needs is not there, and the page does not offer it
  };
  std::vector<Request> MakeRequests();
  shared::Json GetUnavailable() const;  // names, for the page
  void SettingEventHandler(const std::string& text, const qx::JsQueryPtr& query);

  // Accounts.
  std::string ModifySenderName(const shared::Json& value, const qx::JsQueryPtr& query);
  std::string ModifyDisplayName(const shared::Json& value, const qx::JsQueryPtr& query);
  void CleanSignature(int64_t account, int32_t signature);
  std::string SetDefaultTemplates(const shared::Json& value, const qx::JsQueryPtr& query);
  std::string DoAccountCalendarAction(const shared::Json& value, const qx::JsQueryPtr& query);

  // The application.
  void SetAppBool(const char* key, const char* statistic, bool value);
  void AutoRunChanged(bool value);
  void SetQuitOnClose(bool value);
  void SetSession(bool value);
  void SetPromotion(bool value);
  void ShowSenderPhoto(bool value);
  std::string SetDefaultClient(const qx::JsQueryPtr& query);
  void SetRemindMailbox();
  void SetEnableGpu(bool value);
  void SetCustomDpi(int percent);
  void SetPrefixLanguage(int value);
  void AskRelaunch();
  std::string ShowConfirmWindow(const shared::Json& value, const qx::JsQueryPtr& query);
  std::string ApplyCalendarSetting(const shared::Json& value, const qx::JsQueryPtr& query);
  std::string ApplyShortcut(const shared::Json& value);
  std::string ResetShortcuts();
  std::string TestProxy(const shared::Json& value, const qx::JsQueryPtr& query);
  std::string ApplyProxy(const shared::Json& value);
  void ImportMailFrom(const std::string& type);
  void ShowDbOptimizationPrompt();
  void OpenPrivacyPolicy();

  // Mail rules. The page names one by its place in the list that it shows.
  const shared::filter::Rule* FindShownRule(int64_t account, int index) const;  // null: none
  void StoreRules(int64_t account, qx::FilterManager::Rules rules);
  void SaveRule(int64_t account, shared::filter::Rule rule);  // in the place of the one with its id, or as a new one
  void OnRulesChanged(int64_t account);
  void UpdateAccountClassification(int64_t account);
  void AddRule(int64_t account);
  std::string ModifyRule(const shared::Json& value, const qx::JsQueryPtr& query);
  void AskDeleteRule(int64_t account, int index);
  void EnableClassification(int64_t account, int index, bool enable);

  const std::vector<Request> requests_;
  int64_t selected_account_ = 0;                       // which the next document names
  std::map<int64_t, qx::FilterManager::Rules> rules_;  // as the page shows them, but for the names of folders
  platform::Timer init_timer_, reload_timer_;
  WeakCallbackFlag proxy_applied_;
  GDPRConfigQuery privacy_query_;

  notify::AccountNotificationDelegate account_;
  notify::ClassificationNotificationDelegate classification_;
  notify::CloudNotificationDelegate cloud_;
  notify::PhotoNotificationDelegate photo_;
  win::ShortcutNotificationDelegate shortcuts_;
  notify::CloudDataDelegate signatures_, own_templates_, common_templates_;
};

}  // namespace ui
