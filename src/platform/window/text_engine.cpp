/*
 * Keeps, edits and paints the text of an input field in a QTextDocument and tells a client what
 * has changed. Text, key, pointer and input method events change the document or its cursor and
 * end in Notify, which compares the new state with what the client last heard. For a password a
 * second document with the same number of mask characters is laid out and painted, while edits go
 * to the real one. Text an input method is still composing lives only in the layout of a block,
 * and insertions remove it first. Positions count UTF-16 units.
 */
#include "platform/window/text_engine.h"

#include <QPainter>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <QTextLayout>
#include <algorithm>
#include <optional>

#include "platform/window/offered_data.h"
#include "platform/window/text_rows.h"

namespace platform {
namespace {

// In UTF-16 units, as QString counts them. It holds until SetMaxLength gives another limit.
constexpr int kUsualMaxLength = 32767;

// Line ends as one character, and none of the characters that mean something to the document itself.
QString Clean(QString text, bool multi_line) {
  // Pairs go first, or each would become two line ends.
  text.replace(QStringLiteral("\r\n"), QStringLiteral("\n"));
  for (QChar& c : text) {
    if (c == u'\r' || c == QChar::LineSeparator || c == QChar::ParagraphSeparator) c = u'\n';
  }
  // QTextDocument marks its frames with FDD0 and FDD1 and its embedded objects with the
  // replacement character, so in plain text these would be taken for structure. Of the control
  // characters only line ends and tabs stay.
  text.removeIf([](QChar c) {
    return (c < u' ' && c != u'\n' && c != u'\t') || c == QChar::ObjectReplacementCharacter || c == QChar(0xFDD0) ||
           c == QChar(0xFDD1);
  });
  if (multi_line) return text;
  while (text.endsWith(u'\n')) text.chop(1);  // a copied password often brings one
  // In a single line "a\nb\n" has lost its last line end by now and becomes "a b".
  return text.replace(u'\n', u' ');
}

// Never leaves half a character: if the last unit kept were the first of a surrogate pair, it goes
// too. "ab" and an emoji are 4 units, and a limit of 3 leaves "ab".
void CutAt(QString* text, int length) {
  if (text->size() <= length) return;
  if (length > 0 && text->at(length - 1).isHighSurrogate()) --length;
  text->truncate(length);
}

}  // namespace

struct TextEngine::State {
  explicit State(TextEngineClient* its_client)
      : client(its_client), cursor(&document), text_rows(&document), mask_rows(&mask_document) {
    // Its text is derived from the real document, so there is nothing in it to undo.
    mask_document.setUndoRedoEnabled(false);
    // Fires for each change, including those made by undo and redo, which take the place of the
    // caret from `change_end`. The list of objects is dropped because its positions may have
    // shifted.
    QObject::connect(&document, &QTextDocument::contentsChange, &document, [this](int from, int, int added) {
      change_end = from + added;
      objects.reset();
    });
  }

  // Qt counts a paragraph end that is always there, so an empty document has one character.
  int length() const { return document.characterCount() - 1; }
  bool is_masked() const { return !mask.isNull(); }

  // What is seen. A password has the same positions there, but each letter is the mask.
  TextRows& rows() {
    if (!is_masked()) return text_rows;
    // Filled only when needed. After a third letter the counts are 4 and 3, and the mask gets
    // three characters. Equal counts need nothing, as one mask looks like another.
    if (mask_document.characterCount() != document.characterCount())
      mask_document.setPlainText(QString(length(), mask));
    return mask_rows;
  }
  // Settings go to both, so that switching the mask on or off finds rows that are already set up.
  void ForBoth(const std::function<void(TextRows&)>& change) {
    change(text_rows);
    change(mask_rows);
  }
  const std::vector<std::pair<int, int>>& GetObjects() {
    if (!objects) objects = TextRows::GetObjects(document);
    return *objects;
  }
  // `from` becomes the anchor and `to` the caret, so `from` may be the larger one. Both are kept
  // inside the text.
  void Select(int from, int to) {
    cursor.setPosition(std::clamp(from, 0, length()));
    cursor.setPosition(std::clamp(to, 0, length()), QTextCursor::KeepAnchor);
  }
  // Typed text takes the colour of its place only inside a coloured range, not behind it.
  QTextCharFormat GetTypingFormat() const;
  Rect GetRowsBetween(int a, int b);

