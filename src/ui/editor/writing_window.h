#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/base/window_ex.h"
#include "ui/editor/edit_toolbar.h"
#include "ui/editor/recipients/recipient_rows.h"

namespace qx {
class JsUIModule;
}

namespace ui {

class EditorView;

// What the windows share in which mails and templates are written: the people, the subject, the tools and the text,
// one below the other. UI thread.
class WritingWindow : public WindowEx {
 protected:
  WritingWindow() { EnableShadow(); }

  void InitHead(std::set<int> absent_tools);  // in InitWindow; see EditToolbar
  void ShowEditor(EditorView* view, const std::shared_ptr<qx::JsUIModule>& page);
  bool OnHeadClick(const EventArgs& args);  // true: it was for the tools, the people or the frame
  void ShowTipsBox(const std::string& text, std::function<void()> closed = {});

  virtual void DidChangePeople() = 0;
  virtual void DidForgetContact(const std::string& address) {}  // it is proposed no more
  virtual void FoldHead() { rows_->Fold(); }                    // somebody writes the text
  // Of the page: pictures come to the caret, dropped files wherever the window has them.
  virtual void InsertPictures(const std::vector<std::string>& paths) = 0;
  virtual void TakeDroppedFiles(const std::vector<std::string>& paths) = 0;
  virtual bool OnPageKey(const platform::KeyEvent& event) = 0;
  virtual void OnRendererGone() = 0;

  void OnFocus(bool focused) override;
  void OnSize(Size size, platform::WindowState state) override;

  std::unique_ptr<RecipientRows> rows_;
  std::unique_ptr<EditToolbar> toolbar_;
  RichEdit* subject_ = nullptr;

 private:
  bool LeaveText(const platform::KeyEvent& event);  // true: the key leads out of the page
  void FoldHeadSoon();

  EditorView* editor_ = nullptr;
  platform::Timer fold_timer_;
  notify::SpellCheckNotificationDelegate spell_check_;
};

}  // namespace ui
