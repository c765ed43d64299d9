/*
 * Carries the user's place in the client over a restart as one JSON value on the command line.
 * Take collects it from the main window, or from this process's own command line when there is no
 * window; AddTo writes it for the next process, and Read parses it there. Mail keys travel as
 * pairs of numbers, account first, so ToJson and ReadMailKey have to keep the same order.
 */
#include "ui/base/resume_point.h"

#include "shared/json.h"
#include "ui/base/main_window_base.h"

namespace ui {
namespace {

using shared::Json;

constexpr char kSwitch[] = "resume";

Json ToJson(const entity::MailKey& mail) {
  return Json::Array{mail.account_id, mail.mail_id};
}

// A value that does not read as exactly two integers gives the default key, and the rest of the
// point is still used.
entity::MailKey ReadMailKey(const Json& value) {
  std::vector<int64_t> ids;
  if (!value.Read(&ids) || ids.size() != 2) return {};
  return {ids[0], ids[1]};
}

}  // namespace

ResumePoint ResumePoint::Take(const std::vector<entity::MailKey>& drafts) {
  MainWindowBase* const window = GetMainWindow();
  // A start that only moves or tidies the data hands on what it was given.
  ResumePoint point = window ? ResumePoint() : Read(platform::CommandLine::ForProcess());
  // Appended, not assigned: without a window, the drafts from the command line stay in front of
  // the new ones.
  point.drafts.insert(point.drafts.end(), drafts.begin(), drafts.end());
  if (!window) return point;
  // On a tab outside this list, such as kTabCloud, `tab` keeps its 0, which is kTabNone.
  for (const MainTab tab : {kTabMail, kTabContacts, kTabSettings, kTabCalendar}) {
    if (window->IsCurrentTab(tab)) point.tab = tab;
  }
  const entity::Mailbox mailbox = window->GetCurrentMailbox();
  const entity::MailMetaPtr mail = window->GetMailPage() ? window->GetMailPage()->GetShownMail() : nullptr;
  point.mailbox = mailbox.Id;
  // The key has the mailbox's account, so the LocalId of a mail from another account would name
  // the wrong mail; 0 stands for none.
  point.mail = {mailbox.account_id, mail && mail->account_id == mailbox.account_id ? mail->LocalId : 0};
  return point;
}

ResumePoint ResumePoint::Read(const platform::CommandLine& line) {
  const Json root = shared::JsonRead(line.Value(kSwitch));
  ResumePoint point;
  root.Get("tab", &point.tab);
  // Only 1 to 4 pass: a 5 (kTabCloud) or a -1 becomes kTabNone.
  if (point.tab < kTabMail || point.tab > kTabCalendar) point.tab = kTabNone;
  root.Get("mailbox", &point.mailbox);
  if (const Json* const mail = root.Find("mail")) point.mail = ReadMailKey(*mail);
  const Json* const drafts = root.Find("drafts");
  if (!drafts) return point;
  for (const Json& draft : drafts->items()) point.drafts.push_back(ReadMailKey(draft));
  return point;
}

void ResumePoint::AddTo(platform::CommandLine* line) const {
  Json root = Json::MakeObject();
  root.Set("tab", tab);
  root.Set("mailbox", mailbox);
  root.Set("mail", ToJson(mail));
  Json::Array keys;
  for (const entity::MailKey& draft : drafts) keys.push_back(ToJson(draft));
  root.Set("drafts", std::move(keys));
  line->Append(kSwitch, shared::JsonWrite(root));
}

}  // namespace ui
