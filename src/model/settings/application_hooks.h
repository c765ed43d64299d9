#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"

namespace entity {
struct AccountMeta;
}

namespace qx {

// What the cloud tells a running client.
struct CloudPushHandlers {
  using Handler = std::function<void(const std::vector<std::string>& names)>;
  Handler deleted_emails, global_settings, account_settings;
};

// What begins and ends with the client, and has its owner elsewhere. The owners fill these before the application runs;
// order, conditions and delays are the caller's. UI thread, unless said otherwise.
struct ApplicationHooks {
  static ApplicationHooks* GetInstance() { return platform::Lazy<ApplicationHooks>::Get(); }

  // QX_MAIL, while the UI thread waits. It is also stopped after a start that failed before it.
  std::function<void(const std::string& client_id)> start_push_channel;
  std::function<void()> stop_push_channel;

  // The start-up works, in their order.
  std::function<void(CloudPushHandlers handlers)> set_cloud_push_handlers;
  std::function<void()> sync_cloud_settings;  // in a while: the cloud has told of a change, or there is one here
  std::function<void()> after_cloud_login;    // that of an earlier run
  std::function<void()> create_page_loader;
  std::function<void()> schedule_update;
  std::function<void(int64_t account)> sync_calendars;
  std::function<void()> generate_alerts, start_reminders;
  std::function<void()> sync_promotion_rules, sync_promotion_system_list;
  std::function<void()> reload_signatures;
  std::function<void(int kind)> load_mail_templates;
  std::function<void()> query_store_config;

  // Tries the stored login of an account that was activated or imported, once.
  std::function<void(const entity::AccountMeta& account)> login_or_verify;

  // Relates the address of a new account with the cloud account.
  std::function<void(const entity::AccountMeta& account)> after_add_account;

  // The import of the earlier product's data.
  std::function<bool()> is_migration_running;
  std::function<void()> quit_migration;
};

// An empty one is passed over.
template <class... Parameters, class... Arguments>
void CallHook(const std::function<void(Parameters...)>& hook, Arguments&&... arguments) {
  if (hook) hook(std::forward<Arguments>(arguments)...);
}

inline bool IsMigrationRunning() {
  const auto& is_running = ApplicationHooks::GetInstance()->is_migration_running;
  return is_running && is_running();
}

}  // namespace qx
