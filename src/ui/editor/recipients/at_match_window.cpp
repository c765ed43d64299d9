/*
 * Lets somebody pick whom an "@" means and answers through one of two callbacks. While the field
 * is empty it lists the candidates; typed text goes to the helper, whose matches come back through
 * DidMatch. Choosing a row, confirming the text, losing the focus and closing all end in Answer.
 * That takes the callbacks out of their members first, so later calls find them empty and do
 * nothing.
 */
#include "ui/editor/recipients/at_match_window.h"

#include <algorithm>

#include "shared/address_text.h"
#include "shared/mail_address_auto_completion.h"
#include "shared/thread_manager.h"
#include "ui/fields/drop_down_window.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

constexpr int kWidth = 300, kFieldHeight = 32, kEdge = 2, kMostListHeight = 270;

}  // namespace

AtMatchWindow::AtMatchWindow(Candidates candidates, ContactCallback contact_selected, GroupCallback group_selected)
    : candidates_(std::move(candidates)),
      contact_selected_(std::move(contact_selected)),
      group_selected_(std::move(group_selected)) {}

AtMatchWindow* CreateAtMatchWindow(WindowId owner, Point screen, AtMatchWindow::Candidates candidates,
                                   AtMatchWindow::ContactCallback contact_selected,
                                   AtMatchWindow::GroupCallback group_selected) {
  auto* const window = new AtMatchWindow(std::move(candidates), std::move(contact_selected), std::move(group_selected));
  // The rect is only a point. ShowList reads its left and top from the window later and gives it a
  // size.
  if (!window->Create({.kind = WindowOptions::kTool, .owner = owner, .rect = {screen.x, screen.y, screen.x, screen.y}}))
    return nullptr;
  window->ShowWindow();
  return window;
}

void AtMatchWindow::InitWindow() {
  text_ = FindControl<RichEdit>("rchedt_match_text");
  list_box_ = FindControl<ListBox>("match_list");
  // Made here because it needs the list box, which is found only now; hence the optional.
  list_.emplace(list_box_, "mail_write_window/at_match_list/at_match_item.xml",
                [this](const MatchChoice& choice) { Answer(choice); });
  text_->AttachTextChange([this](const EventArgs&) {
    OnTextChanged();
    return true;
  });
  text_->SetFocus();
  ShowCandidates();
}

void AtMatchWindow::OnTextChanged() {
  const std::string text(Trim(text_->GetText()));
  if (text.empty()) {
    // Matches for text that has since been deleted must not replace the candidates.
    helper_.Cancel();
    return ShowCandidates();
  }
  helper_.Start(text, [this](const std::string& typed, const RecipientMatches& matches) { DidMatch(typed, matches); });
}

void AtMatchWindow::ShowCandidates() {
  std::vector<qx::MatchContactResult> contacts;
  for (const auto& [address, name] : candidates_) contacts.push_back({.Name = name, .Email = address});
  list_->ShowContacts(contacts);
  ShowList();
}

void AtMatchWindow::DidMatch(const std::string& text, const RecipientMatches& matches) {
  constexpr size_t kMostAddresses = 25;
  // Without a matching contact or group, up to 25 completed addresses are offered instead.
  if (!matches.empty()) {
    list_->ShowMatches(matches, MatchList::kContactsFirst);
  } else {
    std::vector<std::string> addresses;
    shared::MailAddressAutoCompletion::GetInstance()->GetSuggestions(text, kMostAddresses, &addresses);
    list_->ShowAddresses(addresses);
  }
  list_->SelectFor(text);
  ShowList();
}

// The window is as high as its rows.
void AtMatchWindow::ShowList() {
  // At 96 DPI, rows of 90 give a window of 32 + 90 + 2 * 2 = 126. Longer lists stop at 270, which
  // makes 306.
  const int height = std::min(list_->GetHeight(), ScaleInt(kMostListHeight));
  list_box_->SetVisible(height > 0);
  const Rect place = GetPos();
  const Rect point = {place.left, place.top, place.left + 1, place.top};
  const Rect area = Deflate(platform::GetMonitorAt(point).work_area, GetShadowCorner());
  const Size size = {ScaleInt(kWidth), ScaleInt(kFieldHeight) + height + 2 * ScaleInt(kEdge)};
  SetPos(PlaceDropDown(point, size, true, area, 0));
}

bool AtMatchWindow::OnKey(const platform::KeyEvent& event) {
  if (!event.down) return WindowEx::OnKey(event);
  switch (event.key) {
    case platform::kKeyDown:
    case platform::kKeyUp:
      list_->Move(event.key == platform::kKeyDown ? 1 : -1);
      return true;
    case platform::kKeyReturn:
    case platform::kKeyTab:
      // Without a selected row, the typed text itself is the answer.
      if (!list_->ChooseSelected()) Commit();
      return true;
    case platform::kKeyEscape:
      Commit();
      return true;
    case platform::kKeyBackspace:
      // Backspace in an empty field gives up: the answer is then a contact with an empty name.
      if (text_->GetTextLength() > 0) break;
      Commit();
      return true;
    default:
      break;
  }
  return WindowEx::OnKey(event);
}

void AtMatchWindow::OnFocus(bool focused) {
  // The base class may destroy the window in its handler, so the flag is taken before and asked
  // after.
  const WeakFlag alive = GetWeakFlag();
  WindowEx::OnFocus(focused);
  if (!focused && !alive.expired()) Commit();
}

void AtMatchWindow::OnClose() {
  // Does nothing if an answer was given already, so a close that comes from Answer does not answer
  // twice.
  Commit();
  WindowEx::OnClose();
}

void AtMatchWindow::Commit() {
  const std::string text(Trim(text_->GetText()));
  const std::string user = shared::GetMailUser(text);
  Answer({user.empty() ? qx::MatchContactResult{.Name = text} : qx::MatchContactResult{.Name = user, .Email = text}});
}

void AtMatchWindow::Answer(const MatchChoice& choice) {
  // Emptied before Close, which can lead back here through OnFocus or OnClose.
  const ContactCallback contact_selected = std::exchange(contact_selected_, nullptr);
  const GroupCallback group_selected = std::exchange(group_selected_, nullptr);
  if (!contact_selected && !group_selected) return;
  helper_.Cancel();
  if (choice.group && group_selected) {
    // The task holds copies of the callback and of the choice, so it does not need the window any
    // more.
    shared::PostTaskToMain([=] { group_selected(choice.group); });
  } else if (!choice.group && contact_selected) {
    shared::PostTaskToMain([=] { contact_selected(choice.contact); });
  }
  Close(1);
}

}  // namespace ui
