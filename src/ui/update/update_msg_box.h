#pragma once

#include <string>

#include "ui/toast/corner_popup.h"

namespace ui {

// In the corner, until it is answered: offers a version that was found without a question, or says that one is
// installed.
class UpdateMsgBox final : public CornerPopup {
 public:
  static constexpr char kName[] = "UpdateMsgBox";

  explicit UpdateMsgBox(std::string introduction);
  void SetOfferMode() { offer_mode_ = true; }  // before it is shown
  void ShowBox();

  std::string GetWindowClassName() const override { return kName; }
  std::string GetSkinFolder() const override { return "update"; }
  std::string GetSkinFile() const override { return "update_msgbox_content.xml"; }

 private:
  void InitWindow() override;
  bool IsLasting() const override { return true; }
  void OnClick(const std::string& name);

  const std::string introduction_;
  bool offer_mode_ = false;
};

enum UpdateBoxKind {
  kUpdateOffered = 1,
  kUpdateInstalled = 2,         // by itself
  kUpdateInstalledAsWished = 4  // the user has read the news before
};
// In place of an open one. `introduction`: what the version brings; "" says nothing of it.
void ShowUpdateMsgBox(int kind, const std::string& introduction);
void CloseUpdateMsgBox();  // nobody has answered it

}  // namespace ui
