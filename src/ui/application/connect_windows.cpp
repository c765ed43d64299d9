/*
 * Fills the table of window hooks, and some hooks of the engine, with the functions that open
 * windows or start services, so that callers need to know only the hooks. ConnectWindows does the
 * general part and adds the cloud and translation hooks only where such a service exists;
 * otherwise those stay as they were. The lambdas put into the table capture nothing, so they can
 * be called long after it has returned.
 */
#include "ui/application/connect_windows.h"

#include "engine/cloud/cloud_groups.h"
#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_service.h"
#include "engine/cloud/vip_service.h"
#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/frame/login_hosts.h"
#include "engine/import/migration.h"
#include "engine/update/installation.h"
#include "model/cache/app_cloud_cache.h"
#include "protocol/rorav/core.h"
#include "protocol/services/veskel_translate.h"
#include "ui/application/data_file.h"
#include "ui/application/migrate_msg_box.h"
#include "ui/application/startup_window.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/cloud_profile/logo_box.h"
#include "ui/contacts/contact_simple_window.h"
#include "ui/contacts/contact_window.h"
#include "ui/correspondences/correspondences_window.h"
#include "ui/login_window/cloud_msgbox.h"
#include "ui/login_window/login_host_box.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/tavik_login_window.h"
#include "ui/mail_read_window/mail_translation_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/main_window/main_window.h"
#include "ui/toast/toast_window.h"
#include "ui/update/update_msg_box.h"
#include "ui/update/update_window.h"
#include "ui/utils/mail_window_util.h"
#include "ui/webview/page_hooks.h"

namespace ui {

namespace {

void ConnectCloudAccount(WindowHooks* hooks) {
  using enum cache::CloudBinding::Kind;
  hooks->show_cloud_login_window = [](WindowId owner, auto found) {
    // `found` may be empty, and of the login it gets only the addresses. It is moved into the
    // callback, which can thus outlive this call.
    ShowTavikLoginWindow(owner, kMobile, "", [found = std::move(found)](const TavikLogin& login) {
      if (found) found(login.addresses);
    });
  };
  // The caller owns the LogoBox without knowing its type; the pointer still destroys it as a
  // LogoBox when the last copy goes.
  hooks->attach_logo_box = [](Box* box) -> std::shared_ptr<void> { return std::make_shared<LogoBox>(box); };
  hooks->continue_with_cloud_login = [] {
    // Looked up at each call, since the window may have been closed; without one nothing happens.
    auto* const window = WindowsManager::GetInstance()->FindWindow<LoginWindow>(LoginWindow::kName);
    if (window) window->LogInToCloud(kMobile);
  };
  hooks->check_cloud_emails = CloudMsgbox::CheckCloudEmails;
  qx::GetReturnedRulesHook() = CloudMsgbox::TellReturnedRules;
  hooks->report_new_user = qx::CloudService::ReportNewUser;
  hooks->request_vip_status = qx::VipService::Refresh;
  hooks->sync_cloud_contacts = [] {
    // Without a cloud login the request is dropped.
    if (qx::HasCloudLogin()) qx::SyncContactService::SyncAccount(qx::kLocalBook);
  };
}

// Called when contacts could not be saved. The toast needs an owner: the active window, or else
// the main one. With neither, nothing is shown.
void TellContactsNotSaved() {
  const WindowId window = platform::GetActiveWindow();
  const WindowId owner = window ? window : GetMainWindowHWND();
  if (owner) ShowToast(owner, ToastWindow::kIconError, "STRID_CONTACT_SAVE_FAILED");
}

}  // namespace

void ConnectWindows() {
  // A reference, because a copy would leave the shared table unfilled.
  WindowHooks& hooks = GetWindowHooks();
  hooks.show_contact = ShowContactWindow;
  hooks.show_contact_card = ShowContactSimpleWindow;
  hooks.show_correspondences = ShowCorrespondencesWindow;
  hooks.open_data_file = OpenDataFile;
  hooks.write_mail_to_link = [](const std::string& mailto) { return WriteMailToLink(mailto); };
  hooks.make_main_window = GetOrCreateMainWindow;
  hooks.load_verify_code_image = [](int64_t account, auto loaded) {
    // The instance is fetched when the hook is called, not while connecting.
    rorav::Core::GetInstance()->GenerateVerifyCode(account, std::move(loaded));
  };
  hooks.import_earlier_product = ImportFromLoadWindow;
  hooks.add_account = [](platform::WindowId owner, auto done) {
    ShowLoginWindowForAddress(owner, std::move(done), "");
  };
  hooks.start_migration = [](MigrationRequest request) {
    // Path and events are separate members, so moving the one does not disturb the other,
    // whichever argument is evaluated first.
    migration::MigrationManager::GetInstance()->Start(request.path, std::move(request.events));
  };
  hooks.show_migrate_result = ShowMigrateError;
  if (HasCloudAccountService()) ConnectCloudAccount(&hooks);
  if (protocol::HasTranslationService()) {
    // The flag makes no difference here. The caller gets a bare pointer, and the hook keeps none.
    hooks.make_mail_translation_window = [](const auto& mail, bool) { return new MailTranslationWindow(mail); };
  }
  hooks.is_updating = IsUpdateWindowAtWork;
  hooks.can_install_updates = updater::CanInstallSilently;
  hooks.show_update_box = ShowUpdateMsgBox;
  hooks.close_update_window = CloseUpdateWindow;
  InstallPageHooks();
  // This hook and the next belong to the engine and are set directly, not through the table.
  qx::AskForLoginHost = AskForLoginHost;
  qx::SyncContact::SetFailureHook(TellContactsNotSaved);
}

}  // namespace ui
