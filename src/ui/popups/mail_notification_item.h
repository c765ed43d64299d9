#pragma once

#include <functional>

#include "entity/mail_meta.h"
#include "ui/framework/label.h"

namespace ui {

// A row of the MailNotificationWindow: one mail, or the number of mails.
class MailNotificationItem final : public ButtonBox {
 public:
  enum Action { kMarkRead, kDelete };

  // When the row is in its list.
  void SetMail(const entity::MailMeta& mail, std::function<void(Action)> act);
  void SetMailCount(size_t count);

 private:
  void DoInit() override;
  Label* GetLabel(std::string_view name) const { return static_cast<Label*>(FindSubControl(name)); }
  bool ShowButtons(bool shown);
};

}  // namespace ui
