#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "ui/framework/weak_callback.h"
#include "ui/mail_commands/mail_model.h"
#include "ui/mail_commands/whole_list.h"

namespace ui {

// What menus and buttons have to know of several mails. UI thread.
struct MailFacts {
  entity::MailMetaPtr first;  // null: there are none
  bool all_read = true, any_starred = false;
  bool same_sender = true;  // and account
  // Where they come from several folders.
  bool one_account = true, one_mailbox = true;
  bool with_own = false;  // drafts, or mails that wait for being sent
};

// Looks at one mail after the other. They may be very many: whatever comes once it is settled changes nothing.
class MailFactsFinder {
 public:
  explicit MailFactsFinder(bool several_mailboxes);
  void Add(const entity::MailMetaPtr& mail);
  bool IsSettled() const;
  const MailFacts& facts() const { return facts_; }

 private:
  const bool several_mailboxes_;
  std::map<int64_t, std::set<std::string>> own_;  // mailboxes by account
  entity::MailMetaPtr last_;                      // many come in runs of one folder
  MailFacts facts_;
};
MailFacts FindMailFacts(const entity::MailMetas& mails, bool several_mailboxes);

// Looks at the mails of any number of rows, and keeps the window fluid.
class RowFactsReader {
 public:
  using Callback = std::function<void(const MailFacts& facts)>;
  // At once when there are few rows. A question that is still open is forgotten. whole: what besides them is selected.
  void Read(std::shared_ptr<const MailModel> model, const MailInfos& rows, std::shared_ptr<const WholeList> whole,
            Callback callback);
  void Cancel() { reading_.Cancel(); }

 private:
  struct Question;
  void ReadPart(const std::shared_ptr<Question>& question);

  WeakCallbackFlag reading_;
};

}  // namespace ui
