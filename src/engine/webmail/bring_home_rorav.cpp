#include "engine/webmail/bring_home_rorav.h"

#include "engine/fetching/mail_fetch_service.h"
#include "engine/listing/mail_list_service.h"

namespace qx {
namespace {

constexpr int kBackground = 1;

}  // namespace

void BringHomeRorav::Run() {
  if (current_ == mailboxes_.size()) return done_(nullptr);
  ListOldMails(mailboxes_[current_], {.date_cursor = cursor_}, kAllMails, kBackground,
               weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails,
                                 const ListMailResult& result) { DidList(error, mails, result); }));
}

void BringHomeRorav::DidList(const shared::ErrorPtr& error, const entity::MailMetas& mails,
                             const ListMailResult& result) {
  if (error) return done_(error);
  GetMailFetchService()->PrefetchContents(mails, kBackground, true);
  const bool is_done = !result.has_more || mails.empty();
  cursor_ = is_done ? 0 : result.oldest_received;
  if (is_done) ++current_;
  Run();
}

}  // namespace qx
