/*
 * Fetches the mails of a read view and tells its page about each stage by script calls. FetchMail
 * gets its answers in stages (the record, the text, inline pictures, the end), while a mail opened
 * from a file runs through the same handlers after a single load. The answers are bound to the
 * entry of that mail in fetches_, so replacing the entry cuts off those still on their way.
 * ReportFetchFailure leaves a load state in the model, from which ReloadUnloadedMails later knows
 * what to try again. The last part answers the preload scheduler, which asks here for mails that
 * still lack a summary.
 */
#include "engine/fetching/mail_fetch_service.h"
#include "engine/fetching/mail_list_preload_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "entity/account_traits.h"
#include "entity/mail_json.h"
#include "entity/part_kinds.h"
#include "entity/visible_text.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/update_cache.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "shared/file_util.h"
#include "shared/scheme_url.h"
#include "shared/thread_manager.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/server_ids.h"
#include "ui/base/window_hooks.h"
#include "ui/mail_commands/mail_recall_helper.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/network/network_status_manager.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

using qx::SchemeUrlKind;
using shared::Json;

// The id travels as a string: a JavaScript number is exact only up to 2^53, and an int64_t can be
// larger.
std::string IdText(int64_t id) {
  return JsonText(std::to_string(id));
}

// Names are assigned for the whole list before the inline files are left out, because names[i]
// must belong to attachments[i]. Filtering first would shift the indexes.
Json GetFileNames(const entity::Mail& mail) {
  const std::vector<std::string> names = shared::AssignAttachmentFileNames(mail.attachments);
  Json files = Json::MakeArray();
  for (size_t i = 0; i < names.size(); ++i) {
    if (mail.attachments[i]->AttachmentType != entity::kInlineFile) files.Add(names[i]);
  }
  return files;
}

// Fifty words of two and more Latin letters: the reader may want it translated.
bool HasForeignText(const entity::Mail& mail) {
  // Counted in bytes, so the cut may split a multi-byte character. That does no harm here, as only
  // ASCII letters are counted.
  constexpr size_t kSample = 100000;
  constexpr int kWords = 50;
  const std::string text = entity::GetVisibleText(mail.contents, mail.meta->PreferredCharset).substr(0, kSample);
  int words = 0, letters = 0;
  for (const char c : text) {
    const char lower = platform::ToLowerAscii(c);
    // The length of the current run of letters; anything else sets it back to 0. A word counts
    // once, at its second letter: "a cat is" gives two words, at the "a" of "cat" and the "s" of
    // "is". Letters with accents end a run, too.
    letters = lower >= 'a' && lower <= 'z' ? letters + 1 : 0;
    if (letters == 2 && ++words == kWords) return true;
  }
  return false;
}

}  // namespace

// Each mail has its own answers: a page may report several at once. Those of a set that has gone are dropped.
void MailReadViewController::FetchMail(const entity::MailKey& key) {
  constexpr int kPriority = 3;
  if (traits_.external) return ResetExternalMail(key);
  // The old entry has to go before the new one is made: its binder takes the late answers of an
  // earlier fetch with it, and the flags start afresh.
  fetches_.erase(key);
  platform::WeakBinder& fetch = fetches_[key].answers;
  qx::FetchMail(
      key.account_id, key.mail_id, false, kPriority,
      {.mail_loaded = fetch.Bind([this, key](const entity::MailPtr& mail, const shared::ErrorPtr& error) {
         if (error) return ReportFetchFailure(key, error);
         // Kept for DidFetchContent, which comes later and must know whether the text was there
         // before the fetch. It has to be noted now, since by then the text has arrived in either
         // case.
         fetches_[key].was_whole = shared::IsMailContentReady(mail->contents);
         ResetMailInfo(key, *mail);
       }),
       .content_fetched = fetch.Bind([this, key](int64_t, int64_t, bool has_calendar, const shared::ErrorPtr& error) {
         DidFetchContent(key, has_calendar, error);
       }),
       .inline_attachment_fetched =
           fetch.Bind([this, key](int64_t, const entity::AttachmentPtr& picture, const shared::ErrorPtr& error) {
             // A picture that fails is passed over and does not make the whole mail count as
             // failed.
             if (!error) DidFetchPicture(key, picture);
           }),
       .fetch_done = fetch.Bind([this, key](const entity::MailPtr& mail, const shared::ErrorPtr& error) {
         // Set on failure as well: once the fetch has ended, no more text is to be awaited.
         fetches_[key].has_text = fetches_[key].has_ended = true;
         DidFetchMail(key, mail, error);
       })});
}

