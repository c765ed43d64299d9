/*
 * Carries calls from the window to the editor's page and the page's content back. Outgoing methods
 * pack their arguments as JSON and run a page function; GetMailContent goes the other way and
 * turns the page's answer into an EditorContent. Once the browser is there, control passes to the
 * controller, so SetController has to come first. Content that a page leaves behind when it is
 * loaded again goes through the same parser and waits in left_ until somebody takes it.
 */
#include "ui/mail_write_window/mail_write_view.h"

#include "entity/mail_json.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"
#include "shared/json.h"
#include "ui/framework/string_util.h"
#include "ui/mail_write_window/mail_write_view_controller.h"
#include "ui/utils/mail_window_util.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

std::string ToText(const shared::Json& json) {
  return shared::JsonWrite(json);
}

// An empty list has no first file to take the account from, so it becomes an empty array.
// Otherwise the account of the first file is used for the whole list, which therefore must not mix
// accounts.
std::string ListFiles(const MailWriteView::Attachments& files) {
  return ToText(files.empty() ? shared::Json::MakeArray()
                              : shared::AttachmentListToJson(files.front()->account_id, files));
}

// Only the text and the list of ids are required: without either there is no content at all, so
// that a broken answer is not mistaken for an empty mail. The other fields may be absent.
std::optional<EditorContent> ReadContent(const std::string& text) {
  const shared::Json json = shared::JsonRead(text);
  EditorContent content;
  std::vector<std::string> ids;
  if (!json.Get("content", &content.html) || !json.Get("attachmentIds", &ids)) {
    LOG(ERROR) << "Informal mail content format";
    return std::nullopt;
  }
  for (const std::string& id : ids) {
    // The ids come as text. One that does not read as a number is skipped and the others still
    // count; an id named twice ends up in the set once.
    if (int64_t number = 0; shared::Json(id).Read(&number)) content.attachments.insert(number);
  }
  json.Get("mailList", &content.mentions);
  json.Get("attachSignDetected", &content.speaks_of_attachment);
  json.Get("lostPictures", &content.lost_pictures);
  json.Get("caret", &content.caret);
  return content;
}

}  // namespace

TemplateFields MakeTemplateFields(int64_t account, std::string sender, std::string receiver) {
  const platform::CalendarTime now = platform::ToLocal(platform::NowMs());
  // Month and day are not padded, the minute is: month 3 and day 7 end the date with "-3-7", and
  // hour 9 with minute 5 gives "9:05".
  TemplateFields fields{.sender = std::move(sender),
                        .receiver = std::move(receiver),
                        .date = FormatString("%d-%d-%d", now.year, now.month, now.day),
                        .time = FormatString("%d:%02d", now.hour, now.minute)};
  GetSignatureContent(account, &fields.signature_type, &fields.signature);
  return fields;
}

// FillMailTemplate and the controller's MakeMeta both write the fields through here, so a key that
// changes its name changes for a loaded page and for one being made.
void AddTemplateFields(const TemplateFields& fields, shared::Json* values) {
  values->Set("sender", fields.sender);
  values->Set("receiver", fields.receiver);
  values->Set("date", fields.date);
  values->Set("time", fields.time);
  values->Set("signature", fields.signature);
  values->Set("signatureType", fields.signature_type);
}

void MailWriteView::OnBrowserCreated(bool created) {
  CefWebView::OnBrowserCreated(created);
  // A second report must not start the controller again, which would load a page over the one in
  // use. Without a controller started_ stays false, so a later report can still start it.
  if (!controller_ || started_) return;
  started_ = true;
  controller_->InitController(created);
}

WebViewControllerBase* MailWriteView::GetScripts() const {
  return controller_.get();
}

