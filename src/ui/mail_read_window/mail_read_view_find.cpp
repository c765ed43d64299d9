#include <algorithm>

#include "entity/visible_text.h"
#include "platform/base/worker_pool.h"
#include "shared/collation.h"
#include "shared/thread_manager.h"
#include "storage/mail/load_mail.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/webview/page_script.h"

// Finding in a whole conversation: the browser looks through what is open, so what holds the words is opened.
namespace ui {
namespace {

using Texts = std::vector<std::shared_ptr<entity::Mail>>;

Texts LoadTexts(const std::vector<entity::MailKey>& mails) {
  Texts texts;
  for (const entity::MailKey& mail : mails) {
    if (auto text = storage::LoadFullMail(mail.account_id, mail.mail_id)) texts.push_back(std::move(text));
  }
  return texts;
}

std::vector<entity::MailKey> FindWords(const Texts& mails, const std::string& words) {
  std::vector<entity::MailKey> found;
  for (const auto& mail : mails) {
    const std::string text = entity::GetVisibleText(mail->contents, mail->meta->PreferredCharset);
    if (shared::ContainsInAnyCase(text, words)) found.push_back(mail->meta->key());
  }
  return found;
}

}  // namespace

void MailReadViewController::OpenMailsWith(const std::string& words, std::function<void()> opened) {
  find_.Invalidate();
  if (model_->session_type() == kSelectionSession || model_->mails().size() < 2) return;
  std::vector<entity::MailKey> mails;
  for (const entity::MailMetaPtr& mail : model_->mails()) mails.push_back(mail->key());
  found_opened_ = std::move(opened);
  shared::PostTaskForResult(
      shared::QX_DB, [mails] { return LoadTexts(mails); }, find_.Bind([this, words](const Texts& texts) {
        platform::WorkerPool::PostForResult(
            [texts, words] { return FindWords(texts, words); },
            find_.Bind([this](const std::vector<entity::MailKey>& found) { DoOpenFound(found); }));
      }));
}

void MailReadViewController::DoOpenFound(const std::vector<entity::MailKey>& found) {
  if (found.empty()) return;
  // The page may not know the older ones yet.
  const entity::MailMetas known = model_->GetHandedMails();
  const auto is_known = [&](const entity::MailKey& mail) {
    return std::ranges::any_of(known, [&](const auto& other) { return other->key() == mail; });
  };
  if (!std::ranges::all_of(found, is_known)) {
    model_->set_batch_size(static_cast<int>(model_->mails().size()));
    SendMails("addMails", model_->GetNextBatchMails());
  }
  shared::Json mails = shared::Json::MakeObject();
  mails.Set("mailIds", MailReadViewHelper::BuildMailKeysJson(found));
  CallSet(WebUICall("openMails", shared::JsonWrite(mails)));
}

void MailReadViewController::DidOpenFound(const shared::Json&, const Query& query) {
  query->Success();
  if (const auto opened = std::exchange(found_opened_, {})) opened();
}

}  // namespace ui