// One that was opened from a file is whole, and has no server.
void MailReadViewController::ResetExternalMail(const entity::MailKey& key) {
  fetches_.erase(key);
  platform::WeakBinder& fetch = fetches_[key].answers;
  storage::LoadFullMail(key, fetch.Bind([this, key](const std::shared_ptr<entity::Mail>& mail) {
    fetches_[key].has_text = fetches_[key].has_ended = true;
    // Ends here for a null mail, since the three steps below read it. They run in the same order
    // as the answers of FetchMail: the page needs the head before the text.
    if (!mail) return ReportFetchFailure(key, shared::MakeDatabaseError(0, "Database", "The mail is gone"));
    ResetMailInfo(key, *mail);
    DidFetchContent(key, mail->HasCalendarContent(true), nullptr);
    DidFetchMail(key, mail, nullptr);
  }));
}

void MailReadViewController::ResetMailInfo(const entity::MailKey& key, const entity::Mail& mail) {
  Json info = Json::MakeObject();
  info.Set("accountId", key.account_id);
  info.Set("mailId", key.mail_id);
  Json head = MailReadViewHelper::BuildMailHeadJson(*mail.meta, traits_);
  std::string attachments;
  // The print page gets only the file names, inside the head. The other pages get the attachments
  // as JSON text beside it, and no "attaches" at all if the conversion returns false.
  if (model_->page_mode() == MailReadView::kPrintPage) {
    head.Set("files", GetFileNames(mail));
  } else if (shared::MailAttachmentsToJsonText(mail, &attachments)) {
    info.Set("attaches", attachments);
  }
  // The head is moved away here, so whatever belongs in it must be set above.
  info.Set("mailHead", std::move(head));
  Call(PageCall("resetMailInfo", {shared::JsonWrite(info)}), key);
}

void MailReadViewController::DidFetchContent(const entity::MailKey& mail, bool has_calendar,
                                             const shared::ErrorPtr& error) {
  // Set before the error is looked at, so that a failed text also ends the waiting.
  fetches_[mail].has_text = true;
  if (error) return ReportFetchFailure(mail, error);
  // A mail that was whole from the start is passed as unchanged, so a page that shows it already
  // can leave it alone.
  ResetContentSrc(mail, "", !fetches_[mail].was_whole);
  if (has_calendar) ResetCalendarSrc(mail);
  // The mail may have left the set while its text was on the way; FindMail then gives null and
  // nobody is asked. Only mails in the sent folder have a recall status to ask for.
  const entity::MailMetaPtr meta = model_->FindMail(mail);
  if (meta && qx::MailboxUtil::GetMailboxType(meta->account_id, meta->Mailbox) == entity::kSent) {
    MailRecallHelper::QueryRecallStatus(meta, false);
  }
}

void MailReadViewController::ReloadMailContent(const entity::MailKey& mail, bool has_calendar) {
  // The time makes each url differ from the one before, so the browser cannot take the old text
  // for the same resource. For the same reason the content is passed as changed.
  ResetContentSrc(mail, "?time=" + std::to_string(platform::NowMs()), true);
  if (has_calendar) ResetCalendarSrc(mail);
}

// Unchanged, it is not read again by a page that shows it already.
void MailReadViewController::ResetContentSrc(const entity::MailKey& mail, const std::string& url_end, bool changed) {
  const auto kind = traits_.translation ? SchemeUrlKind::kTranslatedContent : SchemeUrlKind::kMailContent;
  const std::string url = qx::MakeSchemeResourceUrl(kind, mail.account_id, mail.mail_id) + url_end;
  Call(PageCall("resetContentSrc",
                {JsonText(url), IdText(mail.account_id), IdText(mail.mail_id), changed ? "true" : "false"}),
       mail);
}

void MailReadViewController::ResetCalendarSrc(const entity::MailKey& mail) {
  const std::string url = qx::MakeSchemeResourceUrl(SchemeUrlKind::kMailCalendar, mail.account_id, mail.mail_id);
  Call(PageCall("resetCalendarSrc", {JsonText(url), IdText(mail.account_id), IdText(mail.mail_id)}), mail);
}

void MailReadViewController::DidFetchPicture(const entity::MailKey& mail, const entity::AttachmentPtr& picture) {
  if (!picture || picture->ContentId.empty()) return;  // the list of files shows it
  // The url is built from the id of the attachment, not of the mail. The page gets the ContentId
  // beside it, by which the mail's HTML refers to the picture.
  const std::string url = qx::MakeSchemeResourceUrl(SchemeUrlKind::kMailPart, mail.account_id, picture->LocalId,
                                                    shared::SanitizeFileName(picture->Name));
  Call(PageCall("resetInlineAttachment",
                {JsonText(picture->ContentId), JsonText(url), IdText(mail.account_id), IdText(mail.mail_id)}),
       mail);
}

