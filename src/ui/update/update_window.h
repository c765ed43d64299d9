#pragma once

#include <string>

#include "engine/update/quorvane_updater.h"
#include "ui/base/dialog_window.h"

namespace ui {

// The user asks for a new version: it checks, shows what there is, and follows the way to the installed version.
// Closing it stops nothing but an offer.
class UpdateWindow final : public DialogWindow, private updater::QuorvaneUpdater::Observer {
 public:
  static constexpr char kName[] = "UpdateWindow";

  UpdateWindow();
  ~UpdateWindow() override;

 private:
  enum Page { kCheck, kNewest, kIntroduce, kDownload, kInstall, kSuccess, kCheckFail, kFail, kPageCount };

  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnActivate(bool active) override;

  void OnStateChanged(int state, int error) override;
  void OnProductInfo(const updater::QuorvaneUpdater::ProductInfo& info) override;
  void OnDownloadProgress(int percent) override;

  void Check();
  void Offer();
  void StartUpdate();
  void ShowError(int state, int error);
  void ShowPage(Page page);
  void FocusButton();

  Page page_ = kCheck;
  bool retries_ = false;  // he has agreed before: what is found is installed
  bool waiting_ = false;  // the updater waits for this window
};

void ShowUpdateWindow();  // or brings it to the front
void CloseUpdateWindow();
bool IsUpdateWindowAtWork();  // else nobody sees how the update goes on

}  // namespace ui
