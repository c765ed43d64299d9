#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "ui/webview/cef_web_view.h"

namespace ui {

class MailContextMenuHandler;
class WebViewControllerBase;

// A page in which text is edited: that of a mail, a template or a signature. A function for all that the tools can do
// there. A command that comes before the page is ready waits for it. UI thread.
class EditorView : public CefWebView {
 public:
  void InstallContextMenu();
  void SetEditFocus();  // the keyboard and the caret go into the text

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
  void InsertImage(std::string_view url, std::string_view file_name = {});
  void InsertForm(int rows, int columns);
  void PasetAsPlaintext();  // the clipboard's

  void EnableSpellingChk(bool on);

 protected:
  virtual WebViewControllerBase* GetScripts() const = 0;  // through which the page is spoken to; null: none yet
  void Run(const std::string& script);
  void RunFocused(std::string_view function);
  void RunFocused(std::string_view function, std::string_view argument);

 private:
  std::shared_ptr<MailContextMenuHandler> menu_;
  bool focused_once_ = false;
};

}  // namespace ui