void MailReadViewController::DidFetchMail(const entity::MailKey& key, const entity::MailPtr& mail,
                                          const shared::ErrorPtr& error) {
  // After an error the mail keeps the load state it has. Only kLoaded takes it off the list that
  // ReloadUnloadedMails works through.
  if (error || !mail) return;
  model_->SetLoadState(key, MailReadViewModel::kLoaded);
  FindLanguage(key, mail);
}

// A long text takes a while.
void MailReadViewController::FindLanguage(const entity::MailKey& key, const entity::MailPtr& mail) {
  // The text is not searched when nobody listens for the result, when no translation window can be
  // made, or when the mail is already known to be foreign.
  const bool is_offered = foreign_mail_found_ && GetWindowHooks().make_mail_translation_window;
  if (!is_offered || IsForeign(key)) return;
  // The worker gets the mail alone and not the controller, whose members belong to the UI thread.
  // The weak callback drops the answer if the controller has gone by then.
  platform::WorkerPool::PostForResult([mail] { return HasForeignText(*mail); },
                                      ToWeakCallback([this, key](bool is_foreign) {
                                        if (!is_foreign) return;
                                        foreign_mails_.insert(key);
                                        foreign_mail_found_(key);
                                      }));
}

void MailReadViewController::ReportFetchFailure(const entity::MailKey& mail, const shared::ErrorPtr& error) {
  // Both conditions are needed: a network error while the connection is up, such as a server that
  // does not respond, counts as kLoadFailed. The page receives the state as a number, so the
  // values of the enum are part of what it depends on.
  const bool offline = error->category == shared::Error::kNet &&
                       NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline;
  const auto state = offline ? MailReadViewModel::kNoNetwork : MailReadViewModel::kLoadFailed;
  model_->SetLoadState(mail, state);
  if (fetch_failed_) fetch_failed_();
  CallSet(PageCall("setLoadFailed", {IdText(mail.account_id), IdText(mail.mail_id), std::to_string(state)}));
}

void MailReadViewController::ReloadMail(const entity::MailKey& mail) {
  if (cache::GetAccountMeta(mail.account_id)) return FetchMail(mail);
  LOG(WARNING) << "ReloadMail: there is no account " << mail.account_id;
}

void MailReadViewController::ReloadUnloadedMails() {
  // GetUnloadedMails returns a copy of the keys, so a fetch that sets a load state meanwhile
  // cannot disturb this loop.
  for (const entity::MailKey& mail : model_->GetUnloadedMails()) ReloadMail(mail);
}

void MailReadViewController::ResetMailHead(const entity::MailMeta& mail) {
  CallSet(PageCall("resetHeader", {shared::JsonWrite(MailReadViewHelper::BuildMailHeadJson(mail, traits_)),
                                   IdText(mail.account_id), IdText(mail.LocalId)}));
}

// Mails of the set that the user may open next.

void MailReadViewController::StartPreload() {
  constexpr int kPriority = 0;  // before those of the list
  const bool several = model_->mails().size() > 1 && model_->session_type() != kSelectionSession;
  if (!several || traits_.external) return;
  qx::FlowManager::GetInstance()->Get<qx::MailListPreloadFlowScheduler>()->AddRequester(shared_from_this(), kPriority);
}

// Gives the first mail in the page's order that still needs a summary, or an empty key when none
// is left. Mails without a valid remote id are skipped, as the server could not be asked for them,
// and so are those in failed_ids_.
entity::MailKey MailReadViewController::GetNextSummaryMail() {
  for (const entity::MailMetaPtr& mail : model_->GetHandedMails()) {
    const bool is_wanted = entity::TraitsOf(mail->account_kind).fetches_parts && !mail->Summary &&
                           storage::IsValidRemoteId(mail->RemoteId) && !failed_ids_.contains(mail->key());
    if (is_wanted) return mail->key();
  }
  return {};
}

entity::MailKey MailReadViewController::GetNextInlineMail() {
  return {};  // those of an open mail are fetched with it
}

entity::MailKey MailReadViewController::GetNextMail() {
  return {};  // the list asks for them
}

void MailReadViewController::OnPreloadFinished(const entity::MailKey& mail, const shared::ErrorPtr& error,
                                               const entity::MailMetaPtr& meta, bool lacks_pictures) {
  PreloadMailDelegateWrapper::OnPreloadFinished(mail, error, meta, lacks_pictures);
  // After an error the mail stays out of failed_ids_ and may be asked for again. One that came
  // without an error but still has no summary goes in, otherwise GetNextSummaryMail would return
  // it over and over.
  if (error) return;
  if (!meta || !meta->Summary) {
    failed_ids_.insert(mail);
    return;
  }
  qx::UpdateSummaries(mail.account_id, {{mail.mail_id, *meta->Summary}});
  OnMailChanged(meta);
}

}  // namespace ui
