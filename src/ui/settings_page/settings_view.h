#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "engine/pages/js_module.h"
#include "shared/filter_rule.h"
#include "ui/base/tab_pages.h"
#include "ui/webview/cef_web_view.h"

namespace ui {

class DeleteAccountMsgBox;
class SettingsViewController;

// The settings page in its browser, and the windows that it opens. UI thread.
//
//   settings_view.cpp            the page
//   settings_view_accounts.cpp   windows for one account, and how accounts are removed
class SettingsView final : public CefWebView {
 public:
  SettingsView();
  ~SettingsView() override;

  void Start(const PageViewParams& params);                                    // once, in its window
  SettingsViewController* GetController() const { return controller_.get(); }  // null before Start

  // The answer is one of MsgBox::Result. An empty text id gives no such button.
  void ShowConfirm(const std::string& subject_id, const std::string& yes_id, const std::string& no_id,
                   const std::string& cancel_id, std::function<void(int answer)> answered);
  void OpenRuleWindow(int64_t account, int index, const shared::filter::Rule& rule,
                      std::function<void(int index, const shared::filter::Rule& rule)> saved);

  void AddAccount();
  void EnableEmail(const std::string& address);  // that only the cloud account knows here
  void ReverifyAccount(int64_t account, const qx::JsQueryPtr& query);
  // `cloud`: the address is one of the cloud account. `remove`: it goes from there, too.
  void RemoveAccount(int64_t account, bool cloud, bool remove);
  void RemoveCloudAddress(const std::string& address);

 private:
  using AfterRemoval = std::function<void()>;
  void ConfirmRemoveAccount(int64_t account, bool delete_data, const AfterRemoval& after);
  void RemoveAccountNow(int64_t account, bool delete_data, const AfterRemoval& after);
  void DropRelatedAddress(const std::string& address, bool delete_deactivated_data);

  std::shared_ptr<SettingsViewController> controller_;
};

}  // namespace ui
