#pragma once

#include <memory>
#include <string>

#include "engine/cloud/qun_service.h"
#include "ui/base/form_window.h"

namespace ui {

class PhotoHelper;
class RichEdit;

// Brings others into a group: by mail, or by a link that the user gives them himself. Also what follows when a group
// was made.
class CreateQunSuccessWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "CreateQunSuccessWindow";

  CreateQunSuccessWindow(std::string address, bool adds_members);

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void DidGetLink(const shared::ErrorPtr& error, const std::string& link);
  void CopyLink();

  const std::string address_;
  const bool adds_members_;
  std::string link_;
};

// The name and the portrait of the user's own group.
class QunProfileWindow final : public FormWindow {
 public:
  static constexpr char kName[] = "QunProfileWindow";

  explicit QunProfileWindow(std::string address);
  ~QunProfileWindow() override;

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void UpdateButton();
  void ShowFault(const std::string& text);
  void Save();
  void SaveName(const std::string& avatar);
  void DidSave(const shared::ErrorPtr& error);
  void SetBusy(bool busy);

  const std::string address_;
  std::string old_name_, avatar_file_;
  std::unique_ptr<PhotoHelper> photo_;
  RichEdit* name_ = nullptr;
};

void ShowCreateQunSuccessWindow(WindowId owner, const std::string& address, bool adds_members);
void ShowQunProfileWindow(WindowId owner, const std::string& address);

}  // namespace ui
