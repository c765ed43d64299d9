/*
 * Builds the account and folder rows and carries ticks between folders and check boxes. DoInit
 * creates the child controls that the setters use, so it has to run before them.
 */
#include "ui/remind/remind_items.h"

#include "entity/remind_state.h"
#include "model/lookup/mailbox_cache_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/mailbox_names.h"

namespace ui {

void AccountRemindItem::DoInit() {
  SetClass("listitem");
  SetFixedHeight(36);
  label_ = new Label;
  Add(label_);
  label_->ApplyAttributeList(R"(width="stretch" valign="center" margin="20,0,20,0" mouse="false")");
}

void AccountRemindItem::SetAccount(int64_t account, const std::string& address) {
  account_ = account;
  label_->SetText(address);
  SetToolTipText(address);
}

void MailboxRemindItem::DoInit() {
  BuildBoxFromXmlCached(this, "mailbox_remind_window/mailbox_remind_item.xml");
  check_box_ = static_cast<CheckBox*>(FindSubControl("ckb_mailbox"));
}

void MailboxRemindItem::SetMailbox(const entity::Mailbox& mailbox, bool reminds) {
  mailbox_ = mailbox;
  check_box_->SetEnabled(cache::CanRemind(mailbox));
  // Reads the enabled state that was set just before; the order matters. A folder that cannot
  // remind stays unticked even if `reminds` is true.
  check_box_->Selected(reminds && check_box_->IsEnabled());
  check_box_->SetText(GetMailboxDisplayName(mailbox));
}

void MailboxRemindItem::SetIndent(int depth) {
  constexpr int kIndent = 20;
  // Depth 2 gives a left margin of 40.
  check_box_->SetMargin(depth * kIndent, 0, 0, 0);
}

// Puts the tick into a copy; mailbox_ keeps the state it was given.
entity::Mailbox MailboxRemindItem::GetMailbox() const {
  entity::Mailbox mailbox = mailbox_;
  mailbox.Remind = check_box_->IsSelected() ? entity::kRemindOn : entity::kRemindOff;
  return mailbox;
}

}  // namespace ui
