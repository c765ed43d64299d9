/*
 * Shows a small window while the databases are compacted on the database thread. InitWindow starts
 * the work at once, OnOptimized shows the result, and after a failure btn_ok runs Optimization
 * again. When the window goes it interrupts the work and then has closed_ run on the main thread;
 * for a start that only compacts, this is the relaunch of the client.
 */
#include "ui/maintenance/storage_optimization_window.h"

#include "shared/thread_manager.h"
#include "storage/app/vacuum.h"
#include "ui/base/quit.h"
#include "ui/framework/label.h"
#include "ui/skin/ui_resources.h"

namespace ui {

StorageOptimizationWindow::StorageOptimizationWindow(std::function<void()> closed, int kind, std::string value)
    : DialogWindow(kName, "settings", "storage_optimization_window.xml"),
      closed_(std::move(closed)),
      kind_(kind),
      value_(std::move(value)) {}

void StorageOptimizationWindow::InitWindow() {
  SetTextId("STRID_DB_OPTIMIZATION_TITLE");
  Optimization();
}

void StorageOptimizationWindow::Optimization() {
  FindControl<Label>("lab_text")->SetTextId("STRID_DB_OPTIMIZATION_DOING");
  FindControl("icon_before_content")->SetBkImage("../public/animation/flower_loading.gif");
  FindControl("btn_ok")->SetVisible(false);
  // btn_cancel needs only its text back: a retry follows a failure, which left it visible.
  FindControl<Button>("btn_cancel")->SetTextId("STRID_CANCEL");
  // The task gets copies of kind_ and value_, so it reads nothing from the window, which may close
  // in the meantime.
  shared::PostTaskForResult(
      shared::QX_DB, [kind = kind_, value = value_] { return storage::VacuumAsRequested(kind, value); },
      ToWeakCallback([this](bool done) { OnOptimized(done); }));
}

void StorageOptimizationWindow::OnOptimized(bool done) {
  FindControl<Label>("lab_text")->SetTextId(done ? "STRID_DB_OPTIMIZATION_SUCCESS" : "STRID_DB_OPTIMIZATION_FAILED");
  FindControl("icon_before_content")->SetBkImage(done ? "../public/icon/success.svg" : "../public/icon/failure.svg");
  failed_ = !done;
  auto* const button = FindControl<Button>("btn_ok");
  button->SetTextId(done ? "STRID_OK" : "STRID_RETRY");
  button->SetVisible(true);
  button->SetFocus();
  // After success btn_ok alone remains; after a failure the user can retry or close.
  FindControl("btn_cancel")->SetVisible(!done);
  FindControl<Button>("btn_cancel")->SetTextId("STRID_CLOSE");
}

void StorageOptimizationWindow::OnClick(const std::string& name) {
  if (name == "btn_ok" && failed_) return Optimization();
  if (name == "btn_ok" || name == "btn_cancel") Close(1);
}

void StorageOptimizationWindow::OnFinalMessage() {
  constexpr int64_t kDelayMs = 100;
  storage::InterruptVacuum();  // else it would hold up the end of the client
  // The delay lets the window finish going away before the callback runs.
  if (closed_) shared::PostDelayedTask(shared::QX_MAIN, closed_, kDelayMs);
  DialogWindow::OnFinalMessage();
}

void ShowStorageOptimizationWindow(std::function<void()> closed, int kind, const std::string& value) {
  // A second call while the window is open starts nothing, and its callback, kind and value are
  // dropped.
  if (DialogWindow::ActivateOpen(StorageOptimizationWindow::kName)) return;
  auto* const window = new StorageOptimizationWindow(std::move(closed), kind, value);
  if (!window->CreateOver(0)) return;
  window->CenterWindow();
  window->ShowWindow();
}

void ShowStorageOptimization(const storage::RelocationInfo& info, int kind, const std::string& value) {
  qx::ApplyDisplayScale(info.custom_dpi);
  qx::SelectSkin(info.skin);
  if (!qx::InitUIResources()) return ReLaunchApp();
  ShowStorageOptimizationWindow(ReLaunchApp, kind, value);
}

}  // namespace ui
