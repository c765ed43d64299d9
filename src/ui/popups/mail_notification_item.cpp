#include "ui/popups/mail_notification_item.h"

#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_commands/mail_display_text.h"

namespace ui {
namespace {

// A stranger's text: no longer than could be seen, and unable to pose as the mark of a mention.
std::string MakeRowText(std::string_view foreign) {
  constexpr int kLongest = 200;
  std::string text = shared::KeepVisibleLine(shared::Utf16Prefix(foreign, kLongest));
  size_t length = 0;
  do {  // "@@我我" has a mark inside of a mark
    length = text.size();
    for (const char* mark : {"@我", "@了我", "@你", "@了你"}) ReplaceAll(mark, "", &text);
  } while (text.size() < length);
  return text;
}

}  // namespace

void MailNotificationItem::DoInit() {
  BuildBoxFromXmlCached(this, "mail_notification_window/mail_notification_item.xml");
}

void MailNotificationItem::SetMail(const entity::MailMeta& mail, std::function<void(Action)> act) {
  const std::string subject = MakeRowText(mail.Subject);
  GetLabel("from")->SetText(MakeRowText(GetMailCorrespondentText(mail)));
  GetLabel("subject")->SetText(subject.empty() ? GetStringById("STRID_MAIL_NO_SUBJECT") : subject);
  FindSubControl("box_at_me")->SetVisible(mail.IsAtMe());
  FindSubControl("box_with_subject")->SetVisible(true);

  for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {  // it is left for its own buttons, too
    AttachBubbledEvent(type, [this](const EventArgs&) { return ShowButtons(IsUnderPointer()); });
  }
  for (const Action action : {kMarkRead, kDelete}) {
    FindSubControl(action == kMarkRead ? "btn_read" : "btn_del")->AttachClick([act, action](const EventArgs&) {
      shared::PostTask(shared::QX_MAIN, [act, action] { act(action); });  // it removes this row
      return false;
    });
  }
}

void MailNotificationItem::SetMailCount(size_t count) {
  Label* const label = GetLabel("label_count");
  label->SetText(FormatString(GetStringById("STRID_NOTIFICATION_LABEL_MAILS_COUNT"), count));
  label->SetVisible(true);
}

bool MailNotificationItem::ShowButtons(bool shown) {
  for (const char* name : {"btn_read", "btn_del"}) FindSubControl(name)->SetVisible(shown);
  return true;
}

}  // namespace ui
