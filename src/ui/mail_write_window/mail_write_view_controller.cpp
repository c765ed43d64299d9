/*
 * Makes the editor's page out of a mail and loads it into the view. A stored mail passes through a
 * chain in which each step is started by the answer to the one before: fetch the text, fetch
 * missing files one by one, read the mail again from storage, build the HTML on a worker, load it.
 * Other mails begin at the building, and so does Reload after it has changed model_, which the
 * steps share. Fail ends the chain and reports through loaded_, which also hears when the page is
 * ready. editor_loaded_ tells the editor's page from the waiting one.
 */
#include "ui/mail_write_window/mail_write_view_controller.h"

#include <algorithm>

#include "engine/fetching/mail_fetch_service.h"
#include "engine/pages/foreign_html.h"
#include "engine/pages/harmful_mails.h"
#include "engine/pages/long_text.h"
#include "entity/mail_json.h"
#include "entity/page_html.h"
#include "entity/part_kinds.h"
#include "entity/visible_text.h"
#include "model/lookup/mail_util.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "shared/json.h"
#include "shared/scheme_url.h"
#include "shared/text_to_html.h"
#include "shared/thread_manager.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/server_ids.h"
#include "ui/base/html_loader.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_write_window/mail_write_view.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

constexpr int kUserWaits = 3;  // a priority
// A mail that is fetched and read in less than this stops the timer in DoBuildPage, so the waiting
// page does not flash up for a moment.
constexpr int64_t kWaitingPageDelayMs = 100;

// The page makes fewer distinctions than the enum: both replies are one kind, and so are Edit and
// ReEdit. The last return serves a number outside the enum, which a cast can produce.
const char* GetPageType(MailWriteType type) {
  switch (type) {
    case MailWriteType::New:
      return "normal";
    case MailWriteType::Reply:
    case MailWriteType::ReplyAll:
      return "reply";
    case MailWriteType::Forward:
      return "forward";
    case MailWriteType::Edit:
    case MailWriteType::ReEdit:
      return "edit";
    case MailWriteType::MeetingChange:
      return "modifyMeeting";
  }
  return "normal";
}

// Replaces the contents of a copy by a single HTML body made from the visible text, so the layout
// is gone while the mail passed in keeps its own.
entity::MailPtr MakeTextOf(const entity::Mail& mail) {
  auto copy = std::make_shared<entity::Mail>();
  copy->CopyFrom(mail);
  const entity::MailContentPtr text = entity::CreateMailContentForAccountType(copy->meta->account_kind);
  text->ContentType = entity::kHtmlBody;
  text->OrigBody = std::make_shared<std::string>(
      shared::ConvertTextToHtml(entity::GetVisibleText(mail.contents, mail.meta->PreferredCharset)));
  copy->contents = {text};
  return copy;
}

bool IsReply(MailWriteType type) {
  return type == MailWriteType::Reply || type == MailWriteType::ReplyAll;
}

}  // namespace

MailWriteViewController::MailWriteViewController(MailWriteView* view, MailWriteViewModel model)
    : WebViewController(view), model_(std::move(model)) {}

void MailWriteViewController::InitController(bool has_browser) {
  if (!has_browser) return Fail("There is no browser");
  // The keys stay held until a page reports that it is ready, or until Fail lets them go; a new
  // way out of the chain has to release them too.
  view()->HoldKeys(true);
  view()->GetAppHost()->SetWebReadyCallback(ToWeakCallback([this](const std::string& params) { OnWebReady(params); }));
  if (!model_.fetch || !model_.mail) return DoBuildPage();
  waiting_page_.Start(kWaitingPageDelayMs, ToWeakCallback([this] {
                        view()->LoadString(HtmlLoader::GetInstance()->GetWriteLoadingPage(),
                                           qx::MakePageUrl(qx::WebUiPage::kWriteLoading));
                      }));
  DoFetchMail();
}

void MailWriteViewController::OnWebReady(const std::string& params) {
  view()->HoldKeys(false);
  if (!editor_loaded_) return;  // the page that waits
  // Has to be asked before the base class takes the report. loaded_ then hears of the first report
  // after each ResetWebReady, so once more after a Reload, but not of repeated ones.
  const bool again = IsWebReady(kDefaultWebReadyKey);
  WebViewController::OnWebReady(params);
  if (!again && loaded_) loaded_(true);
}

