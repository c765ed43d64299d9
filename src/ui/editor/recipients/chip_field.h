#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "ui/editor/recipients/contact_edit.h"

namespace ui {

// The chips of one edit: where they stand among its text, and how they look. A chip that was removed is kept, so that
// an undo brings it back.
class ChipField final : public SupportWeakCallback {
 public:
  struct Range {
    int from = 0, to = 0;
    bool Touches(int position) const { return from <= position && position <= to; }
  };

  explicit ChipField(RichEdit* edit);  // outlives this, or is not asked any more
  RichEdit* edit() const { return edit_; }

  // In place of the range, in one step for the undo. The caret stays where it was in the rest, else behind them.
  void Replace(Range range, const std::vector<ContactEditRecord>& contacts);
  std::vector<ContactEditRecord> GetContacts() const;
  std::vector<ContactEditRecord> GetContactsOutside(Range range) const;
  int GetCount() const { return static_cast<int>(GetChips().size()); }
  int GetWidth() const;

  // Typed text between chips, in its order. None is empty.
  std::vector<Range> GetTexts() const;
  std::optional<Range> GetTextAt(int position) const;  // or that ends there
  std::string GetText(Range range) const { return edit_->GetTextServices()->GetRange(range.from, range.to); }
  std::string FormatRange(Range range) const;  // for the clipboard: chips as addresses, text as it is

  const ContactEditRecord* GetContact(int position) const;  // null: no chip stands there
  int FindChipAt(Point point) const;                        // in the window. -1: none
  Rect GetChipRect(int position) const;

 private:
  std::vector<std::pair<int, int>> GetChips() const { return edit_->GetTextServices()->GetObjects(); }
  Size Measure(const ContactEditRecord& contact) const;
  void Draw(int id, platform::Canvas* canvas, const Rect& rect, bool selected) const;
  void MeasureAgain();

  RichEdit* const edit_;
  std::map<int, ContactEditRecord> contacts_;  // by the id of the object
};

}  // namespace ui
