/*
 * Reads pages of mails from the store without asking the server. ListMails and ListStars differ
 * only in the query they hand to ReadPage, which runs it on QX_DB and passes a Page to the reply.
 * Answer then turns that Page into the arguments of the callback.
 */
#include "engine/listing/local_mail_flow.h"

#include <algorithm>
#include <functional>

#include "model/lookup/mailbox_util.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

// Tells a failed read from an empty page: `read` false becomes a database error, `read` true
// without mails is a success with an empty list.
struct Page {
  bool read = false;
  entity::MailMetas mails;
};

void Answer(const ListMailCallback& callback, const Page& page) {
  if (!callback) return;
  if (!page.read) return callback(shared::MakeDatabaseError(0, "qx::LocalMailFlow", "Mails cannot be read."), {}, {});
  ListMailResult result;  // has_more: the server may have older ones
  if (!page.mails.empty()) {
    // The least date is searched for, so it does not depend on the order of the page: 300, 100,
    // 200 give 100. An empty page leaves the default.
    result.oldest_received = std::ranges::min(page.mails, {}, &entity::MailMeta::ReceivedDate)->ReceivedDate;
  }
  callback(nullptr, page.mails, result);
}

// `read` runs on QX_DB.
void ReadPage(int64_t account, std::function<bool(storage::MailMetaProvider* provider, entity::MailMetas* mails)> read,
              std::function<void(const Page& page)> reply) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account, read = std::move(read)] {
        Page page;
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        // An account without a provider counts as a failed read, and the query is not run.
        page.read = provider && read(provider, &page.mails);
        return page;
      },
      std::move(reply));
}

}  // namespace

void LocalMailFlow::ListMails(int64_t account, const std::string& mailbox, int64_t before, int limit, int filter,
                              ListMailCallback callback) {
  ReadPage(
      account,
      [=](storage::MailMetaProvider* provider, entity::MailMetas* mails) {
        return provider->GetMailsOfMailbox(mailbox, before, limit, filter, mails);
      },
      weak_.Bind([callback = std::move(callback)](const Page& page) { Answer(callback, page); }));
}

void LocalMailFlow::ListStars(int64_t account, int64_t before, int limit, int filter, ListMailCallback callback) {
  // Looked up here, before the task is posted; the task gets its own copy of the set.
  const std::set<std::string> excluded = MailboxUtil::GetStarExcludedMailboxIds(account);
  ReadPage(
      account,
      [=](storage::MailMetaProvider* provider, entity::MailMetas* mails) {
        return provider->GetStarredMails(excluded, before, limit, filter, mails);
      },
      weak_.Bind([callback = std::move(callback)](const Page& page) { Answer(callback, page); }));
}

}  // namespace qx