void MailWriteViewController::DoFetchMail() {
  qx::FetchMail(model_.mail->meta->account_id, model_.mail->meta->LocalId, false, kUserWaits,
                {.fetch_done = ToWeakCallback([this](const entity::MailPtr& mail, const shared::ErrorPtr& error) {
                   DidFetchMail(mail, error);
                 })});
}

// Without the network a mail can be answered whose text is here; a picture within that is not stays a gap. A file of a
// mail that no server has is lost, and the user learns it when he sends.
void MailWriteViewController::DidFetchMail(const entity::MailPtr& mail, const shared::ErrorPtr& error) {
  if (!mail || (error && !shared::IsMailContentReady(mail->contents))) return Fail("Fetch content failed");
  // A reply does not carry the listed files on, as MakeMeta keeps only the inline ones, so it need
  // not wait for them. For the other types each listed file that is not here yet is queued.
  if (!IsReply(model_.type) && storage::IsValidRemoteId(mail->meta->RemoteId)) {
    for (const entity::MailAttachmentPtr& file : mail->attachments) {
      if (file->AttachmentType == entity::kListedFile && !qx::IsAttachmentDownloaded(*file))
        missing_files_.push_back(file->LocalId);
    }
  }
  model_.mail = mail;
  missing_files_.empty() ? DoReadMail() : DoFetchFile();
}

// Works through missing_files_ together with DidFetchFile. The first id stays in the queue until
// its file has come; when the queue is empty the mail is read again.
void MailWriteViewController::DoFetchFile() {
  if (missing_files_.empty()) return DoReadMail();
  const entity::MailKey mail = model_.mail->meta->key();
  qx::FetchAttachment(mail.account_id, mail.mail_id, missing_files_.front(), kUserWaits,
                      ToWeakCallback([this](const shared::ErrorPtr& error) { DidFetchFile(error); }));
}

void MailWriteViewController::DidFetchFile(const shared::ErrorPtr& error) {
  // A single file that cannot be had ends the loading, and the files behind it are not tried.
  if (error) return Fail("Download external attachment failed");
  missing_files_.pop_front();
  // The next file starts from a fresh task, so a long row of files does not nest one call inside
  // the other should the answers come at once.
  shared::PostTaskToMain(ToWeakCallback([this] { DoFetchFile(); }));
}

// As it is stored now: with the places of the files that came meanwhile.
void MailWriteViewController::DoReadMail() {
  storage::LoadFullMail(model_.mail->meta->key(), ToWeakCallback([this](const std::shared_ptr<entity::Mail>& mail) {
                          if (!mail) return Fail("The mail is gone");
                          model_.mail = mail;
                          if (fetched_) fetched_(mail);
                          DoBuildPage();
                        }));
}

void MailWriteViewController::DoBuildPage() {
  waiting_page_.Stop();
  const bool is_quoted = IsReply(model_.type) || model_.type == MailWriteType::Forward;
  // All that the worker needs is captured by value here on the UI thread, including the finished
  // result of MakeMeta. The lambda must not use model_ or this, as it runs on another thread.
  const auto build = [is_quoted, page = HtmlLoader::GetInstance()->GetWriteMailPage(), mail = model_.mail,
                      made = MakeMeta(), font = GetDefaultFontFamily(), size = GetDefaultFontSize(),
                      original = GetDefaultFontName()] {
    qx::Layout layout = qx::Layout::kOurs;
    entity::Mail shown = mail ? *mail : entity::Mail();
    // Only a quoted text is shortened. In an edited mail the page's text becomes the mail itself,
    // so a cut would lose the rest.
    const bool is_cut = is_quoted && qx::ShortenTexts(&shown);
    std::string body = mail ? qx::MakeBodyHtml(shown, &layout) : "";
    shared::Json meta = made;
    meta.Set("layout", static_cast<int>(layout));
    meta.Set("isCut", is_cut);
    // Huge attachments travel in the meta, or for a reply not at all, so in both cases their block
    // leaves the text.
    if (mail && !mail->huge_attachments.empty()) shared::RemoveHugeAttachmentBlock(&body);
    return FillPageMacros(page, {{"#MACRO_DEFAULT_FONT_FAMILY#", qx::EscapeJsonForPage(JsonText(font))},
                                 {"#MACRO_ORG_MAIL_DEFAULT_FONT_FAMILY#", qx::EscapeJsonForPage(JsonText(original))},
                                 {"#MACRO_DEFAULT_FONT_SIZE#", qx::EscapeJsonForPage(JsonText(size))},
                                 {"#MACRO_MAIL_META#", qx::EscapeJsonForPage(shared::JsonWrite(meta))},
                                 {"#MACRO_ORIGIN_CONTENT#", qx::EscapeJsonForPage(shared::EscapeJsonString(body))}});
  };
  platform::WorkerPool::PostForResult(build, ToWeakCallback([this](const std::string& html) { LoadPage(html); }));
}

