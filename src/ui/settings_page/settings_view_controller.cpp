/*
 * Fills the settings page and keeps it in step with changes made elsewhere. LoadPage puts the HTML
 * into the browser, the page reports through OnWebReady, and InitWebuiData then sends it one large
 * "init" document. After that, observers set in BindNotifications push small updates, or call
 * SelectAccount for a complete refill when the set of accounts changes. Scripts go out under the
 * page's ready key, which each load resets. A lost renderer leads back to LoadPage, either after a
 * pause or when the page is next entered.
 */
#include "ui/settings_page/settings_view_controller.h"

#include <set>

#include "engine/pages/default_mail_client.h"
#include "engine/pages/js_ui_module.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/cache/photo_cache.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/scheme_url.h"
#include "shared/url_text.h"
#include "ui/base/html_loader.h"
#include "ui/settings_page/settings_document.h"
#include "ui/settings_page/settings_view.h"
#include "ui/utils/photo_helper.h"
#include "ui/utils/signature_text.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

using shared::Json;

std::string GetPhotoUrl(const std::string& path) {
  // A path whose file no longer exists gives "", the same as no photo, instead of an address that
  // cannot be loaded.
  return !path.empty() && platform::PathExists(path) ? qx::MakeImageCacheUrl(path) : "";
}

}  // namespace

SettingsViewController::SettingsViewController(SettingsView* view)
    : WebViewController(view),
      requests_(MakeRequests()),
      signatures_(notify::NotificationCenter::GetInstance()->signatures()),
      own_templates_(notify::NotificationCenter::GetInstance()->mail_templates(0)),
      common_templates_(notify::NotificationCenter::GetInstance()->mail_templates(1)) {
  // The locker is given this object itself, so the destructor has to take it out again.
  qx::AppLocker::GetInstance()->AddObserver(this);
}

SettingsViewController::~SettingsViewController() {
  qx::AppLocker::GetInstance()->RemoveObserver(this);
}

void SettingsViewController::RegisterEventHandler(qx::JsUIModule* module) {
  module->SetSettingEventCallback(ToWeakCallback(
      [this](const std::string& request, const qx::JsQueryPtr& query) { SettingEventHandler(request, query); }));
}

// Filling the page.

void SettingsViewController::InitController() {
  BindNotifications();
  // Set before the first load, so that a renderer lost during that load is noticed, too.
  view()->GetHandlerHub()->SetRenderCrashCallback(ToWeakCallback([this] { OnRenderCrash(); }));
  LoadPage();
}

void SettingsViewController::LoadPage() {
  const std::string html = HtmlLoader::GetInstance()->GetSettingsPage();
  // Leaves before the reset, so a failed read does not touch the page that is there.
  if (html.empty()) {
    LOG(WARNING) << "InitController: Load viewer html failed";
    return;
  }
  // Comes before the new HTML: the old page's readiness must not count for the new one, which has
  // to report for itself.
  ResetWebReady();
  view()->LoadString(html, qx::GetSettingsPageUrl());
}

// All pages share a renderer, so a mail can take this one with it. A hidden page comes back when it is entered.
void SettingsViewController::OnRenderCrash() {
  constexpr int64_t kPauseMs = 1000;
  LOG(WARNING) << "The settings page has lost its renderer";
  qx::ShortcutManager::GetInstance()->SetEditing(0);  // the page cannot say any more that it is not recording
  ResetWebReady();
  reload_timer_.Start(kPauseMs, [this] {
    // Both are tested after the pause, because in that second the page may have been hidden, or
    // loaded again by SelectAccount.
    if (view()->IsVisible() && view()->IsBrowserLost()) LoadPage();
  });
}

void SettingsViewController::OnWebReady(const std::string& params) {
  // The base class takes in the report first; the question in the next line depends on it.
  WebViewControllerBase::OnWebReady(params);
  if (IsWebReady(kDefaultWebReadyKey)) InitWebuiData();
}

// The page is filled once for all that ask for it in one go. One that is not ready is filled when it is.
void SettingsViewController::SelectAccount(int64_t account) {
  // Zero keeps an earlier choice. If SelectAccount(7) is followed by SelectAccount(0) from a
  // notification before the timer fires, the document still names 7.
  if (account != 0) selected_account_ = account;
  // Nothing is filled here: the load ends in OnWebReady, which does it.
  if (view()->IsBrowserLost()) return LoadPage();
  if (IsWebReady(kDefaultWebReadyKey)) init_timer_.Start(0, [this] { InitWebuiData(); });
}

