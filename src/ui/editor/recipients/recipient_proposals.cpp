/*
 * Starts a search for each typed text, shows its answer in a window, and decides what becomes of
 * keys that are pressed before the answer is there. Update marks the search as pending, OnKey and
 * TakesBlank may hold one key meanwhile, and DidMatch shows or hides the window and then acts on
 * that key. Hide cancels the search and resets the shared state.
 */
#include "ui/editor/recipients/recipient_proposals.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "shared/mail_address_auto_completion.h"
#include "shared/pinyin.h"

namespace ui {
namespace {

// Then the list would only hide the subject.
bool IsAllTyped(const std::string& typed, const RecipientMatches& matches) {
  const auto is_typed = [&](const auto& contact) { return platform::EqualsIgnoringCase(contact.Email, typed); };
  // The test for emptiness is needed because all_of holds for empty lists; without it no address
  // suggestions would ever be shown.
  return !matches.empty() && matches.mail_groups.empty() && matches.groups.empty() &&
         std::ranges::all_of(matches.recent, is_typed) && std::ranges::all_of(matches.others, is_typed);
}

}  // namespace

RecipientProposals::RecipientProposals(MatchList::ChooseCallback chosen,
                                       std::function<void(const std::string&)> deleted, std::function<void(int)> go_on)
    : chosen_(std::move(chosen)), deleted_(std::move(deleted)), go_on_(std::move(go_on)) {}

RecipientProposals::~RecipientProposals() {
  if (window_) window_->Destroy();
}

void RecipientProposals::Update(WindowId owner, const std::string& typed, const Rect& line,
                                std::set<std::string> present) {
  if (typed.empty()) return Hide();
  // A key that was held for another text must not choose from the answer to this one. The same
  // text again keeps it.
  if (typed != typed_) held_key_ = 0;
  typed_ = typed;
  present_ = std::move(present);
  waiting_ = true;
  helper_.Start(typed, [this, owner, line](const std::string& text, const RecipientMatches& matches) {
    DidMatch(owner, text, matches, line);
  });
}

void RecipientProposals::DidMatch(WindowId owner, const std::string& typed, RecipientMatches matches,
                                  const Rect& line) {
  constexpr size_t kMostAddresses = 25;
  waiting_ = false;
  // Filtered before anything is tested: if all who were found are present already, the answer
  // counts as empty and address suggestions get their turn.
  for (qx::ContactMatches* contacts : {&matches.recent, &matches.others}) {
    std::erase_if(*contacts, [this](const auto& contact) { return present_.contains(contact.Email); });
  }
  names_.clear();
  for (const qx::ContactMatches* contacts : {&matches.recent, &matches.others}) {
    for (const auto& contact : *contacts) names_.push_back(platform::ToLowerAscii(contact.Name));
  }
  for (const auto& group : matches.groups) names_.push_back(platform::ToLowerAscii(group->Name));
  for (const auto& group : matches.mail_groups) names_.push_back(platform::ToLowerAscii(group.Name));
  // Taken out at once, so that it acts a single time and survives Hide, which clears the member. A
  // blank with which some name goes on belongs to the text, so it neither chooses nor goes to
  // `go_on_`. This needs the new names_.
  int key = std::exchange(held_key_, 0);
  if (key == platform::kKeySpace && ExpectsBlank()) key = 0;
  std::vector<std::string> addresses;
  if (matches.empty() && !typed.contains(' '))  // which no address holds
    shared::MailAddressAutoCompletion::GetInstance()->GetSuggestions(typed, kMostAddresses, &addresses);
  if ((matches.empty() && addresses.empty()) || IsAllTyped(typed, matches)) {
    Hide();
    if (key) go_on_(key);
    return;
  }
  if (!window_) window_ = MatchInputWindow::Make(owner, ToWeakCallback(chosen_), ToWeakCallback(deleted_));
  if (!window_) return;
  if (matches.empty()) {
    window_->ShowAddresses(typed, addresses, line);
  } else {
    window_->ShowResults(typed, matches, line);
  }
  // For Tab, Choose calls `go_on_` itself and returns true, so the key is not passed on twice.
  if (key && !Choose({.key = key})) go_on_(key);
}

// Tab takes the proposal and leads on as well.
bool RecipientProposals::Choose(const platform::KeyEvent& event) {
  // Taking a row runs the callback, which may destroy this object; `go_on_` must not be touched
  // then.
  const WeakFlag alive = GetWeakFlag();
  if (!window_ || !window_->OnOwnerKey(event)) return false;
  if (event.key == platform::kKeyTab && !alive.expired()) go_on_(event.key);
  return true;
}

// Nobody must get a mail because he was proposed for the letters before the last one. So who is faster than the answer
// waits for it, but not when he has typed a whole address.
bool RecipientProposals::OnKey(const platform::KeyEvent& event) {
  const platform::Modifiers& held = event.modifiers;
  const bool ends = event.key == platform::kKeyReturn || event.key == platform::kKeyTab;
  if (held_key_ == platform::kKeySpace) held_key_ = 0;  // the text goes on behind the blank, or that is deleted
  const bool chooses = (ends || event.key == platform::kKeySpace) && !held.ctrl && !held.alt && !held.shift;
  if (!waiting_ || !chooses) return Choose(event);
  // A blank is not held here but in TakesBlank. Return behind "ann" is held until the answer
  // comes; behind a whole address it is left to the caller at once.
  if (!ends || !shared::GetMailUser(typed_).empty()) return false;
  held_key_ = event.key;
  return true;
}

bool RecipientProposals::TakesBlank() {
  // Once the answer is there, or behind a whole address, the names at hand decide. Otherwise the
  // blank counts as taken and waits for DidMatch.
  if (!waiting_ || !shared::GetMailUser(typed_).empty()) return ExpectsBlank();
  held_key_ = platform::kKeySpace;
  return true;
}

// Somebody's name goes on with one behind what is typed: "anna berg", "li na" for 李娜.
bool RecipientProposals::ExpectsBlank() const {
  if (typed_.empty()) return false;
  const std::string typed = platform::ToLowerAscii(typed_) + " ";
  const auto* const pinyin = shared::PinyinTranslator::GetInstance();
  return std::ranges::any_of(names_, [&](const std::string& name) {
    // The text must start the name or a word in it, and a blank must follow. In "anna berg smith",
    // "berg " is found at 5 behind a blank and counts; "erg " at 6 follows a "b" and does not.
    const size_t at = name.find(typed);
    return at == 0 || (at != std::string::npos && name[at - 1] == ' ') || pinyin->BeginsWithSyllables(name, typed);
  });
}

void RecipientProposals::Hide() {
  // Cancelled first, so that the answer to a text that is gone does not bring the window back.
  helper_.Cancel();
  typed_.clear();
  names_.clear();
  waiting_ = false;
  held_key_ = 0;
  if (IsShown()) window_->Hide();
}

}  // namespace ui