// A page that hangs must not keep its window from saving for ever.
void MailWriteView::GetMailContent(bool to_send, ContentCallback callback) {
  constexpr int64_t kPatienceMs = 30'000;
  // The page's answer and the timer compete for one callback. Whichever comes first moves it out,
  // and the later one finds it empty and does nothing; after 30 seconds of silence the caller gets
  // nullopt.
  struct Question {
    void Answer(std::optional<EditorContent> content) {
      patience.Stop();
      if (const ContentCallback answered = std::exchange(callback, {})) answered(std::move(content));
    }
    ContentCallback callback;
    platform::Timer patience;
  };
  const auto question = std::make_shared<Question>();
  question->callback = std::move(callback);
  // The question owns this timer, so a strong pointer in here would let the question keep itself
  // alive.
  question->patience.Start(kPatienceMs, [waiting = std::weak_ptr(question)] {
    if (const auto held = waiting.lock()) held->Answer(std::nullopt);
  });
  shared::Json param;
  param.Set("format", to_send ? 0 : 1);
  controller_->ExecuteScriptWithResultCallback(
      WebAppCall("getMailContent", ToText(param)),
      [question](bool ok, const std::string& text) {
        if (!ok) LOG(ERROR) << "Get mail content failed";
        question->Answer(ok ? ReadContent(text) : std::nullopt);
      },
      kDefaultWebReadyKey);
}

// Text that cannot be parsed leaves left_ empty, also when it held something before; the window
// then goes back to the content it read last.
void MailWriteView::SetLeftContent(const std::string& json) {
  left_ = ReadContent(json);
}

void MailWriteView::InserText(std::string_view text) {
  SetEditFocus();
  shared::Json content;
  content.Set("content", text);
  Run(WebUICall("insertText", ToText(content)));
  Run(PageCall("cmd.focusEditor"));
}

void MailWriteView::InserAts(std::string_view name, std::string_view address) {
  SetEditFocus();
  shared::Json person;
  person.Set("name", name);
  person.Set("email", address);
  Run(WebUICall("insertAtElement", ToText(person)));
  Run(PageCall("cmd.focusEditor"));
}

void MailWriteView::ChangeMailTemplate(std::string_view html) {
  shared::Json content;
  content.Set("htmlContent", html);
  Run(PageCall("writeMail.changeMailTemplate", {ToText(content)}));
}

void MailWriteView::FillMailTemplate(const TemplateFields& fields) {
  shared::Json values;
  AddTemplateFields(fields, &values);
  Run(PageCall("writeMail.fillMailTemplate", {ToText(values)}));
}

void MailWriteView::PlaceCaret() {
  Run(PageCall("writeMail.cursorFocus"));
}

void MailWriteView::SetFocusInTable() {
  SetEditFocus();
  Run(WebUICall("setFocusinTable", "{}"));
}

void MailWriteView::InsertExtendAttachment(const Attachments& attachments) {
  Run(PageCall("writeMail.addAttachment", {ListFiles(attachments)}));
}

void MailWriteView::InsertHugeAttachment(const Attachments& attachments) {
  // ListFiles gives finished JSON, so it is joined in as it stands. Set into a Json object as a
  // string, it would reach the page as quoted text instead of an array.
  Run(WebUICall("addHugeAttachment", "{\"hugeAttachments\":" + ListFiles(attachments) + "}"));
}

void MailWriteView::RemoveAllHugeAttachment() {
  Run(WebUICall("removeAllHugeAttach", "{}"));
}

void MailWriteView::InsertInlineAttachment(const Attachments& attachments, bool at_caret) {
  SetEditFocus();
  Run(PageCall("writeMail.addInlineAttachment", {ListFiles(attachments), at_caret ? "true" : "false"}));
}

// The page gets the numbers of FileStatus, so they cannot be renumbered here alone. File 7 with
// kFileMissing becomes {"attach_id":7,"status":2} in the array under "status".
void MailWriteView::UpdateAttachStatus(const std::vector<std::pair<int64_t, FileStatus>>& files) {
  shared::Json list = shared::Json::MakeArray(), status;
  for (const auto& [id, file_status] : files) {
    shared::Json one;
    one.Set("attach_id", id);
    one.Set("status", static_cast<int>(file_status));
    list.Add(std::move(one));
  }
  status.Set("status", std::move(list));
  Run(WebUICall("updateAttachStatus", ToText(status)));
}

void MailWriteView::ShowSpaceFull(bool full) {
  Run(WebUICall("spaceFull", full ? R"({"full":true})" : R"({"full":false})"));
}

void MailWriteView::LocateAtAttachmentArea() {
  Run(WebUICall("locateAtAttachmentArea", "{}"));
}

}  // namespace ui