void SettingsViewController::InitWebuiData() {
  // When the page has just become ready, a refill may still be waiting; this one covers it.
  init_timer_.Stop();
  qx::ShortcutManager::GetInstance()->RefreshRegistrations();
  Json document = BuildInitDocument();
  document.Set("classification", BuildClassification());
  // Taking the choice also clears it, so it is named in one document only and a later refill does
  // not jump back to that account.
  if (selected_account_ != 0) document.Set("selectedAccountId", std::exchange(selected_account_, 0));
  document.Set("unavailable", GetUnavailable());
  Push("init", document);
  // These two follow "init" because what they push, or cause to be pushed, adds to a page that is
  // already filled.
  CheckAccountPath();
  RequestPhotos();
}

std::string SettingsViewController::BuildClassification() {
  Json lists = Json::MakeObject();
  // Emptied first, so that accounts which have gone leave no rules behind. The rules are then kept
  // in the order in which the page gets them, since the page names a rule by its place. Only the
  // copy for the page has folder names instead of ids.
  rules_.clear();
  for (const int64_t account : cache::GetAccountIds()) {
    rules_[account] = qx::FilterManager::GetInstance()->GetRules(account);
    lists.Set(std::to_string(account), shared::filter::RulesToJson(TransMailboxIdToName(account, rules_[account])));
  }
  // Returns JSON as text, so the init document holds a string here and not an object.
  return shared::JsonWrite(lists);
}

// Each account has a folder of its own below it. "": they lie in several places.
void SettingsViewController::CheckAccountPath() {
  std::set<std::string> places;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    // Paths are cleaned first, so that two spellings of one folder count once. Accounts in
    // D:/Mail/a and D:/Mail/b leave one place, their common parent, which is sent. A third in
    // E:/Mail makes two places and gives "", as does having no account.
    places.insert(platform::FolderOf(platform::CleanPath(account->meta.data_path)));
  }
  Push("setRelocationPath", Json::Object{{"path", places.size() == 1 ? *places.begin() : ""}});
}

void SettingsViewController::RequestPhotos() const {
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  // Nothing is returned here: photos come back through the observers in photo_, which push them to
  // the page.
  if (cloud->HasAnyBinding()) cache::GetPhotoCache()->EnsureCloudPhoto(cloud->GetAvatarUrl());
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    cache::GetPhotoCache()->RequestContactPhoto(account->config.GetUserName());
  }
}

void SettingsViewController::GotoLabel(const std::string& label) {
  // The label is turned into JSON text, so that quotes in it cannot break the script.
  ExecuteScript(WebUICall("gotoLabel", JsonText(label)), kDefaultWebReadyKey);
}

// What it hears.

void SettingsViewController::BindNotifications() {
  // Passes 0, so an account chosen shortly before is still selected by the refill.
  const auto refill = [this](const entity::AccountMeta&) { SelectAccount(0); };
  account_.OnAccountAdded = account_.OnAccountImported = account_.OnAccountRemoved = refill;
  account_.OnAccountVerified = [this](const entity::AccountMeta& account) { PushAccountAuthStatus(account.id, true); };
  account_.OnAccountLoginFailed = [this](const entity::AccountMeta& account) {
    PushAccountAuthStatus(account.id, false);
  };
  classification_.OnClassificationChanged = [this](int64_t account) { OnRulesChanged(account); };

  const auto reload_cloud = [this] {
    // Sent without a picture first. RequestPhotos below asks for it, and OnImageReady sends the
    // profile again once the file is there.
    PushCloudProfile("");
    PushAllAccounts();
    RequestPhotos();
  };
  cloud_.OnCloudDataChanged = reload_cloud;
  cloud_.OnCloudLoginChanged = [reload_cloud](bool) { reload_cloud(); };
  cloud_.OnCloudBindingsChanged = reload_cloud;
  cloud_.OnAccountNameChanged = [this](int64_t) { PushAllAccounts(); };
  cloud_.OnAccountTemplatesChanged = [this](int64_t account) { PushAccountTemplate(account); };
  cloud_.OnAccountSignatureChanged = [this](int64_t account) { DidModifySignature(account); };

  photo_.OnImageReady = [this](const std::string& url, const std::string& path) {
    // Other images are reported here, too, and so may be one for an avatar that has since changed;
    // only the present address counts.
    if (!path.empty() && url == cache::GetAppCloudCache()->GetAvatarUrl()) PushCloudProfile(GetPhotoUrl(path));
  };
  HearPhotos(&photo_, [this](const std::string& address, const std::string& path) { DoResetMailPhoto(address, path); });

  shortcuts_.OnCloudHotkeys = [this] { Push("updateShortcutSettings", BuildShortcutSettings()); };
  signatures_.SetChanged([this] { ResetAllSignatures(); });
  for (auto* templates : {&own_templates_, &common_templates_}) templates->SetChanged([this] { PushMailTemplates(); });
}

