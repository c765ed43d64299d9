/*
 * Keeps recipients as embedded objects in a rich edit. Each object takes one position in the text,
 * and its id leads to a record in contacts_. The edit calls back to draw an object and to measure
 * the objects anew when the scale changes. Replace is the one way in for new chips; the other
 * methods read positions and ids from the text engine each time, so they follow deletions and undo
 * without any bookkeeping here.
 */
#include "ui/editor/recipients/chip_field.h"

#include <algorithm>

#include "ui/editor/recipients/address_input.h"
#include "ui/framework/global_resources.h"

namespace ui {
namespace {

// At 96 DPI. Chips fill the height of a line; what is left free parts them from each other.
constexpr int kHeight = 24, kLongest = 200, kTextInset = 9;
// Taken off inside the object's rect: a chip that is 24 high is painted 22 high.
constexpr Rect kGap = {2, 1, 2, 1};

}  // namespace

// Both callbacks are weak, so the edit may go on calling after this object is gone.
ChipField::ChipField(RichEdit* edit) : edit_(edit) {
  edit->SetRich(true);
  edit->SetDrawObjectCallback(ToWeakCallback(
      [this](int id, platform::Canvas* canvas, const Rect& rect, bool selected) { Draw(id, canvas, rect, selected); }));
  edit->SetReEstimateCallback(ToWeakCallback([this](RichEdit*) { MeasureAgain(); }));
}

Size ChipField::Measure(const ContactEditRecord& contact) const {
  const int text = platform::MeasureText(contact.display_name, edit_->GetFont(), platform::kTextSingleLine).width;
  const Window& window = *edit_->GetWindow();
  // At 96 DPI the frame is 2 + 2 + 2 * 9 = 22: a name of 50 makes a chip of 72. One of 300 would
  // make 322 and is held to 200, where Draw ends it with an ellipsis.
  const int frame = window.ScaleInt(kGap.left + kGap.right + 2 * kTextInset);
  return {std::min(text + frame, window.ScaleInt(kLongest)), window.ScaleInt(kHeight)};
}

void ChipField::Draw(int id, platform::Canvas* canvas, const Rect& rect, bool selected) const {
  const auto found = contacts_.find(id);
  if (found == contacts_.end()) return;
  const ContactEditRecord& contact = found->second;
  // The rest of the colour's name follows below, as in "bk_ole_valid_select".
  const std::string ground = contact.valid ? "bk_ole_valid_" : "bk_ole_invalid_";
  const auto scale = [this](int length) { return edit_->GetWindow()->ScaleInt(length); };
  const Rect chip = {rect.left + scale(kGap.left), rect.top + scale(kGap.top), rect.right - scale(kGap.right),
                     rect.bottom - scale(kGap.bottom)};
  const int round = chip.height();
  canvas->FillRoundRect(chip, {round, round}, GetColorByName(ground + (selected ? "select" : "normal")));
  const Rect text = {chip.left + scale(kTextInset), chip.top, chip.right - scale(kTextInset) + 1, chip.bottom};
  canvas->DrawText(text, contact.display_name, edit_->GetFont(),
                   GetColorByName(selected ? "ole_text_select" : "ole_text_normal"),
                   platform::kTextVCenter | platform::kTextSingleLine | platform::kTextEllipsis);
}

// The scale has changed. The objects keep their ids, and the caret its place.
void ChipField::MeasureAgain() {
  const auto chips = GetChips();
  if (chips.empty()) return;
  int from = 0, to = 0;
  edit_->GetSel(&from, &to);
  edit_->SetTextChangeSuppressed(true);
  // Each object is replaced by itself in a new size. It takes one position before and after, so
  // the positions read at the start stay right.
  for (const auto& [position, id] : chips) {
    edit_->SetSel(position, position + 1);
    edit_->GetTextServices()->InsertObject(id, Measure(contacts_[id]));
  }
  edit_->SetTextChangeSuppressed(false);
  edit_->SetSel(from, to);
}

void ChipField::Replace(Range range, const std::vector<ContactEditRecord>& contacts) {
  int from = 0, to = 0;
  edit_->GetSel(&from, &to);
  const int count = static_cast<int>(contacts.size());
  // For the range 5 to 8 and two contacts, a caret at 3 stays, one at 10 goes to 10 - 3 + 2 = 9,
  // and one from 5 to 8 goes to 7, behind the new chips.
  const int caret = to < range.from ? to : to > range.to ? to - (range.to - range.from) + count : range.from + count;
  std::vector<std::pair<int, Size>> objects;
  for (const ContactEditRecord& contact : contacts) {
    // Records are not erased from the map, so its size plus one is an id that no chip has had, not
    // even one that an undo may bring back.
    const int id = static_cast<int>(contacts_.size()) + 1;
    contacts_.emplace(id, contact);
    objects.emplace_back(id, Measure(contact));
  }
  // What hears of the change finds the caret in its place.
  const WeakFlag alive = GetWeakFlag();
  edit_->SetTextChangeSuppressed(true);
  edit_->SetSel(range.from, range.to);
  if (objects.empty()) {
    edit_->ReplaceSel("", true);
  } else {
    edit_->GetTextServices()->InsertObjects(objects);
  }
  edit_->SetSel(caret, caret);
  edit_->SetTextChangeSuppressed(false);
  if (!alive.expired() && edit_->GetWindow()) edit_->GetWindow()->SendEvent(edit_, kEventTextChange);
}

std::vector<ContactEditRecord> ChipField::GetContacts() const {
  // An empty range holds no position, so nobody is left out.
  return GetContactsOutside({-1, -1});
}

std::vector<ContactEditRecord> ChipField::GetContactsOutside(Range range) const {
  std::vector<ContactEditRecord> contacts;
  for (const auto& [position, id] : GetChips()) {
    const auto found = contacts_.find(id);
    const bool inside = position >= range.from && position < range.to;
    if (!inside && found != contacts_.end()) contacts.push_back(found->second);
  }
  return contacts;
}

// The sum of the chips alone; typed text between them is not counted.
int ChipField::GetWidth() const {
  int width = 0;
  for (const ContactEditRecord& contact : GetContacts()) width += Measure(contact).width;
  return width;
}

// The texts are the gaps between chips. With a length of 7 and chips at 2 and 3 they are 0 to 2
// and 4 to 7; the empty gap between the chips is dropped.
std::vector<ChipField::Range> ChipField::GetTexts() const {
  std::vector<Range> texts;
  int begin = 0;
  const auto end_at = [&](int end) {
    if (end > begin) texts.push_back({begin, end});
    begin = end + 1;
  };
  for (const auto& [position, id] : GetChips()) end_at(position);
  end_at(edit_->GetTextLength());
  return texts;
}

std::optional<ChipField::Range> ChipField::GetTextAt(int position) const {
  // At most one text can touch a position, because a chip of one position lies between any two.
  for (const Range& text : GetTexts()) {
    if (text.Touches(position)) return text;
  }
  return std::nullopt;
}

std::string ChipField::FormatRange(Range range) const {
  std::string text;
  int begin = range.from;
  for (const auto& [position, id] : GetChips()) {
    const ContactEditRecord* const contact = GetContact(position);
    if (position < range.from || position >= range.to || !contact) continue;
    if (position > begin) text += GetText({begin, position}) + ";";
    text += FormatContact(contact->display_name, contact->address) + ";";
    begin = position + 1;
  }
  return text + GetText({begin, range.to});
}

// The pointer stays good when chips are added or removed, as a map does not move its records and
// none is erased.
const ContactEditRecord* ChipField::GetContact(int position) const {
  const auto found = contacts_.find(edit_->GetTextServices()->GetObject(position));
  return found == contacts_.end() ? nullptr : &found->second;
}

Rect ChipField::GetChipRect(int position) const {
  const ContactEditRecord* const contact = GetContact(position);
  if (!contact) return {};
  const Point corner = edit_->PosFromChar(position);
  const Size size = Measure(*contact);
  return {corner.x, corner.y, corner.x + size.width, corner.y + size.height};
}

int ChipField::FindChipAt(Point point) const {
  const int gap = edit_->CharFromPos(point);  // the nearest one between two characters
  // The nearest gap may be the left or the right edge of the chip under the point, so the chips on
  // both sides are tried.
  for (const int position : {gap - 1, gap}) {
    if (GetChipRect(position).Contains(point)) return position;
  }
  return -1;
}

}  // namespace ui
