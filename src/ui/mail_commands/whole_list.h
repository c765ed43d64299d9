#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "entity/mailbox.h"
#include "ui/mail_commands/mail_model.h"

namespace ui {

// The mails that a long list has when the user selects all of it, and of which it may have listed only a few. Only
// their ids are known. Made and asked on the UI thread, but for what runs on QX_DB.
class WholeList final {
 public:
  using MailIds = std::unordered_set<cache::MailId, MailIdHash>;
  // filter: a qx::MailFilter. conversations: with their members among the sent mails. gather: as the model's. listed:
  // the rows that show, also those that the filter accepts no longer. hidden: left out.
  static std::shared_ptr<const WholeList> Read(const entity::Mailbox& mailbox, int filter, bool conversations,
                                               MailModel::GatherCallback gather, const MailInfos& listed,
                                               const MailIds& hidden, std::function<void()> did_read);

  const entity::Mailbox& mailbox() const { return mailbox_; }
  std::vector<std::string> GetMailboxes() const;  // where its mails lie; none: anywhere
  // Until they are read, which is before any later reading ends, it is assumed that there are unread ones and no stars.
  bool Contains(const cache::MailId& mail, RowPart part) const;
  size_t CountHere() const { return is_read_ ? here_.size() : 0; }  // 0: not yet
  bool has_unread() const { return !is_read_ || has_unread_; }
  bool has_starred() const { return is_read_ && has_starred_; }

  // QX_DB. Those that still lie where they did.
  std::vector<int64_t> GetMailIds(RowPart part) const;
  std::vector<int64_t> GetNewestIds() const;       // of each row
  entity::MailMetas GetMails(RowPart part) const;  // the newest first

 private:
  struct Source {  // of the list
    int filter = 0;
    std::string sent;                     // "": it has no conversations
    MailModel::GatherCallback gather;     // null: it gathers no mails
    std::set<std::string> without_stars;  // folders of which the starred mails are not listed
    MailIds hidden;
  };
  WholeList(entity::Mailbox mailbox, Source source) : mailbox_(std::move(mailbox)), source_(std::move(source)) {}
  void ReadIds(const MailInfos& listed);
  void ReadRows(const std::string& mailbox);
  bool IsLeftOut(int64_t mail) const { return mail > last_id_ || source_.hidden.contains({mailbox_.account_id, mail}); }
  void AddListed(const MailInfos& rows);
  std::vector<int64_t> SelectPresent(const std::vector<int64_t>& ids) const;
  const std::vector<int64_t>& GetKnownIds(RowPart part) const { return part == RowPart::kHere ? here_ : ids_; }

  const entity::Mailbox mailbox_;
  const Source source_;
  // All sorted. QX_DB writes them once; this thread looks at them when they are read.
  std::vector<int64_t> ids_, here_, newest_;
  int64_t last_id_ = 0;  // what came later is none of it
  bool has_unread_ = false, has_starred_ = false;
  bool is_read_ = false;
};

// QX_DB. What moving or deleting all rows of a long list takes, the newest first. whole: null when the rows are all.
std::vector<int64_t> GetMailIdsHere(const entity::Mailbox& mailbox, const MailInfos& rows, const WholeList* whole);
std::vector<int64_t> SelectPresentMails(const entity::Mailbox& mailbox, std::vector<int64_t> ids);  // that lie there

}  // namespace ui
