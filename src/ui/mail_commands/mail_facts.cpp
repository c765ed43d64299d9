/*
 * Gathers what menus need to know about a selection in one pass over its mails. MailFactsFinder
 * starts from the values for no mails and corrects them with each Add, comparing with the first
 * mail. RowFactsReader feeds it row by row in parts on the main thread, posting itself again
 * between parts, and hands the result to the callback once.
 */
#include "ui/mail_commands/mail_facts.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "shared/thread_manager.h"
#include "ui/folders/move_to_menu.h"

namespace ui {

MailFactsFinder::MailFactsFinder(bool several_mailboxes) : several_mailboxes_(several_mailboxes) {
  // Looked up once here, so that Add has only to search a map.
  if (several_mailboxes) own_ = SelectMailboxesByTypeOfAllAccounts({entity::kDrafts, entity::kOutbox});
}

void MailFactsFinder::Add(const entity::MailMetaPtr& mail) {
  if (!facts_.first) facts_.first = mail;
  const entity::MailMeta& first = *facts_.first;
  facts_.all_read &= !mail->Unread;
  facts_.any_starred |= mail->Starred;
  facts_.same_sender = facts_.same_sender && mail->account_id == first.account_id &&
                       platform::EqualsIgnoringCase(mail->Froms.mail, first.Froms.mail);
  if (!several_mailboxes_) return;
  // The facts below depend on account and mailbox alone, so a run of mails from one folder needs
  // them worked out once.
  const bool is_known = last_ && last_->account_id == mail->account_id && last_->Mailbox == mail->Mailbox;
  last_ = mail;
  if (is_known) return;
  facts_.one_account &= mail->account_id == first.account_id;
  // Two accounts may have mailboxes of the same name, so equal names count only within one
  // account.
  facts_.one_mailbox &= facts_.one_account && mail->Mailbox == first.Mailbox;
  const auto own = own_.find(mail->account_id);
  facts_.with_own |= own != own_.end() && own->second.contains(mail->Mailbox);
}

bool MailFactsFinder::IsSettled() const {
  if (several_mailboxes_) return facts_.with_own;
  // Each of these facts can change just once, away from its initial value; when all three have,
  // further mails cannot matter.
  return !facts_.all_read && facts_.any_starred && !facts_.same_sender;
}

MailFacts FindMailFacts(const entity::MailMetas& mails, bool several_mailboxes) {
  MailFactsFinder finder(several_mailboxes);
  std::ranges::for_each(mails, [&](const entity::MailMetaPtr& mail) { finder.Add(mail); });
  return finder.facts();
}

struct RowFactsReader::Question {
  std::shared_ptr<const MailModel> model;
  MailInfos rows;
  std::shared_ptr<const WholeList> whole;
  Callback callback;
  MailFactsFinder finder;
  size_t next = 0;
};

void RowFactsReader::Read(std::shared_ptr<const MailModel> model, const MailInfos& rows,
                          std::shared_ptr<const WholeList> whole, Callback callback) {
  const bool several_mailboxes = model->key().mode == MailListKey::kSearch;
  // Drops the posted part of an earlier question, whose callback then never runs.
  reading_.Cancel();
  ReadPart(std::make_shared<Question>(
      Question{std::move(model), rows, std::move(whole), std::move(callback), MailFactsFinder(several_mailboxes)}));
}

void RowFactsReader::ReadPart(const std::shared_ptr<Question>& question) {
  // Rows, not mails: 10000 rows take parts of 4000, 4000 and 2000, unless the facts are settled
  // sooner.
  constexpr size_t kPart = 4000;
  const size_t end = std::min(question->next + kPart, question->rows.size());
  for (; question->next < end && !question->finder.IsSettled(); ++question->next) {
    for (const cache::MailId& id : question->rows[question->next]->GetMailIds()) {
      // Mails that the model cannot supply are skipped, so `first` may stay null even with rows.
      if (const entity::MailMetaPtr mail = question->model->GetMeta(id)) question->finder.Add(mail);
    }
  }
  if (question->next < question->rows.size() && !question->finder.IsSettled()) {
    // The shared question carries the position and the finder on to the next part.
    shared::PostTaskToMain(reading_.ToWeakCallback([=, this] { ReadPart(question); }));
    return;
  }
  // Has to precede the callback: that may start a new Read, which a later cancel would drop.
  reading_.Cancel();
  MailFacts facts = question->finder.facts();
  if (question->whole) {
    facts.all_read = facts.all_read && !question->whole->has_unread();
    facts.any_starred = facts.any_starred || question->whole->has_starred();
    facts.same_sender = false;  // hardly, and nobody has looked
  }
  question->callback(facts);
}

}  // namespace ui
