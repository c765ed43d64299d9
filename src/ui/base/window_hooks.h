#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "platform/base/task.h"
#include "platform/window/events.h"
#include "shared/error.h"

namespace entity {
struct ContactView;
struct MailMeta;
}  // namespace entity

namespace ui {

class Box;
class MailTabPage;
class WindowEx;
struct MigrationRequest;
struct PageViewParams;

using ContactWindowCallback = std::function<void(const entity::ContactView& contact)>;  // once it has been stored

// Settings that their owner keeps in memory; see main_window/global_settings.h.
struct SettingsGroup {
  std::function<void()> load;
  std::function<platform::Task()> make_saver;  // the task is for QX_DB, and writes the values of now
};

// What one family of windows asks of another. Each family fills its lines at the start. An empty hook never pretends:
// the control that would call it is hidden or disabled, or the request fails. UI thread.
struct WindowHooks {
  // Windows that stand above those which open them. Always there (application/connect_windows.cpp).
  std::function<void(const entity::ContactView& contact, bool as_view, ContactWindowCallback done)> show_contact;
  std::function<void(platform::WindowId parent, int64_t account, const std::string& name, const std::string& address)>
      show_contact_card;
  std::function<void(const std::string& name, const std::set<std::string>& addresses)> show_correspondences;
  std::function<bool(const std::string& mailto)> write_mail_to_link;
  std::function<void()> make_main_window;                                 // hidden, unless there is one
  std::function<void(const std::string& folder)> import_earlier_product;  // for the load window, which is open

  // The pages of the main window's tabs (base/tab_pages.h), made with `new`; never null.
  std::function<MailTabPage*()> make_mail_page;

  // For a file of events or contacts that the user opens; `otherwise` runs when it is none.
  std::function<void(int64_t account, const std::string& path, std::function<void(int64_t account)> otherwise)>
      open_data_file;

  // Reading. A window that is made with `new` and not yet created; see ShowMailTranslationWindow.
  std::function<WindowEx*(const std::shared_ptr<const entity::MailMeta>& mail, bool external)>
      make_mail_translation_window;

  // Writing.
  // The picture of the code that a webmail server wants typed before it sends.
  std::function<void(int64_t account, std::function<void(const shared::ErrorPtr&, const std::string& picture)> loaded)>
      load_verify_code_image;

  // Login and accounts.
  // The login window, modal. `done` hears the address once it is there; "": there is none.
  std::function<void(platform::WindowId owner, std::function<void(bool added, const std::string& address)> done)>
      add_account;
  // `found` may be empty; it gets the addresses that belong to the cloud account.
  std::function<void(platform::WindowId owner, std::function<void(const std::vector<std::string>&)> found)>
      show_cloud_login_window;
  std::function<std::shared_ptr<void>(Box* logo_box)> attach_logo_box;  // the main window keeps the result
  std::function<void()> continue_with_cloud_login;                      // in the open "LoginWindow"
  std::function<void(const std::vector<std::string>& removed)> check_cloud_emails;
  std::function<void(const std::string& address)> report_new_user;
  std::function<void()> request_vip_status;

  // Contacts.
  std::function<void()> sync_cloud_contacts;  // nothing while the cloud account is logged out

  // Updates and migration.
  std::function<void(MigrationRequest request)> start_migration;  // see application/startup_window.h
  std::function<void(platform::WindowId owner, const shared::ErrorPtr& error)> show_migrate_result;
  std::function<bool()> is_updating;
  std::function<bool()> can_install_updates;
  std::function<void(int kind, const std::string& product_text)> show_update_box;  // in place of an open one
  std::function<void()> close_update_window;
};

WindowHooks& GetWindowHooks();

}  // namespace ui
