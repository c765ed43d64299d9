#include "ui/mail_write_window/netdisk_clean_window.h"

#include <algorithm>

#include "model/cache/accounts.h"
#include "protocol/channel/pu_io_dispatcher.h"
#include "protocol/rorav/core.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/mail_write_window/netdisk_clean_item.h"
#include "ui/toast/toast_window.h"

namespace ui {

void NetdiskCleanWindow::InitWindow() {
  list_ = FindControl<ListBox>("box_item_list");
}

void NetdiskCleanWindow::Refresh(int64_t account, int64_t total, int64_t free, FreedCallback freed) {
  account_ = account;
  freed_ = std::move(freed);
  total_ = total;
  free_ = std::max<int64_t>(free, 0);
  if (const cache::AccountMetaPtr meta = cache::GetAccountMeta(account)) {
    FindControl<Label>("lab_email")->SetText(meta->email);
  }
  UpdateSizes();
  RequestList();
}

void NetdiskCleanWindow::OnClick(const std::string& name) {
  if (name == "btn_retry") RequestList();
  if (name == "btn_close" || name == "btn_ok") Close(1);
}

bool NetdiskCleanWindow::OnKey(const platform::KeyEvent& event) {
  const int chosen = list_->GetCurSel();
  if (!event.down || event.key != platform::kKeyDelete || chosen < 0) return DialogWindow::OnKey(event);
  if (!event.repeated) static_cast<NetdiskCleanItem*>(list_->GetItemAt(chosen))->Delete();
  return true;
}

void NetdiskCleanWindow::ShowPart(const std::string& name) {
  for (const char* part : {"loading", "box_load_error", "box_item_list"}) FindControl(part)->SetVisible(part == name);
  FitToContent();
}

void NetdiskCleanWindow::RequestList() {
  ShowPart("loading");
  rorav::Core::GetInstance()->ListHugeAttachments(
      account_, ToWeakCallback([this, account = account_](const shared::ErrorPtr& error,
                                                          const std::vector<rorav::HugeAttachmentEntry>& files) {
        if (account == account_) DidList(error, files);
      }));
}

void NetdiskCleanWindow::DidList(const shared::ErrorPtr& error, std::vector<rorav::HugeAttachmentEntry> files) {
  if (error) return ShowPart("box_load_error");
  std::ranges::sort(files, {}, &rorav::HugeAttachmentEntry::expires);
  list_->RemoveAll();
  for (const rorav::HugeAttachmentEntry& file : files) {
    auto* const row = new NetdiskCleanItem;
    list_->Add(row);
    row->SetFile(file, [this, id = file.fid] { DeleteFile(id); });
  }
  ShowPart("box_item_list");
}

void NetdiskCleanWindow::DeleteFile(int64_t file) {
  FindRow(file)->SetDeleting(true);
  rorav::Core::GetInstance()->DeleteHugeAttachments(
      account_, {file},
      ToWeakCallback([this, file](const shared::ErrorPtr& error, const rorav::DeletedHugeAttachments& result) {
        DidDelete(file, error, result);
      }));
}

void NetdiskCleanWindow::DidDelete(int64_t file, const shared::ErrorPtr& error,
                                   const rorav::DeletedHugeAttachments& result) {
  NetdiskCleanItem* const row = FindRow(file);
  if (!row) return;
  if (error || std::ranges::count(result.deleted, file) == 0) {
    row->SetDeleting(false);
    const bool is_line = error && error->domain == xqp::kChannelErrorDomain;
    return ShowToast(GetHandle(), ToastWindow::kIconError, is_line ? "STRID_TOAST_NET_ERROR" : "STRID_TOAST_UNKNOWN");
  }
  free_ = std::min(total_, free_ + row->file().existing);
  if (freed_) freed_(free_);
  list_->Remove(row);
  if (list_->GetCount() == 0) return Close(1);
  UpdateSizes();
  FitToContent();
}

NetdiskCleanItem* NetdiskCleanWindow::FindRow(int64_t file) const {
  for (int i = 0; i < list_->GetCount(); ++i) {
    auto* const row = static_cast<NetdiskCleanItem*>(list_->GetItemAt(i));
    if (row->file().fid == file) return row;
  }
  return nullptr;
}

void NetdiskCleanWindow::UpdateSizes() {
  constexpr double kMegabyte = 1 << 20, kGigabyte = 1 << 30, kNearlyFull = 0.9;
  const auto free = static_cast<double>(free_), total = static_cast<double>(total_);
  FindControl<Label>("lab_netdisk_free_size")
      ->SetText("剩余 " + (free >= kGigabyte ? FormatString("%0.1fGB", free / kGigabyte)
                                             : FormatString("%0.1fMB", free / kMegabyte)));
  FindControl<Label>("lab_netdisk_size")->SetText(FormatString("共 %0.1fGB", total / kGigabyte));
  const double used = total_ > 0 ? 1 - free / total : 0;
  auto* const bar = FindControl<Progress>("bar_used");
  bar->SetValue(used * 100);
  bar->SetProgressColor(free_ == 0 ? "error" : used >= kNearlyFull ? "warning" : "sk_theme_text");
}

void ShowNetdiskCleanWindow(int64_t account, int64_t total, int64_t free, NetdiskCleanWindow::FreedCallback freed) {
  auto* window = WindowsManager::GetInstance()->FindWindow<NetdiskCleanWindow>(NetdiskCleanWindow::kName);
  if (!window) {
    MainWindowBase* const main_window = GetMainWindow();
    window = new NetdiskCleanWindow;
    if (!window->CreateOver(main_window ? main_window->GetHandle() : 0)) return;
    window->CenterWindow();
  }
  window->Refresh(account, total, free, std::move(freed));
  window->ShowWindow();
  window->ActivateWindow();
}

}  // namespace ui
