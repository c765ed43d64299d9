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
#include "ui/webview/cef_web_view.h"

namespace ui {

class MailWriteViewController;

// What the page says it holds.
struct EditorContent {
  std::string html;
  std::set<int64_t> attachments;      // of those that are shown
  std::vector<std::string> mentions;  // addresses
  bool speaks_of_attachment = false;
};

// The control in which a mail is written: a page, and a command for all that can be done in it. A command that comes
// before the page is ready waits for it. UI thread.
class MailWriteView final : public CefWebView {
 public:
  using ContentCallback = std::function<void(std::optional<EditorContent> content)>;  // none: the page cannot answer

  // Before CreateBrowser: it loads the page.
  void SetController(std::shared_ptr<MailWriteViewController> controller) { controller_ = std::move(controller); }
  MailWriteViewController* GetController() const { return controller_.get(); }
  void SetFocusCallback(std::function<void()> callback) { focused_ = std::move(callback); }
  void OnBrowserCreated(bool created) override;
  void InstallContextMenu();
  void SetEditFocus();  // the keyboard and the caret go into the text

  void GetMailContent(bool to_send, ContentCallback callback);  // always answers, once

  // Format.
  void SetBold() { RunFocused("cmd.setBold"); }
  void SetItalics() { RunFocused("cmd.setItalic"); }
  void SetUnderline() { RunFocused("cmd.setUnderline"); }
  void SetTextDeleted() { RunFocused("cmd.strikeThrough"); }
  void SetFont(std::string_view name) { RunFocused("cmd.setFontName", name); }
  void SetFontSize(std::string_view size) { RunFocused("cmd.setFontSize", size); }
  void SetFontColor(std::string_view color) { RunFocused("cmd.setForeColor", color); }
  void SetBKColor(std::string_view color) { RunFocused("cmd.setBackColor", color); }
  void FormatPainter() { RunFocused("cmd.setFormatBrush"); }
  void InsertList(bool ordered) { RunFocused(ordered ? "cmd.insertOrderedList" : "cmd.insertUnorderedList"); }
  void SetIndentation(bool indent) { RunFocused(indent ? "cmd.indent" : "cmd.outdent"); }
  enum Alignment { kLeft, kCenter, kRight };
  void AlignContent(Alignment alignment);

  // Content.
  void SetHyperlink(std::string_view url) { RunFocused("cmd.createLink", url); }
  void InsertImage(std::string_view url) { RunFocused("cmd.insertImage", url); }
  void InsertForm(int rows, int columns);
  void InserText(std::string_view text);
  void InserAts(std::string_view name, std::string_view address);
  void PasetAsPlaintext();  // the clipboard's
  void ChangeMailTemplate(std::string_view html);
  void FillSignature(std::string_view signature, int type);
  void WriteCursorMacroFocus();

  // Files. The page knows them by their ids; those below 0 are not stored yet.
  using Attachments = std::vector<entity::MailAttachmentPtr>;
  void InsertExtendAttachment(const Attachments& attachments);
  void InsertInlineAttachment(const Attachments& attachments, bool at_caret);
  void UpdateAttachStatus(const std::vector<std::pair<int64_t, bool>>& missing);
  void LocateAtAttachmentArea();

  void EnableSpellingChk(bool on);

 private:
  void Run(const std::string& script);
  void RunFocused(std::string_view function);
  void RunFocused(std::string_view function, std::string_view argument);

  std::shared_ptr<MailWriteViewController> controller_;
  std::shared_ptr<MailContextMenuHandler> menu_;
  std::function<void()> focused_;
  bool started_ = false, focused_once_ = false;
};

}  // namespace ui