void SettingsViewController::Push(const char* name, const Json& argument) {
  // The whole argument travels as one JSON value, so each page function called this way takes a
  // single parameter.
  ExecuteScript(WebUICall(name, shared::JsonWrite(argument)), kDefaultWebReadyKey);
}

void SettingsViewController::PushAllAccounts() {
  Push("updateAllAccounts", SerializeAllAccountConfigs());
}

void SettingsViewController::PushCloudProfile(const std::string& avatar_url) {
  Push("updateCloudProfile", BuildCloudProfile(avatar_url));
}

void SettingsViewController::PushAccountAuthStatus(int64_t account, bool verified) {
  Push("setAccountAuthStatus", Json::Object{{"accountId", account}, {"verified", verified}});
}

void SettingsViewController::PushAccountTemplate(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return;
  Push("resetAccountTemplate", Json::Object{{"accountId", account},
                                            {"writeTempId", config->WriteTemplate},
                                            {"replyTempId", config->ReplyTemplate},
                                            {"forwardTempId", config->ForwardTemplate}});
}

void SettingsViewController::PushMailTemplates() {
  // The list goes first, so that the page knows the templates before it is told which of them each
  // account uses.
  Push("updateMailTemplates", Json::Object{{"mailTemplates", BuildMailTemplates()}});
  for (const int64_t account : cache::GetAccountIds()) PushAccountTemplate(account);
}

void SettingsViewController::PushAccountCalendars() {
  Push("updateAccountCalendars", BuildAccountCalendars());
}

void SettingsViewController::PushAccountCalendarLoading(int64_t account) {
  Push("setAccountCalendarLoading", Json::Object{{"accountId", account}});
}

void SettingsViewController::PushDefaultClientEnabled() {
  // Asked anew at each push and not kept, as the setting can change outside the program.
  Push("setDefaultClientEnabled", Json::Object{{"enabled", qx::IsDefaultMailClient()}});
}

void SettingsViewController::DidModifySignature(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return;
  // An id whose signature is not in the cache gives null; the page then hears that none is in use,
  // with empty content.
  const auto signature = cache::GetSignatureCache()->GetItem(config->SignatureInfo);
  Push("resetSignature",
       Json::Object{{"accountId", account},
                    {"useSignature", signature != nullptr},
                    {"content", signature ? shared::PercentEncode(FillSignature(signature->content)) : ""}});
}

void SettingsViewController::ResetAllSignatures() {
  // The observer does not say which signature changed, so every account is sent its own again.
  for (const int64_t account : cache::GetAccountIds()) DidModifySignature(account);
}

void SettingsViewController::DoResetMailPhoto(const std::string& address, const std::string& path) {
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    // Does not stop at the first match: several accounts may share a user name, and each has its
    // own entry on the page. Upper and lower case count as equal.
    if (!platform::EqualsIgnoringCase(account->config.GetUserName(), address)) continue;
    Push("resetMailPhoto",
         Json::Object{{"accountId", account->meta.id}, {"email", address}, {"url", GetPhotoUrl(path)}});
  }
}

void SettingsViewController::OnAppLockEnabled() {
  Push("updateSafeLockStatus", Json::Object{{"safeLock", true}});
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  // Written only if not yet set, so switching the lock on again does not store it again.
  if (!locker->GetLockGuidingBubbled()) locker->SetLockGuidingBubbled(true);
}

void SettingsViewController::OnAppLockDisabled() {
  Push("updateSafeLockStatus", Json::Object{{"safeLock", false}});
}

}  // namespace ui