  TextEngineClient* const client;
  QTextDocument document, mask_document;
  QTextCursor cursor;
  TextRows text_rows, mask_rows;

  uint32_t color = 0xFF000000, selected_text = 0xFFFFFFFF, selected_ground = 0xFF2463B8;
  bool multi_line = false, wrap = false, read_only = false;
  QChar mask;
  int max_length = kUsualMaxLength, width = 0;

  bool selecting = false;  // the button went down in the text
  // Known from the last Paint; until then it is 0 and page keys move by one row.
  int view_height = 0;
  QTextBlock composing;  // where the text of the input method stands
  int composition_caret = 0;
  std::optional<std::vector<std::pair<int, int>>> objects;  // none: the document has changed
  int change_end = 0;                                       // of the last change of the document
  int typed_until = -1;  // where the last typed text ends; -1: something else came after it

  // What the client has heard.
  Size told_size;
  Rect told_caret;
  int told_anchor = 0, told_position = 0;

  // Dies with the state. Notify watches it to learn whether a client has destroyed the engine
  // during a call.
  const std::shared_ptr<bool> alive = std::make_shared<bool>(true);
};

// Looks at the characters on both sides of the selection, and only if their colours agree does new
// text take that colour. With 2 to 5 coloured, a caret at 3 has colour on both sides; at 2 or 5
// one side is plain, and so is the new text. Nothing but the colour is passed on.
QTextCharFormat TextEngine::State::GetTypingFormat() const {
  QTextCharFormat format;
  // At either end of the text one neighbour is missing, so typed text is plain there.
  if (cursor.selectionStart() == 0 || cursor.selectionEnd() == length()) return format;
  QTextCursor before(cursor), behind(cursor);
  before.setPosition(cursor.selectionStart());
  behind.setPosition(cursor.selectionEnd() + 1);  // a format is that of the character before
  if (before.charFormat().foreground() == behind.charFormat().foreground()) {
    format.setForeground(before.charFormat().foreground());
  }
  return format;
}

Rect TextEngine::State::GetRowsBetween(int a, int b) {
  const Rect first = rows().GetCaret(std::min(a, b)), last = rows().GetCaret(std::max(a, b));
  return {0, first.top, std::max(width, rows().GetSize().width), last.bottom};
}

TextEngine::TextEngine(TextEngineClient* client) : state_(std::make_unique<State>(client)) {}
TextEngine::~TextEngine() = default;

// Called after a change is complete. Any call to the client may destroy the engine, so the
// client's pointer is copied first, and after each call nothing of the state is touched before
// `alive` was asked.
void TextEngine::Notify(Change change) {
  const std::weak_ptr<bool> alive = state_->alive;
  TextEngineClient* const client = state_->client;
  // Once the caret has left the end of the typed text, further typing is a new step for undo.
  if (state_->cursor.position() != state_->typed_until) state_->typed_until = -1;

  // The new values are stored before the client is called. If it changes the engine from there,
  // the inner Notify compares with the present state and does not report the same thing twice.
  const Size size = state_->rows().GetSize(), old_size = std::exchange(state_->told_size, size);
  const int old_anchor = std::exchange(state_->told_anchor, state_->cursor.anchor());
  const int old_position = std::exchange(state_->told_position, state_->cursor.position());
  const bool new_selection = old_anchor != state_->told_anchor || old_position != state_->told_position;
  if (size.width != old_size.width || size.height != old_size.height) {
    client->OnContentSize(size);
    if (alive.expired()) return;
  }
  if (change == kText) {
    client->OnTextChanged();
    if (alive.expired()) return;
  }
  if (new_selection) {
    client->OnSelectionChanged();
    if (alive.expired()) return;
  }
  // Measured only now, because the calls above may have changed the text or the width.
  const Rect caret = state_->rows().GetCaret(state_->cursor.position(), state_->composition_caret);
  const Rect old_caret = std::exchange(state_->told_caret, caret);
  if (caret.left != old_caret.left || caret.top != old_caret.top || caret.bottom != old_caret.bottom) {
    client->OnCaretMoved(caret);
    if (alive.expired()) return;
  }
  if (change != kSelection) {
    // The larger of the old and new sizes, so that what a shrinking text leaves behind is painted
    // over as well.
    const int width = std::max({state_->width, size.width, old_size.width});
    client->OnInvalidate({0, 0, width, std::max(size.height, old_size.height)});
  } else if (new_selection) {
    // The rows from the first to the last of the old and new ends: going from a selection of 2 to
    // 5 to one of 2 to 9 repaints the rows of 2 to 9.
    const int ends[] = {old_anchor, old_position, state_->cursor.anchor(), state_->cursor.position()};
    client->OnInvalidate(state_->GetRowsBetween(*std::ranges::min_element(ends), *std::ranges::max_element(ends)));
  }
}

void TextEngine::SetFont(const FontPtr& font) {
  state_->ForBoth([&](TextRows& rows) { rows.SetFont(font); });
  Notify(kLook);
}

void TextEngine::SetColor(uint32_t color) {
  state_->color = color;
  Notify(kLook);
}

void TextEngine::SetSelectionColors(uint32_t text, uint32_t ground) {
  state_->selected_text = text;
  state_->selected_ground = ground;
  Notify(kLook);
}

void TextEngine::SetAlign(uint32_t flags) {
  state_->ForBoth([&](TextRows& rows) { rows.SetAlign(flags); });
  Notify(kLook);
}

void TextEngine::SetMultiLine(bool on) {
  state_->multi_line = on;
  // Rows wrap only when both settings are on, so the stored one has to be applied again. This also
  // notifies.
  SetWrap(state_->wrap);
}

void TextEngine::SetWrap(bool on) {
  state_->wrap = on;
  state_->ForBoth([&](TextRows& rows) { rows.SetWrap(on && state_->multi_line); });
  Notify(kLook);
}

void TextEngine::SetReadOnly(bool on) {
  // Binds input, Cut and Paste. SetText, Replace and InsertObjects still change the text.
  state_->read_only = on;
}

void TextEngine::SetPasswordCharacter(const std::string& character) {
  const QString mask = QString::fromStdString(character);
  // Only the first UTF-16 unit counts; an empty string switches the mask off.
  state_->mask = mask.isEmpty() ? QChar() : mask[0];
  // Otherwise a text of the same length would go on showing the old mask, as rows() compares only
  // lengths.
  state_->mask_document.clear();
  Notify(kLook);
}

void TextEngine::SetMaxLength(int units) {
  // Zero or less brings back the usual limit. Text that is already there is not cut.
  state_->max_length = units > 0 ? units : kUsualMaxLength;
}

void TextEngine::SetWidth(int width) {
  state_->width = width;
  state_->ForBoth([&](TextRows& rows) { rows.SetWidth(width); });
  Notify(kLook);
}

Size TextEngine::GetNaturalSize(int width) {
  return state_->rows().GetSizeAt(width);
}

std::string TextEngine::GetText() const {
  return GetRange(0, length());
}

std::string TextEngine::GetRange(int from, int to) const {
  QTextCursor range(&state_->document);
  range.setPosition(std::clamp(from, 0, length()));
  range.setPosition(std::clamp(to, 0, length()), QTextCursor::KeepAnchor);
  // Qt gives paragraph ends as a separator of its own, which becomes a plain line end below.
  // Objects are left out, so the result may be shorter than the range.
  QString text = range.selectedText();
  text.remove(QChar::ObjectReplacementCharacter);
  return text.replace(QChar::ParagraphSeparator, u'\n').toStdString();
}

int TextEngine::length() const {
  return state_->length();
}

void TextEngine::SetText(const std::string& text) {
  ShowComposition({}, 0);
  // Switching undo off also empties its history, so nobody can undo back into the text that was
  // here before.
  state_->document.setUndoRedoEnabled(false);
  state_->cursor.select(QTextCursor::Document);
  QString clean = Clean(QString::fromStdString(text), state_->multi_line);
  CutAt(&clean, state_->max_length);
  // Replaces the selected whole. The empty format keeps colours of the old text from passing to
  // the new one.
  state_->cursor.insertText(clean, QTextCharFormat());
  state_->document.setUndoRedoEnabled(true);
  Notify(kText);
}

void TextEngine::GetSelection(int* from, int* to) const {
  *from = state_->cursor.selectionStart();
  *to = state_->cursor.selectionEnd();
}

void TextEngine::SetSelection(int from, int to) {
  // A negative end means the end of the text, so 0 and -1 select everything.
  state_->Select(from, to < 0 ? length() : to);
  Notify(kSelection);
}

void TextEngine::Replace(const std::string& text, bool undoable) {
  // This forgets all earlier steps too, not just the one made here.
  if (!undoable) state_->document.setUndoRedoEnabled(false);
  const bool inserted = Insert(QString::fromStdString(text));
  // An empty text means to delete the selection. A text of which cleaning or the limit leaves
  // nothing is another case, and there the selection stays.
  const bool changed = inserted || (text.empty() && RemoveSelected());
  state_->document.setUndoRedoEnabled(true);
  if (changed) Notify(kText);
}

void TextEngine::SetRangeColor(int from, int to, uint32_t color) {
  QTextCursor range(&state_->document);
  range.setPosition(std::clamp(from, 0, length()));
  range.setPosition(std::clamp(to, 0, length()), QTextCursor::KeepAnchor);
  QTextCharFormat format;
  format.setForeground(QColor::fromRgba(color));
  // The colour belongs to the edit before it: one undo takes back both.
  const bool undoable = state_->document.isUndoAvailable();
  if (undoable) {
    range.joinPreviousEditBlock();
  } else {
    // There is no edit to join, and the colour must not become a step of its own.
    state_->document.setUndoRedoEnabled(false);
  }
  range.mergeCharFormat(format);
  if (undoable) {
    range.endEditBlock();
  } else {
    state_->document.setUndoRedoEnabled(true);
  }
  // The text is the same, so the client is not told of a new one, but a new size would still be
  // reported.
  Notify(kLook);
}

void TextEngine::InsertObjects(const std::vector<std::pair<int, Size>>& objects) {
  if (objects.empty()) return;
  ShowComposition({}, 0);
  // One block, so that a single undo removes all of them.
  state_->cursor.beginEditBlock();
  for (const auto& [id, size] : objects) TextRows::InsertObject(&state_->cursor, id, size);
  state_->cursor.endEditBlock();
  Notify(kText);
}

int TextEngine::GetObject(int position) const {
  const auto& objects = state_->GetObjects();
  // The search relies on the list being sorted by position. 0 is the answer for a place without an
  // object.
  const auto found = std::ranges::lower_bound(objects, position, {}, &std::pair<int, int>::first);
  return found != objects.end() && found->first == position ? found->second : 0;
}

std::vector<std::pair<int, int>> TextEngine::GetObjects() const {
  return state_->GetObjects();
}

int TextEngine::GetPositionAt(Point point) const {
  return state_->rows().GetPositionAt(point);
}
Rect TextEngine::GetCharacterRect(int position) const {
  return state_->rows().GetCharacter(position);
}
int TextEngine::line_count() const {
  return static_cast<int>(state_->rows().GetRows().size());
}

std::string TextEngine::GetLine(int line) const {
  const auto& rows = state_->rows().GetRows();
  // Lines are rows as they are shown, so a wrapped paragraph has several. A number outside them
  // gives an empty text.
  if (line < 0 || line >= static_cast<int>(rows.size())) return {};
  return GetRange(rows[line].start, rows[line].end);
}

void TextEngine::Copy() {
  // A password does not get to the clipboard. An empty selection leaves the clipboard as it is.
  if (state_->is_masked()) return;
  const std::string text = GetRange(state_->cursor.selectionStart(), state_->cursor.selectionEnd());
  if (!text.empty()) SetClipboard({.text = text});
}

void TextEngine::Cut() {
  // Checked before Copy, so that a text that cannot be cut does not change the clipboard either.
  if (state_->is_masked() || state_->read_only) return;
  Copy();
  if (RemoveSelected()) Notify(kText);
}

void TextEngine::Paste() {
  if (state_->read_only) return;
  state_->typed_until = -1;  // a step of its own
  const bool inserted = Insert(QString::fromStdString(GetClipboard().GetText()));
  // Insert has just set it. Without this, letters typed right behind would join the paste and be
  // undone with it.
  state_->typed_until = -1;
  if (inserted) Notify(kText);
}

void TextEngine::Undo() {
  if (!state_->document.isUndoAvailable()) return;
  state_->document.undo();
  // The undo has just reported its change. If it brings back three letters at 4, the caret goes to
  // 7, with nothing selected.
  state_->Select(state_->change_end, state_->change_end);
  Notify(kText);
}

void TextEngine::Redo() {
  if (!state_->document.isRedoAvailable()) return;
  state_->document.redo();
  state_->Select(state_->change_end, state_->change_end);
  Notify(kText);
}

// In place of the selection, as far as the limit allows. False: nothing changed.
bool TextEngine::Insert(QString text) {
  // The composed text has to go before the document changes at the caret, where it is shown.
  ShowComposition({}, 0);
  text = Clean(std::move(text), state_->multi_line);
  QTextCursor& cursor = state_->cursor;
  const int selected = cursor.selectionEnd() - cursor.selectionStart();
  // The selection makes room for what replaces it: with a limit of 10, a length of 10 and 3
  // selected, 3 units fit.
  CutAt(&text, std::max(0, state_->max_length - (length() - selected)));
  // Here the selection is still untouched, so input that does not fit deletes nothing.
  if (text.isEmpty()) return false;
  // What is typed in one go is undone in one go.
  if (!selected && cursor.position() == state_->typed_until && state_->document.isUndoAvailable()) {
    // Typing "ab" opens a step for "a" and sets the mark to 1; "b" arrives at 1 and joins it.
    // After SetText the mark may match as well, but there is no step to join, hence the question
    // whether undo is available.
    cursor.joinPreviousEditBlock();
  } else {
    cursor.beginEditBlock();
  }
  // Takes the place of the selection. The format is worked out first, while the neighbours of the
  // selection are still known.
  cursor.insertText(text, state_->GetTypingFormat());
  cursor.endEditBlock();
  state_->typed_until = cursor.position();
  return true;
}

bool TextEngine::RemoveSelected() {
  // Does not notify: callers do that when their whole change is complete.
  if (!state_->cursor.hasSelection()) return false;
  state_->cursor.removeSelectedText();
  return true;
}

bool TextEngine::OnText(const TextEvent& event) {
  if (state_->read_only) return false;
  const QString text = QString::fromStdString(event.text);
  // Taken as handled even if the limit lets nothing in, so that nobody else uses the key.
  if (event.replaced > 0 ? Correct(text, event.replaced_from, event.replaced) : Insert(text)) Notify(kText);
  return true;
}

// In place of what stands near the caret, which keeps its place in the text behind it.
bool TextEngine::Correct(const QString& text, int from, int replaced) {
  QTextCursor& cursor = state_->cursor;
  ShowComposition({}, 0);
  // The offsets count from a single caret, so a selection has to go first.
  RemoveSelected();
  const int caret = cursor.position();
  from = std::clamp(caret + from, 0, length());
  const int to = std::clamp(from + replaced, from, length());
  state_->Select(from, to);
  const bool changed = text.isEmpty() ? RemoveSelected() : Insert(text);
  // Puts the caret back behind the same letters. In "dont go" with the caret at 7, -7 and 4 with
  // "don't" end at 5, and 5 + 7 - 4 = 8 is again the end. If nothing could be inserted, the range
  // is still selected and the sum gives the old caret.
  if (caret > to) cursor.setPosition(cursor.selectionEnd() + caret - to);
  return changed;
}

bool TextEngine::OnComposition(const CompositionEvent& event) {
  // A composed text would be readable in a password, so there is none.
  if (state_->read_only || state_->is_masked()) return false;
  // The first composed letter replaces the selection, as a typed one would. This is a real change,
  // so the client hears of new text, while the composition itself only changes the look.
  const bool removed = !event.text.empty() && RemoveSelected();
  ShowComposition(QString::fromStdString(event.text), event.caret);
  Notify(removed ? kText : kLook);
  return true;
}

// The text stands at the caret for the eye only: it is no part of the document yet.
void TextEngine::ShowComposition(const QString& text, int caret) {
  if (text.isEmpty() && !state_->composing.isValid()) return;
  state_->cursor.beginEditBlock();  // its end tells the rows
  // The old text is taken from the block that had it, as the caret may be in another one by now.
  if (state_->composing.isValid()) {
    state_->composing.layout()->setPreeditArea(-1, QString());
    state_->composing.layout()->clearFormats();
  }
  state_->composing = text.isEmpty() ? QTextBlock() : state_->cursor.block();
  state_->composition_caret = text.isEmpty() ? 0 : std::clamp(caret, 0, static_cast<int>(text.size()));
  if (!text.isEmpty()) {
    QTextLayout::FormatRange underlined;
    // Preview and underline are placed by their position within the block, not within the
    // document.
    underlined.start = state_->cursor.positionInBlock();
    underlined.length = static_cast<int>(text.size());
    underlined.format.setFontUnderline(true);
    state_->composing.layout()->setPreeditArea(underlined.start, text);
    state_->composing.layout()->setFormats({underlined});
  }
  state_->cursor.endEditBlock();
}

bool TextEngine::OnPointer(const PointerEvent& event) {
  const int position = GetPositionAt(event.position);
  QTextCursor& cursor = state_->cursor;
  if (event.type == PointerEvent::kMove) {
    // The release may have happened elsewhere; a move without the button ends the selecting.
    if (!event.left_held) state_->selecting = false;
    if (!state_->selecting) return false;
    cursor.setPosition(position, QTextCursor::KeepAnchor);
  } else if (event.type == PointerEvent::kUp && event.button == Button::kLeft) {
    // A release belongs to the text only if the press did. Nothing has changed since the last
    // move, so there is no Notify.
    return std::exchange(state_->selecting, false);
  } else if (event.type == PointerEvent::kDoubleClick && event.button == Button::kLeft) {
    cursor.setPosition(position);
    // In a password a double click takes everything, as selecting a word would show where words
    // end.
    cursor.select(state_->is_masked() ? QTextCursor::Document : QTextCursor::WordUnderCursor);
  } else if (event.type == PointerEvent::kDown && event.button == Button::kLeft) {
    state_->selecting = true;
    // With shift the anchor stays, and the selection grows or shrinks to the clicked place.
    cursor.setPosition(position, event.modifiers.shift ? QTextCursor::KeepAnchor : QTextCursor::MoveAnchor);
  } else if (event.type == PointerEvent::kDown && event.button == Button::kRight) {
    // A menu follows: it is for the selection, or for the place that was clicked.
    if (position < cursor.selectionStart() || position > cursor.selectionEnd()) cursor.setPosition(position);
  } else {
    return false;
  }
  Notify(kSelection);
  return true;
}

bool TextEngine::OnKey(const KeyEvent& event) {
  if (!event.down || event.modifiers.alt || event.key == kKeyProcess) return false;
  // The three handle different keys, and the first that returns true ends the search. False leaves
  // the key to others.
  return MoveByKey(event) || DeleteByKey(event) || CommandByKey(event);
}

bool TextEngine::MoveByKey(const KeyEvent& event) {
  QTextCursor& cursor = state_->cursor;
  const bool ctrl = event.modifiers.ctrl, shift = event.modifiers.shift, masked = state_->is_masked();
  QTextCursor::MoveOperation move = QTextCursor::NoMove;
  int times = 1;
  switch (event.key) {
    case kKeyLeft:  // the words of a password are nobody's business
      move = !ctrl ? QTextCursor::Left : masked ? QTextCursor::Start : QTextCursor::WordLeft;
      break;
    case kKeyRight:
      move = !ctrl ? QTextCursor::Right : masked ? QTextCursor::End : QTextCursor::WordRight;
      break;
    case kKeyHome:
      move = ctrl ? QTextCursor::Start : QTextCursor::StartOfLine;
      break;
    case kKeyEnd:
      move = ctrl ? QTextCursor::End : QTextCursor::EndOfLine;
      break;
    case kKeyPageUp:
    case kKeyPageDown: {
      const Rect caret = state_->rows().GetCaret(cursor.position());
      // One row less than fits, so that one stays in sight: a view of 200 with rows of 20 moves by
      // 9. It goes at least one row, also before the first Paint.
      times = std::max(1, state_->view_height / (caret.bottom - caret.top) - 1);
      [[fallthrough]];
    }
    case kKeyUp:
    case kKeyDown:
      // In a single line these keys have no use and are left to others.
      if (!state_->multi_line) return false;
      move = event.key == kKeyUp || event.key == kKeyPageUp ? QTextCursor::Up : QTextCursor::Down;
      break;
    default:
      return false;
  }
  if (cursor.hasSelection() && !shift && !ctrl && (event.key == kKeyLeft || event.key == kKeyRight)) {
    // An arrow only closes a selection, on the side it points to. In left-to-right text Left goes
    // to the start; in right-to-left text the start is on the right, so Left goes to the end.
    const bool to_start = (event.key == kKeyLeft) == (cursor.block().textDirection() == Qt::LeftToRight);
    cursor.setPosition(to_start ? cursor.selectionStart() : cursor.selectionEnd());
  } else {
    cursor.movePosition(move, shift ? QTextCursor::KeepAnchor : QTextCursor::MoveAnchor, times);
  }
  Notify(kSelection);
  return true;
}

bool TextEngine::DeleteByKey(const KeyEvent& event) {
  const bool back = event.key == kKeyBackspace;
  if ((!back && event.key != kKeyDelete) || state_->read_only) return false;
  if (!back && event.modifiers.shift) {
    Cut();
    return true;
  }
  QTextCursor& cursor = state_->cursor;
  const int old_length = length();
  // Delete leaves the caret where it is, so Notify would not see that something came after the
  // typing, and the next letter would join the step of this deletion.
  state_->typed_until = -1;
  if (event.modifiers.ctrl && !cursor.hasSelection()) {
    // With ctrl a password is deleted up to its start or end, so that the places between words do
    // not show.
    const bool masked = state_->is_masked();
    const auto move = back     ? masked ? QTextCursor::Start : QTextCursor::WordLeft
                      : masked ? QTextCursor::End
                               : QTextCursor::WordRight;
    cursor.movePosition(move, QTextCursor::KeepAnchor);
    cursor.removeSelectedText();
  } else if (back) {
    cursor.deletePreviousChar();
  } else {
    cursor.deleteChar();
  }
  // At the edge of the text nothing is deleted and nobody is told, but the key still counts as
  // handled.
  if (length() != old_length) Notify(kText);
  return true;
}

bool TextEngine::CommandByKey(const KeyEvent& event) {
  const bool ctrl = event.modifiers.ctrl, shift = event.modifiers.shift;
  const auto run = [&](void (TextEngine::*command)()) {
    (this->*command)();
    return true;
  };
  // Goes the way of typed text, so a read-only field leaves the key to others, and so does a
  // single line.
  if (event.key == kKeyReturn && !ctrl && state_->multi_line) return OnText({"\n"});
  if (event.key == kKeyInsert && ctrl) return run(&TextEngine::Copy);
  if (event.key == kKeyInsert && shift) return run(&TextEngine::Paste);
  if (!ctrl) return false;
  switch (event.key) {
    case 'A':
      SetSelection(0, -1);
      return true;
    case 'C':
      return run(&TextEngine::Copy);
    case 'X':
      return run(&TextEngine::Cut);
    case 'V':
      return run(&TextEngine::Paste);
    case 'Y':
      // Undo and Redo do not look at read-only themselves, unlike Cut and Paste, so it is checked
      // here.
      return !state_->read_only && run(&TextEngine::Redo);
    case 'Z':
      return !state_->read_only && run(shift ? &TextEngine::Redo : &TextEngine::Undo);
    default:
      return false;
  }
}

void TextEngine::Paint(Canvas* canvas, const Rect& view, Point scroll) {
  // Kept for the page keys, which move by what is visible.
  state_->view_height = view.height();
  canvas->PushClip(view);
  // From here on things are drawn in the coordinates of the text: with the view at 10 and a scroll
  // of 30, what lies at 30 in the text appears at 10.
  canvas->PushTransform(view.left - scroll.x, view.top - scroll.y);
  const QTextCursor& cursor = state_->cursor;
  // The rows get the visible part in the same coordinates. The selection comes from the real
  // document and fits the mask as well, since both have the same positions.
  state_->rows().Paint(
      canvas, {scroll.x, scroll.y, scroll.x + view.width(), scroll.y + view.height()}, state_->color,
      {cursor.selectionStart(), cursor.selectionEnd(), state_->selected_text, state_->selected_ground},
      [&](int id, const Rect& rect, bool selected) { state_->client->DrawObject(id, canvas, rect, selected); });
  canvas->PopTransform();
  canvas->PopClip();
}

}  // namespace platform
