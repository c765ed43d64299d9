#pragma once

#include <functional>
#include <string>

#include "ui/fields/drop_down_window.h"

namespace ui {

// A row with a text, and a mark when it is the current one.
class ComboListElement : public ButtonBox {
 public:
  ComboListElement(std::string key, std::string text, bool current);
  const std::string& GetKey() const { return key_; }
  const std::string& GetEntryText() const { return entry_text_; }
  bool IsCurrent() const { return current_; }

 protected:
  void DoInit() override;
  virtual std::string GetSkin() const { return "extend_control/combo_item.xml"; }

 private:
  const std::string key_, entry_text_;
  const bool current_;
};

// What the two lists share: they are no higher than their rows, and without rows they close at once.
class ComboListBase : public DropDownList {
 public:
  std::string GetSkinFolder() const override { return "combo"; }
  std::string GetSkinFile() const override { return "combo.xml"; }
  void InitWindow() override;

 protected:
  bool CreateBelow(WindowId parent, const Rect& field, Size size);
  void ShowRows(int gap);

 private:
  Rect field_;
  Size size_;
};

// The list of a ComboBox.
class ComboListView final : public ComboListBase {
 public:
  using ChoiceCallback = std::function<void(const std::string& key, const std::string& text)>;

  bool CreateAt(WindowId parent, const Rect& field, Size size) { return CreateBelow(parent, field, size); }
  void AddElement(ComboListElement* element);
  void Show(ChoiceCallback callback);

  std::string GetWindowClassName() const override { return "ComboListView"; }

 private:
  ChoiceCallback callback_;
};

// A list of rows that its owner makes. The callback hears the row that was clicked, and then null however it closed.
class ComboList final : public ComboListBase {
 public:
  using ChoiceCallback = std::function<void(ButtonBox* row)>;

  bool CreateAt(WindowId parent, int x, int y, Size size);  // on the screen, in pixels. False: use it no more
  void AddElement(ButtonBox* row, bool current = false);    // of a fixed height
  void Show(ChoiceCallback callback);

  std::string GetWindowClassName() const override { return "ComboList"; }

 private:
  void OnFinalMessage() override;

  ChoiceCallback callback_;
};

}  // namespace ui
