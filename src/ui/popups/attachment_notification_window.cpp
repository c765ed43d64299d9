/*
 * Shows a corner popup with a row for each attachment reported to it and acts on the buttons in
 * those rows. The two Add methods put a row into list_ through DoAddItem, and a click in a row
 * comes back to OnClick, which posts the file work to a worker pool or looks up the mail on QX_DB,
 * and then drops the row. A repeating check in close_check_ closes the window when it is visible
 * and the mouse is elsewhere.
 */
#include "ui/popups/attachment_notification_window.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "shared/win.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/list_box.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/popups/attachment_saved_item.h"

namespace ui {
namespace {

constexpr int kRowsInView = 3;
constexpr int64_t kStayMs = 10'000;

entity::MailMetaPtr ReadMail(const entity::MailKey& key) {
  entity::MailMetaPtr mail;
  storage::MailMetaProvider* const mails = storage::GetMailMetaProvider(key.account_id);
  if (!mails || !mails->GetMailMeta(key.mail_id, &mail)) LOG(ERROR) << "Get mail meta failed.";
  return mail;
}

// The lookup runs on QX_DB and the reply opens the window; a failed lookup gives a null mail and
// opens nothing, though the row that asked is removed either way.
void OpenMailReadWindow(const entity::MailKey& key) {
  shared::PostTaskForResult(
      shared::QX_DB, [key] { return ReadMail(key); },
      [](const entity::MailMetaPtr& mail) {
        if (mail) ShowMailReadWindow(mail, false, false);
      });
}

}  // namespace

AttachmentNotificationWindow::AttachmentNotificationWindow() {
  SetWindowId(kClassName);
}

void AttachmentNotificationWindow::InitWindow() {
  list_ = FindControl<ListBox>("box_item_list");
}

void AttachmentNotificationWindow::AddSavedItem(const std::string& path) {
  DoAddItem({.path = path});
}

void AttachmentNotificationWindow::AddFailedItem(int64_t account, int64_t mail, int64_t attachment,
                                                 const std::string& path) {
  DoAddItem({.path = path, .saved = false, .mail = {account, mail}, .attachment = attachment});
}

void AttachmentNotificationWindow::DoAddItem(const SavedAttachment& attachment) {
  auto* const item = new AttachmentSavedItem;
  list_->AddAt(item, 0);
  // FitToItems measures the row at index 0, which is now this one, so it has to be filled before
  // that call.
  item->SetItem(attachment);
  item->AttachBubbledEvent(kEventClick, [this, item](const EventArgs& args) {
    OnClick(item, args.sender->GetName());
    return false;
  });
  FitToItems();
  ResetTimer();
}

void AttachmentNotificationWindow::OnClick(AttachmentSavedItem* item, const std::string& button) {
  const std::string& path = item->attachment().path;
  if (button == "btn_open_file") {
    // The lambda holds its own copy of the string, because path refers into the row, which may be
    // gone before the task runs.
    platform::WorkerPool::Post([path] { shared::win::ShellOpenFile(path); });
  } else if (button == "btn_open_filepath") {
    platform::WorkerPool::Post(
        [path] { shared::win::OpenFolderAndSelectFile(platform::FolderOf(path), {platform::NameOf(path)}); });
  } else if (button == "btn_open_mail") {
    OpenMailReadWindow(item->attachment().mail);
  } else {
    return;
  }
  RemoveItemAndSoOn(item);
}

void AttachmentNotificationWindow::RemoveItemAndSoOn(AttachmentSavedItem* item) {
  // The last row goes together with the window: FitToItems reads GetItemAt(0) and must not meet an
  // empty list.
  if (list_->GetCount() == 1) return Close(1);
  list_->Remove(item);
  FitToItems();
}

void AttachmentNotificationWindow::FitToItems() {
  // The height of the first row stands for all: with rows of 40 pixels, two give 80, and five give
  // 3 * 40 = 120.
  list_->SetFixedHeightInPixels(std::min(list_->GetCount(), kRowsInView) * list_->GetItemAt(0)->GetFixedHeight());
  MoveToCorner();
}

// What came while the client was locked has not been seen yet.
void AttachmentNotificationWindow::OnShow(bool shown) {
  if (shown) ResetTimer();
  CornerPopup::OnShow(shown);
}

void AttachmentNotificationWindow::ResetTimer() {
  // The check repeats, so a window that is hidden or under the mouse at one tick stays and is
  // looked at again ten seconds later.
  close_check_.StartRepeating(kStayMs, [this] {
    if (platform::IsVisible(GetHandle()) && !IsMouseInWindow()) Close(1);
  });
}

AttachmentNotificationWindow* ShowAttachmentNotificationWindow() {
  using Popup = AttachmentNotificationWindow;
  Popup* window = WindowsManager::GetInstance()->FindWindow<Popup>(Popup::kClassName);
  if (window) return window;
  window = new Popup;
  if (!window->CreatePopup()) return nullptr;
  window->ShowAtCorner();
  return window;
}

}  // namespace ui
