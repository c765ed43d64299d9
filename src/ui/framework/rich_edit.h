#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/window/font.h"
#include "platform/window/text_engine.h"
#include "ui/framework/scrollable_box.h"
#include "ui/framework/window.h"

namespace ui {

// Every text that can be edited or selected. Positions count UTF-16 units, an object among the text is one; -1: the
// end.
class RichEdit : public ScrollableBox, public IUIMessageFilter, public platform::TextEngineClient {
 public:
  RichEdit();
  ~RichEdit() override;

  std::string GetText() const;
  virtual void SetText(std::string_view text);
  int GetTextLength() const;
  void GetSel(int* from, int* to) const;
  void SetSel(int from, int to);
  void SetSelAll() { SetSel(0, -1); }
  void SetSelNone();
  std::string GetSelText() const;
  void ReplaceSel(std::string_view text, bool can_undo);
  void AppendText(std::string_view text, bool can_undo);
  std::string GetLine(int line) const;
  int GetLineCount() const;
  int CharFromPos(Point point) const;  // in the window
  Point PosFromChar(int position) const;
  void Copy();
  void Paste();
  void AppendLinkText(std::string_view text, std::string_view color, std::string_view data);
  bool GetLinkAtPoint(Point point, std::string* data) const;
  platform::TextEngine* GetTextServices() const { return engine_.get(); }  // null before the edit is in a window
  Size GetNaturalSize(int width) const;                                    // 0: as wide as the longest line
  // Draws an object that was inserted into the engine.
  using DrawObjectCallback = std::function<void(int id, platform::Canvas* canvas, const Rect& rect, bool selected)>;
  void SetDrawObjectCallback(DrawObjectCallback callback) { draw_object_ = std::move(callback); }

  void SetRich(bool on);
  void SetReadOnly(bool on);
  bool IsReadOnly() const;
  void SetPassword(bool on);
  void SetPasswordChar(std::string_view character);
  void SetMultiLine(bool on);
  bool IsMultiLine() const;
  void SetWordWrap(bool on);
  void SetNoHideSel(bool on);
  void SetLimitText(int length);  // 0 or less: 32,767
  void SetNumberOnly();
  void SetNoSpace();
  void SetCaretHiddenWhenReadOnly();
  void SetDeselectOnKillFocus(bool on);
  void SetTextChangeSuppressed(bool on);
  void SetFont(int index);
  void SetFont(const platform::FontSpec& font);
  platform::FontPtr GetFont() const;
  void SetPromptFont(int index);
  void SetPromptText(std::string_view text);
  void SetPromptTextId(std::string_view id);
  std::string GetPromptText() const;
  void SetFocusedImage(std::string_view image);
  virtual void SetTextColor(std::string_view name);
  void SetSelChangeCallback(std::function<void(platform::TextEngine*)> callback);
  void SetReEstimateCallback(std::function<void(RichEdit*)> callback);

  bool DragsWindow() const override { return false; }
  Point GetChildScroll(const Control* child) const override { return {}; }
  Size EstimateSize(Size available) override;
  void SetPos(const Rect& rect) override;
  void SetReEstimateSize() override;
  void SetEnabled(bool enabled) override;
  void SetScrollPos(Size position) override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  void HandleMessage(const EventArgs& args) override;
  void Paint(platform::Canvas* canvas, const Rect& paint) override;

  bool OnPointer(const platform::PointerEvent& event) override;
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnText(const platform::TextEvent& event) override;
  bool OnComposition(const platform::CompositionEvent& event) override;

  void OnTextChanged() override;
  void OnSelectionChanged() override;
  void OnCaretMoved(const Rect& caret) override;
  void OnContentSize(Size size) override;
  void OnInvalidate(const Rect& rect) override;
  void DrawObject(int id, platform::Canvas* canvas, const Rect& rect, bool selected) override;

 protected:
  void DoInit() override;
  void PaintStatusImage(platform::Canvas* canvas) override;

 private:
  std::unique_ptr<platform::TextEngine> engine_;
  DrawObjectCallback draw_object_;
};

int CountDisplayWidth(std::string_view text);  // 1 for printable ASCII, 2 for every other character
std::string GetPasswordEditText(const RichEdit& edit);

}  // namespace ui
