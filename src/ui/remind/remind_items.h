#pragma once

#include <cstdint>
#include <string>

#include "entity/mailbox.h"
#include "ui/framework/list_box.h"

// The rows of the MailboxRemindWindow. They are filled once they are in it.
namespace ui {

class AccountRemindItem final : public ListContainerElement {
 public:
  void SetAccount(int64_t account, const std::string& address);
  int64_t GetAccountId() const { return account_; }

 private:
  void DoInit() override;

  Label* label_ = nullptr;
  int64_t account_ = 0;
};

class MailboxRemindItem final : public Box {
 public:
  void SetMailbox(const entity::Mailbox& mailbox, bool reminds);  // one that cannot remind is off, and disabled
  void SetIndent(int depth);
  entity::Mailbox GetMailbox() const;  // with what the user chose

 private:
  void DoInit() override;

  CheckBox* check_box_ = nullptr;
  entity::Mailbox mailbox_;
};

}  // namespace ui