void MailWriteViewController::LoadPage(const std::string& html) {
  if (html.empty()) return Fail("Loading mail write normal viewer html failed");
  // The old readiness is cleared and editor_loaded_ set before the load, or the new page's report
  // would count as a repeat or as that of the waiting page.
  ResetWebReady();
  editor_loaded_ = true;
  // The waiting page may have released the keys when it became ready, so they are held again for
  // this one.
  view()->HoldKeys(true);
  view()->InstallContextMenu();
  view()->LoadString(html, qx::MakePageUrl(qx::WebUiPage::kWriteMail));
}

void MailWriteViewController::Fail(const char* why) {
  LOG(ERROR) << "MailWriteViewController : " << why;
  // Otherwise the waiting page could still come up after the failure was reported.
  waiting_page_.Stop();
  view()->HoldKeys(false);
  if (loaded_) loaded_(false);
}

// Makes the page again after it was lost. With a draft the type turns to Edit, so the text is
// taken up as it stands and not quoted a second time. Without one the first model is used again,
// and if the page hung or text is asked for, its mail is noted as harmful. as_text strips the
// layout of whichever mail is left.
void MailWriteViewController::Reload(const entity::MailPtr& draft, int caret, bool as_text) {
  if (!std::exchange(editor_loaded_, false)) return;  // one is on its way, which has all of it
  ResetWebReady();
  if (draft) {
    model_.type = MailWriteType::Edit;
    model_.mail = draft;
    model_.caret = caret;
  } else if ((view()->HasHung() || as_text) && model_.mail && model_.type != MailWriteType::Edit) {
    qx::HarmfulMails::GetInstance()->Add(model_.mail->meta->key());  // quoted as text
  }
  if (as_text && model_.mail) model_.mail = MakeTextOf(*model_.mail);
  DoBuildPage();
}

shared::Json MailWriteViewController::MakeMeta() const {
  shared::Json meta;
  meta.Set("type", GetPageType(model_.type));
  meta.Set("force_show_expired_time", true);
  meta.Set("language", model_.english ? "en" : "chs");
  if (model_.mail) {
    const entity::MailMeta& mail = *model_.mail->meta;
    std::vector<std::string> mentions;
    // Relies on the order of the enum: Edit, ReEdit and MeetingChange go on with a mail's own
    // text, and a type added behind Edit would count among them.
    const bool goes_on = model_.type >= MailWriteType::Edit;
    meta.Set("removeWebmailADs", qx::MailUtil::IsRemoveWebmailAdTail(mail));
    meta.Set("atMe", goes_on && mail.IsAtMe());
    if (goes_on && mail.GetAts(&mentions)) meta.Set("atContacts", mentions);
    // A copy, because the recipients may be emptied for the page while the mail keeps them. One To
    // and one Cc make 2, so both lists go; a single recipient stays.
    entity::MailMeta quoted = mail;
    // Each of them got a mail that named nobody else.
    if (mail.ShowOneRcpt && mail.Tos.items().size() + mail.Ccs.items().size() > 1) quoted.Tos = quoted.Ccs = {};
    meta.Set("reference", shared::MailMetaToJson(quoted, false));
    entity::Mail shown = *model_.mail;
    if (IsReply(model_.type)) {
      // The quoted text can still show its inline pictures, so these stay when the listed files
      // go. This too changes only the copy.
      std::erase_if(shown.attachments, [](const auto& file) { return file->AttachmentType != entity::kInlineFile; });
      shown.huge_attachments.clear();
    }
    if (shared::Json files = shared::MailAttachmentsToJson(shown); !files.IsNull()) {
      meta.Set("attachment", std::move(files));
    }
  }
  meta.Set("caret", model_.caret);
  if (!model_.template_html.empty()) meta.Set("htmlContent", model_.template_html);
  AddTemplateFields(model_.fields, &meta);
  return meta;
}

}  // namespace ui
