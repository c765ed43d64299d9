#pragma once

#include <functional>

#include "ui/base/dialog_window.h"
#include "ui/menu/menu_ex.h"

namespace ui {

class RichEdit;

// The grid in which the pointer, or the arrow keys, span a new table. Init it from "mail_write_insert_form.xml". Its
// choice is "rc" with the id "insert_form", such as "34" for three rows of four, or the item "btn_form_more".
class InsertFormMenu final : public MenuEx {
 public:
  using MenuEx::MenuEx;
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  void InitWindow() override;
  bool OnItemMouseEnter(const EventArgs& args) override;

 private:
  void Span(int rows, int columns);  // 0, 0: nothing

  int rows_ = 0, columns_ = 0;
};

// Asks how large a new table is. Shown with CreateOver and ShowAsModal.
class InsertFormWindow final : public DialogWindow {
 public:
  explicit InsertFormWindow(std::function<void(int rows, int columns)> chosen);

 private:
  struct Count {
    int value = 3;
    RichEdit* edit = nullptr;
    Control *less = nullptr, *more = nullptr;
  };
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void InitCount(Count* count, const std::string& name);
  void SetCount(Count* count, int value);
  void TakeTyped(Count* count);
  void Update();  // buttons and the error
  bool IsValid() const;

  const std::function<void(int, int)> chosen_;
  Count rows_, columns_;
};

// Asks whether the row or the column of the caret goes. Shown with CreateOver and ShowAsModal.
class DeleteTableWindow final : public DialogWindow {
 public:
  explicit DeleteTableWindow(std::function<void(bool column)> chosen);
  bool OnKey(const platform::KeyEvent& event) override;
  void SetClosedCallback(std::function<void()> closed) { closed_ = std::move(closed); }  // in a task, however it closed

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnFinalMessage() override;

  const std::function<void(bool)> chosen_;
  std::function<void()> closed_;
};

}  // namespace ui
