#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/window/font.h"
#include "platform/window/text_engine.h"
#include "ui/framework/scrollable_box.h"
#include "ui/framework/window.h"

namespace ui {

// Every text that can be edited or selected. Positions count UTF-16 units, an object among the text is one; -1: the
// end. Points are in the window, where things are seen. What changes the text tells of it and so may destroy the edit.
class RichEdit : public ScrollableBox, private IUIMessageFilter, private platform::TextEngineClient {
 public:
  RichEdit();
  ~RichEdit() override;

  // Text.
  std::string GetText() const { return engine_.GetText(); }  // without objects
  virtual void SetText(std::string_view text);               // forgets undo and links
  int GetTextLength() const { return engine_.length(); }
  void GetSel(int* from, int* to) const { engine_.GetSelection(from, to); }  // equal: the caret
  void SetSel(int from, int to);
  void SetSelAll() { SetSel(0, -1); }
  void SetSelNone();  // the caret stays at the end of what was selected
  std::string GetSelText() const;
  void ReplaceSel(std::string_view text, bool can_undo);
  void AppendText(std::string_view text, bool can_undo);
  std::string GetLine(int line) const { return engine_.GetLine(line); }
  int GetLineCount() const { return engine_.line_count(); }
  int CharFromPos(Point point) const;
  Point PosFromChar(int position) const;
  void Copy() { engine_.Copy(); }
  void Paste() { engine_.Paste(); }
  // In place of the selection, in a rich edit only. A press on it raises kEventLinkClick.
  void AppendLinkText(std::string_view text, std::string_view color, std::string_view data);
  bool GetLinkAtPoint(Point point, std::string* data) const;
  Size GetNaturalSize(int width);  // with room for the caret. 0: as wide as the longest line

  // For objects among the text. They are drawn by a callback and made anew in SetReEstimateCallback, which runs after a
  // change of the scale.
  platform::TextEngine* GetTextServices() { return &engine_; }
  using DrawObjectCallback = std::function<void(int id, platform::Canvas* canvas, const Rect& rect, bool selected)>;
  void SetDrawObjectCallback(DrawObjectCallback callback) { draw_object_ = std::move(callback); }
  void SetReEstimateCallback(std::function<void(RichEdit*)> callback) { re_estimated_ = std::move(callback); }
  void SetSelChangeCallback(std::function<void(platform::TextEngine*)> callback) { selected_ = std::move(callback); }

  // Rules.
  void SetRich(bool on) { rich_ = on; }
  void SetReadOnly(bool on);
  bool IsReadOnly() const { return read_only_; }
  void SetPassword(bool on);
  void SetPasswordChar(std::string_view character);
  void SetMultiLine(bool on);
  bool IsMultiLine() const { return multi_line_; }
  void SetWordWrap(bool on);
  void SetLimitText(int length) { engine_.SetMaxLength(length); }  // 0 or less: 32,767
  void SetNumberOnly() { number_only_ = true; }                    // this and the next one: for what is typed
  void SetNoSpace() { no_space_ = true; }
  void SetTextChangeSuppressed(bool on) { text_change_suppressed_ = on; }
  void SetDeselectOnKillFocus(bool on) { deselects_ = on; }

  // Looks.
  void SetNoHideSel(bool on);  // what is selected shows also without the focus
  void SetCaretHiddenWhenReadOnly() { caret_hidden_when_read_only_ = true; }
  void SetFont(int index);
  void SetFont(const platform::FontSpec& font);  // its size as given, at every scale
  platform::FontPtr GetFont() const;
  void SetPromptFont(int index);
  void SetPromptText(std::string_view text);
  void SetPromptTextId(std::string_view id);
  std::string GetPromptText() const;
  void SetFocusedImage(std::string_view image);
  bool ShowsFocus() const { return !read_only_ && !focused_image_.empty(); }
  virtual void SetTextColor(std::string_view name);

