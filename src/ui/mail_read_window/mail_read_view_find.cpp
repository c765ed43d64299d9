/*
 * Counts how often the words looked for stand in each mail of the set, and passes the page's own
 * find results to the browser's find handler. CountWords collects the keys; GoOnCounting then
 * loads one batch on the database thread, counts it on the worker pool and calls itself until no
 * key is left, when it answers the query. All rounds share one WordCount. Each step is bound to
 * find_, so a new search stops the older one at its next answer.
 */
#include <algorithm>

#include "entity/visible_text.h"
#include "platform/base/worker_pool.h"
#include "shared/collation.h"
#include "shared/thread_manager.h"
#include "storage/mail/load_mail.h"
#include "ui/mail_read_window/mail_read_view_controller.h"

// Finding in a whole conversation: the page looks through what is open, and asks how often the words stand in the texts
// of the others.
namespace ui {
namespace {

using Mails = std::vector<std::shared_ptr<entity::Mail>>;

constexpr size_t kAtOnce = 20;  // the database has others to serve, and long texts take room

// A mail that can no longer be loaded is left out, so the answer may name fewer mails than the set
// has.
Mails LoadMails(const std::vector<entity::MailKey>& keys) {
  Mails mails;
  for (const entity::MailKey& key : keys) {
    if (auto mail = storage::LoadCompressedMail(key.account_id, key.mail_id)) {
      mails.push_back(std::move(mail));
    }
  }
  return mails;
}

shared::Json CountIn(const entity::Mail& mail, const std::string& words) {
  const std::string text = entity::GetVisibleText(mail.contents, mail.meta->PreferredCharset);
  int in_files = 0;
  for (const auto& files : {mail.GetAttachmentsOfType2(), mail.huge_attachments}) {
    for (const entity::MailAttachmentPtr& file : files) in_files += shared::CountWords(file->Name, words);
  }
  shared::Json found = shared::Json::MakeObject();
  found.Set("accountId", mail.meta->account_id);
  found.Set("mailId", mail.meta->LocalId);
  found.Set("text", shared::CountWords(text, words));
  found.Set("files", in_files);
  return found;
}

std::vector<shared::Json> CountInAll(const Mails& mails, const std::string& words) {
  // Sized beforehand, so that each parallel run writes only its own element: this needs no lock
  // and keeps the order of the mails.
  std::vector<shared::Json> found(mails.size());
  platform::WorkerPool::ForEach(mails.size(), [&](size_t i) {
    // LoadMails gives the texts compressed, and CountIn can only read them once they are unpacked.
    // Doing it here keeps that work off the database thread.
    storage::UnpackTexts(mails[i].get());
    found[i] = CountIn(*mails[i], words);
  });
  return found;
}

}  // namespace

// The state of one search, kept alive by the callbacks that hold it. Only the steps on the
// controller's side touch it; the workers get copies.
struct MailReadViewController::WordCount {
  std::string words;
  Query query;
  std::vector<entity::MailKey> left;
  shared::Json found = shared::Json::MakeArray();
};

void MailReadViewController::CountWords(const shared::Json& request, const Query& query) {
  find_.Invalidate();  // those of the words before need no answer
  const auto count = std::make_shared<WordCount>(request.Get("words", std::string()), query);
  for (const entity::MailMetaPtr& mail : model_->mails()) count->left.push_back(mail->key());
  GoOnCounting(count);
}

void MailReadViewController::GoOnCounting(const std::shared_ptr<WordCount>& count) {
  std::vector<entity::MailKey>& left = count->left;
  if (left.empty()) {
    shared::Json answer = shared::Json::MakeObject();
    answer.Set("found", std::move(count->found));
    return count->query->Success(shared::JsonWrite(answer));
  }
  // Batches are taken from the end, where erasing moves no other keys: 45 mails go as 25 to 44,
  // then 5 to 24, then 0 to 4. The keys must be copied before the erase, which invalidates the
  // iterator.
  const auto begin = left.end() - static_cast<ptrdiff_t>(std::min(kAtOnce, left.size()));
  const std::vector<entity::MailKey> next(begin, left.end());
  left.erase(begin, left.end());
  shared::PostTaskForResult(
      shared::QX_DB, [next] { return LoadMails(next); }, find_.Bind([this, count](const Mails& mails) {
        platform::WorkerPool::PostForResult([mails, words = count->words] { return CountInAll(mails, words); },
                                            find_.Bind([this, count](const std::vector<shared::Json>& found) {
                                              for (const shared::Json& mail : found) count->found.Add(mail);
                                              GoOnCounting(count);
                                            }));
      }));
}

void MailReadViewController::DidFind(const shared::Json& result, const Query& query) {
  query->Success();
  view()->GetHandlerHub()->GetFindHandler()->OnFindResult(result.Get("words", std::string()), result.Get("active", 0),
                                                          result.Get("count", 0));
}

}  // namespace ui
