#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "entity/mail_attachment.h"
#include "ui/editor/editor_view.h"

namespace ui {

class MailWriteViewController;

// What the page says it holds.
struct EditorContent {
  std::string html;
  std::set<int64_t> attachments;      // of those that are shown
  std::vector<std::string> mentions;  // addresses
  bool speaks_of_attachment = false;
  int caret = 0;          // its place, as the page counts
  int lost_pictures = 0;  // of a pasted text, which could not be had
};

// What stands in the place of a template's marks, and the signature.
struct TemplateFields {
  std::string sender, receiver, date, time;
  std::string signature;
  int signature_type = 0;
};
// Of now, for a mail of this account.
TemplateFields MakeTemplateFields(int64_t account, std::string sender, std::string receiver);
void AddTemplateFields(const TemplateFields& fields, shared::Json* values);  // as the page names them

// The control in which a mail is written.
class MailWriteView final : public EditorView {
 public:
  using ContentCallback = std::function<void(std::optional<EditorContent> content)>;  // none: the page cannot answer

  // Before CreateBrowser: it loads the page.
  void SetController(std::shared_ptr<MailWriteViewController> controller) { controller_ = std::move(controller); }
  MailWriteViewController* GetController() const { return controller_.get(); }
  void OnBrowserCreated(bool created) override;

  void GetMailContent(bool to_send, ContentCallback callback);  // always answers, once
  // What the page held when somebody loaded it again, once.
  void SetLeftContent(const std::string& json);
  std::optional<EditorContent> TakeLeftContent() { return std::exchange(left_, {}); }

  // Content.
  void InserText(std::string_view text);
  void InserAts(std::string_view name, std::string_view address);
  void ChangeMailTemplate(std::string_view html);
  void FillMailTemplate(const TemplateFields& fields);
  void PlaceCaret();  // at the template's mark, else at the start; whoever has the keys keeps them
  void SetFocusInTable();

  // Files. The page knows them by their ids; those below 0 are not stored yet.
  using Attachments = std::vector<entity::MailAttachmentPtr>;
  void InsertExtendAttachment(const Attachments& attachments);
  void InsertHugeAttachment(const Attachments& attachments);  // and asks for the upload of those without a link
  void RemoveAllHugeAttachment();
  void InsertInlineAttachment(const Attachments& attachments, bool at_caret);
  enum FileStatus {
    kFileThere = 0,
    kFileMissing = 2,
    kFileGone = 3,  // from the space on the server; it can go up again
    kFileLost = 4,  // from there, and it is not here any more
  };
  void UpdateAttachStatus(const std::vector<std::pair<int64_t, FileStatus>>& files);
  void ShowSpaceFull(bool full);  // a line above the files, which offers to clear it
  void LocateAtAttachmentArea();

 private:
  WebViewControllerBase* GetScripts() const override;

  std::shared_ptr<MailWriteViewController> controller_;
  bool started_ = false;
  std::optional<EditorContent> left_;
};

}  // namespace ui