  bool DragsWindow() const override { return false; }
  bool TakesTabInRows() const override { return true; }
  platform::TextAround GetTextAround() const override;
  void SetFocusByKey() override;  // selects the text of one line
  FocusRing GetFocusRing() const override { return ShowsFocus() ? FocusRing::kField : FocusRing::kNone; }
  void EnsureVisible(const Rect&) override {}  // what lies in it does not scroll
  CursorType GetCursorType() const override;
  using PlaceHolder::SetWindow;
  void SetWindow(Window* window, Box* parent, bool init) override;
  void SetReEstimateSize() override;
  void SetEnabled(bool enabled) override;
  void EndDown(bool arrange = true, bool animate = true) override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  void HandleMessage(const EventArgs& args) override;
  void CancelPress() override;

 protected:
  void DoInit() override;
  bool IsTabStop() const override { return !read_only_; }
  bool NeedsKeys() const override { return true; }  // also to copy what is only read
  Rect GetPartToShow() const override;              // of several lines that with the caret
  Size EstimateText(Size available, bool* by_width) override;
  void PlaceContent() override;
  void DidScroll() override;
  Point GetContentShift() const override { return {}; }  // only the text scrolls
  void PaintStatusImage(platform::Canvas* canvas) override;
  void PaintText(platform::Canvas* canvas) override;

 private:
  struct Link {
    int from, to;
    std::string data;
  };

  // While it has the focus, the edit sees keys before its window does.
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnText(const platform::TextEvent& event) override;
  bool OnComposition(const platform::CompositionEvent& event) override;
  bool ShowWhenTyped(const std::function<bool()>& type);
  bool HasKeys() const { return IsFocused() && IsVisible() && IsEnabled(); }

  void OnTextChanged() override;
  void OnSelectionChanged() override;
  void OnCaretMoved(const Rect& caret) override;
  void OnContentSize(Size size) override;
  void OnInvalidate(const Rect& rect) override;
  void DrawObject(int id, platform::Canvas* canvas, const Rect& rect, bool selected) override;

  void TakeFocus();
  bool GiveUpFocus();  // false: the edit is gone
  void UpdateInputMethod();
  void Press(const EventArgs& args);
  void SelectTo(Point point);

  void ApplyFont();
  void ApplyColors();
  void PlaceText();
  void FitText();
  void ScrollText(Point to);
  void ScrollToCaret();
  Point GetTextOrigin() const;            // in the layout
  Point ToText(Point point) const;        // from the window
  Rect ToWindow(const Rect& rect) const;  // from the text

  int GetCaretWidth() const { return Scale(1); }
  void ShowCaret();
  void PaintPrompt(platform::Canvas* canvas) const;
  void PaintCaret(platform::Canvas* canvas) const;

  platform::TextEngine engine_{this};
  DrawObjectCallback draw_object_;
  std::function<void(RichEdit*)> re_estimated_;
  std::function<void(platform::TextEngine*)> selected_;
  std::vector<Link> links_;

  bool rich_ = false, read_only_ = false, password_ = false, multi_line_ = true;
  bool want_tab_ = true;           // tabs go into the text
  bool want_return_ = false;       // Enter does not
  bool return_with_ctrl_ = false;  // only Ctrl+Enter does not
  bool number_only_ = false, no_space_ = false;
  bool text_change_suppressed_ = false;
  bool deselects_ = true;
  bool always_shows_selection_ = false, caret_hidden_when_read_only_ = false;
  std::string password_character_;

  int font_, prompt_font_;
  platform::FontPtr own_font_;  // null: the one with the number
  std::string text_color_, normal_text_color_, disabled_text_color_, prompt_color_, caret_color_;
  std::string prompt_text_, prompt_text_id_;
  Image focused_image_;
  uint32_t align_ = 0;  // TextFlags

  Rect view_;       // where text is seen, in the layout
  Size text_size_;  // what it takes there
  Point scroll_;    // how far it is moved, also without bars
  bool placing_text_ = false;
  bool follows_caret_ = false;  // until somebody scrolls away from it
  bool composing_ = false;
  Rect caret_;  // in the text
  bool caret_on_ = false;
  WeakCallbackFlag blink_, drag_scroll_;
};

int CountDisplayWidth(std::string_view text);  // 1 for printable ASCII, 2 for every other character
std::string GetPasswordEditText(const RichEdit& edit);

}  // namespace ui
