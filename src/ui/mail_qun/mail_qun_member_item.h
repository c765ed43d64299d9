#pragma once

#include <functional>
#include <memory>

#include "entity/contact.h"
#include "ui/framework/box.h"
#include "ui/mail_qun/qun_util.h"

namespace ui {

class PhotoHelper;

// What of a member's row the user sees, beside the member.
struct QunMemberRole {
  bool is_owner = false, is_self = false;
  bool manages = false;  // the user may change the group
  bool operator==(const QunMemberRole&) const = default;
};

// A member of a group. Its tools show under the pointer and with the focus; Enter writes to him.
class MailQunMemberItem final : public HBox {
 public:
  using MenuCallback = std::function<void(const std::string& command, const entity::QunMember& member)>;

  MailQunMemberItem(entity::QunMember member, QunMemberRole role, MenuCallback chosen);
  ~MailQunMemberItem() override;
  const entity::QunMember& GetMember() const { return member_; }
  bool Shows(const entity::QunMember& member, const QunMemberRole& role) const;
  bool HasFocus() const;  // or what is in it
  void ShowMoreMenu();

  void HandleMessage(const EventArgs& args) override;
  FocusRing GetFocusRing() const override { return FocusRing::kButton; }

 private:
  void DoInit() override;
  bool IsTabStop() const override { return !renaming_; }
  bool OnClick(const std::string& name);
  void UpdateTools();
  void FitWidth();
  void Rename(bool on);
  void SaveName();
  void DidSaveName(const shared::ErrorPtr& error);
  void Invite();
  void ShowError(const shared::ErrorPtr& error);
  void Move(int way);  // the focus, among the rows
  template <class T = Control>
  T* Find(const char* name) const {
    return static_cast<T*>(FindSubControl(name));
  }

  const entity::QunMember member_;
  const QunMemberRole role_;
  const MenuCallback chosen_;
  std::unique_ptr<PhotoHelper> photo_;
  bool renaming_ = false, menu_open_ = false;
  QunWait wait_;
};

void CopyNamedAddress(Window* window, const std::string& name, const std::string& address);  // and says so

}  // namespace ui
