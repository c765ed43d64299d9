#pragma once

#include <memory>
#include <string>
#include <vector>

#include "model/cache/mail_qun_cache.h"
#include "model/notify/delegates.h"
#include "ui/framework/box.h"
#include "ui/mail_qun/qun_util.h"

namespace ui {

class PhotoHelper;

// One group, at the right of the contacts tab: its name, its way to join and its members, and what can be done to them.
class MailQunPage final : public VBox {
 public:
  MailQunPage();
  ~MailQunPage() override;

  void Show(const std::string& address);  // "": the same again
  const std::string& GetAddress() const { return address_; }

 private:
  void DoInit() override;
  void Load();
  void LoadMembers();
  void ShowRows(const cache::MailQunEntity::Members& members);
  bool OnClick(const std::string& name);
  void OnMemberMenu(const std::string& command, const entity::QunMember& member);
  void ChangePhoto();
  void FitWidth();

  void DropQun();
  void LeaveQun();
  void LeaveNext(const std::string& address);
  void SetAuth(bool auth);
  void Transfer(const entity::QunMember& member);
  void DidTransfer(const shared::ErrorPtr& error, const entity::QunMember& member);
  void RemoveMember(const entity::QunMember& member);
  void Invite(const entity::QunMember& member);
  qx::DoneCallback ShowOutcome();  // of an operation: success, or what has failed
  void ShowError(const shared::ErrorPtr& error);

  WindowId GetOwner() const { return GetWindow()->GetHandle(); }
  template <class T = Control>
  T* Find(const char* name) const {
    return static_cast<T*>(FindSubControl(name));
  }

  std::string address_;
  std::shared_ptr<const entity::QunProfile> profile_;  // null: the group is gone
  bool owns_ = false;
  std::string shown_address_;          // whose members have their rows
  std::vector<std::string> to_leave_;  // addresses of the user
  std::unique_ptr<PhotoHelper> photo_;
  QunWait wait_;
  notify::MailQunNotificationDelegate quns_;
};

}  // namespace ui
