/*
 * Turns the content of the search box into a search and shows the search panel in place of the
 * folder tree until the box is empty. A change of the text goes to OnTextChanged, which calls
 * StartSearch after a short pause; DidSearchMail takes the answer and switches the list to the
 * found mails. An empty keyword leads to End, which undoes all this. The condition in the search
 * mail cache records what was last searched for: StartSearch writes it, OnTextChanged and
 * SearchAgain read it. Proposals have a cancellable step of their own, so closing them leaves the
 * search running.
 */
#include "ui/mail_page/mail_page_search.h"

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>

#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/window/screen.h"
#include "storage/search/match_expression.h"
#include "ui/base/clipboard_util.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/mail_page/search_classify.h"

namespace ui {
namespace {

// The whole trimmed text stays in keyword, while keywords gets each word once, in the order of its
// first appearance: "foo bar foo" gives foo and bar. Text of blanks leaves keyword empty.
cache::SearchMailCondition MakeCondition(const std::string& text, int fields) {
  cache::SearchMailCondition condition;
  condition.keyword = Trim(text);
  for (std::string& word : SplitString(text, " \t\r\n")) {
    if (std::ranges::count(condition.keywords, word) == 0) condition.keywords.push_back(std::move(word));
  }
  SetSearchFields(&condition, fields);
  return condition;
}

}  // namespace

MailPageSearch::MailPageSearch(Box* page, MailFolderTreeView* tree, std::shared_ptr<MailController> controller,
                               Callbacks callbacks)
    : tree_(tree),
      controller_(std::move(controller)),
      callbacks_(std::move(callbacks)),
      field_(page->FindSubControl("search_mail")),
      clear_(page->FindSubControl("btn_clear_mail")),
      edit_(static_cast<RichEdit*>(page->FindSubControl("re_search_mail"))),
      chips_(edit_) {
  panel_ = new SearchClassify;
  tree_->GetParent()->Add(panel_);
  panel_->SetVisible(false);
  // The controls go after this.
  panel_->SetCallbacks({.range_changed = ToWeakCallback([this](bool current_account_only) {
                          // The choice is stored first because StartSearch reads it from there.
                          // With the delay running, the search that is about to begin picks it up
                          // by itself.
                          controller_->found_mails()->SetCurrentAccountOnly(current_account_only);
                          if (!delay_.IsRunning()) SearchAgain();  // else it is about to begin
                        }),
                        .fields_changed = ToWeakCallback([this] { SearchAgain(); }),
                        .scope_changed = ToWeakCallback([this] {
                          MailOperationScheduler::GetInstance()->Flush();
                          controller_->GetModel()->SetKey({.mode = MailListKey::kSearch});  // without a filter
                          callbacks_.list_shown();
                          controller_->found_mails()->RestartSearchList();
                        }),
                        .search_server = ToWeakCallback([this] {
                          panel_->SetServerSearchState(FoundMails::kServerSearching);
                          controller_->found_mails()->SearchOnServer(false);
                        })});
  controller_->found_mails()->SetSearchCountCallback(
      ToWeakCallback([this](const FoundMails::Counts& counts, bool force_apply, bool prefer_current_folder) {
        panel_->SetSearchCounts(counts, force_apply, prefer_current_folder);
      }));
  const auto on_edit = [this](EventType type, std::function<void()> run) {
    edit_->AttachEvent(type, ToWeakCallback([run = std::move(run)](const EventArgs&) {
                         run();
                         return true;
                       }));
  };
  on_edit(kEventTextChange, [this] {
    // MakeChips and ReplaceTextAtCaret set the flag while they rewrite the box, so that their own
    // changes are not taken for typing.
    if (!is_filling_) OnTextChanged();
  });
  on_edit(kEventReturn, [this] {
    CloseProposals();
    // Has to be asked before MakeChips, which leaves no plain text behind. So the first Return
    // turns the words into chips, and a second one moves on to the list if that has entries.
    const bool only_chips = HasOnlyChips();
    MakeChips();
    if (only_chips && controller_->GetModel()->GetCount() > 0) callbacks_.focus_list();
  });
  on_edit(kEventSetFocus, [this] { field_->SetState(kStateHot); });
  on_edit(kEventKillFocus, [this] {
    field_->SetState(kStateNormal);
    // Counted before MakeChips, after which there would be no text at the caret.
    if (!GetTextAtCaret().empty()) qx::Statistics::IncreaseCount("stat_search_input_by_user_count");
    CloseProposals();
    MakeChips();
  });
  clear_->AttachClick(ToWeakCallback([this](const EventArgs&) {
    Leave();
    edit_->SetFocus();
    return true;
  }));
}

void MailPageSearch::OnTextChanged() {
  constexpr int64_t kPauseMs = 200;
  clear_->SetVisible(edit_->GetTextLength() > 0);
  const cache::SearchMailCondition condition = MakeCondition(GetKeyword(), storage::kInAll);
  // Nothing but blanks counts as an empty box, too.
  if (condition.keywords.empty()) return End();
  // A blank typed behind "foo" changes nothing, as the keyword is trimmed. But with the delay
  // running the same keyword must go on: if "foo" was searched for and "food" is typed and taken
  // back at once, returning here would let the search for "food" begin.
  if (condition.keyword == cache::GetSearchMailCache()->GetCondition().keyword && !delay_.IsRunning()) return;
  ShowPanel(true);
  panel_->ShowRangeChoice();
  panel_->ShowFields(storage::kInAll);
  Propose(condition);
  // Each further change starts the pause anew, so a word typed quickly is searched for once. The
  // condition is copied into the callback, as it is gone when the timer fires.
  delay_.Start(kPauseMs, [this, condition] { StartSearch(condition); });
}

// The last one counts: an earlier search never answers.
void MailPageSearch::StartSearch(const cache::SearchMailCondition& condition) {
  // SearchAgain and OnProposalChosen come here without waiting; a delay still running would
  // replace their search with an older condition.
  delay_.Stop();
  cache::SearchMailCondition wanted = condition;
  wanted.range = cache::kAllAccounts;
  // The cache keeps the condition for all accounts. Narrowing it to the current account comes
  // afterwards and concerns just the copy that goes to the service and on to DidSearchMail.
  cache::GetSearchMailCache()->SetCondition(wanted);
  if (controller_->found_mails()->IsCurrentAccountOnly()) {
    wanted.range = cache::kOneAccount;
    wanted.account_id = tree_->GetCurrentAccountId();
  }
  // Cuts off the callback of the search before, so that its late answer cannot overwrite the list
  // of this one.
  search_step_.Cancel();
  service_.SearchMailIds(wanted, search_step_.ToWeakCallback([this, wanted](const qx::SearchService::MailIds& found) {
    search_step_.Cancel();
    DidSearchMail(wanted, found);
  }));
}

void MailPageSearch::DidSearchMail(const cache::SearchMailCondition& searched,
                                   const qx::SearchService::MailIds& found) {
  panel_->SetServerSearchState(FoundMails::kServerSearchHidden);
  panel_->SetSearchCounts({}, false, false);
  // The list becomes a search list before the ids are handed over. An answer without ids counts as
  // nothing found and still shows an empty search list, not the folder.
  controller_->ShowList({.mode = MailListKey::kSearch});
  callbacks_.list_shown();
  controller_->found_mails()->OnSearchMailIds(searched, found ? *found : FoundMails::Ids());
}

void MailPageSearch::SearchAgain() {
  // Who is quick has chosen the fields before his last letters were searched for.
  StartSearch(MakeCondition(GetKeyword(), cache::GetSearchMailCache()->GetCondition().scope));
}

void MailPageSearch::Leave() {
  edit_->SetText("");
  // Called directly, so that the empty keyword leads to End whether or not SetText raises a change
  // of its own.
  OnTextChanged();
}

// Everything pending is stopped first; a late answer would otherwise bring back the panel's counts
// or the search list after the box has been emptied.
void MailPageSearch::End() {
  delay_.Stop();
  search_step_.Cancel();
  propose_step_.Cancel();
  service_.CancelSearch();
  cache::GetSearchMailCache()->SetCondition({});
  controller_->found_mails()->SetCurrentAccountOnly(true);
  CloseProposals();
  panel_->ResetRange();
  panel_->SetServerSearchState(FoundMails::kServerSearchHidden);
  panel_->SetSearchCounts({}, false, false);
  ShowPanel(false);
  // Who empties the box before the first search has begun still has the folder's list, which then
  // needs no reload.
  if (controller_->GetListKey().mode != MailListKey::kSearch) return;
  entity::Mailbox mailbox = tree_->GetCurrentMailbox();
  // A folder that cannot be selected has no list to go back to; the inbox of the same account
  // takes its place.
  if (!mailbox.Selectable) mailbox = cache::GetMailboxByType(mailbox.account_id, entity::kInbox);
  callbacks_.left(mailbox);
}

void MailPageSearch::ShowPanel(bool show) {
  tree_->SetVisible(!show);
  panel_->SetVisible(show);
}

void MailPageSearch::SetServerSearchState(int state) {
  panel_->SetServerSearchState(state);
}

void MailPageSearch::ShowIndexing(bool show) {
  panel_->ShowIndexing(show);
}

// What the box holds.

std::string MailPageSearch::GetKeyword() const {
  // Chips and typed text come from two sources, and the position as key merges them: a chip for
  // "foo" at 0 and the text " bar " from 1 on give "foo bar". A chip adds its address, not the
  // name it shows; MakeChips puts the word itself there. Objects that are no contacts are skipped.
  std::map<int, std::string> items;  // in their order
  for (const auto& [position, id] : edit_->GetTextServices()->GetObjects()) {
    if (const ContactEditRecord* chip = chips_.GetContact(position)) items[position] = chip->address;
  }
  for (const ChipField::Range& text : chips_.GetTexts()) items[text.from] = Trim(chips_.GetText(text));
  std::string keyword;
  for (const auto& [position, text] : items) {
    if (!text.empty()) keyword += (keyword.empty() ? "" : " ") + text;
  }
  return keyword;
}

std::string MailPageSearch::GetTextAtCaret() const {
  int from = 0, caret = 0;
  edit_->GetSel(&from, &caret);
  // The caret is the end of the selection. Where it touches no typed text, for instance between
  // chips, the result is empty, and Propose closes the proposals.
  const std::optional<ChipField::Range> text = chips_.GetTextAt(caret);
  return text ? std::string(Trim(chips_.GetText(*text))) : "";
}

void MailPageSearch::MakeChips() {
  std::vector<ChipField::Range> texts = chips_.GetTexts();
  is_filling_ = true;
  for (const ChipField::Range& text : std::views::reverse(texts)) {  // so that the others stay where they are
    std::vector<ContactEditRecord> words;
    for (const std::string& word : SplitString(chips_.GetText(text), " \t\r\n")) {
      // Name and address are both the word, so GetKeyword finds the same words after this as
      // before.
      words.push_back({.display_name = word, .address = word});
    }
    chips_.Replace(text, words);
  }
  is_filling_ = false;
}

void MailPageSearch::ReplaceTextAtCaret(const std::vector<ContactEditRecord>& contacts) {
  int from = 0, caret = 0;
  edit_->GetSel(&from, &caret);
  is_filling_ = true;
  // Without text at the caret the range is empty, and the chips are put in at the caret without
  // replacing anything.
  chips_.Replace(chips_.GetTextAt(caret).value_or(ChipField::Range{caret, caret}), contacts);
  is_filling_ = false;
}

// Proposals.

bool MailPageSearch::WritesMails() const {
  return qx::MailboxUtil::IsOutgoingMailboxType(tree_->GetCurrentMailbox().Type);
}

// Asks for the word at the caret alone, not for all that the box holds. A new request cancels the
// one before, so proposals for an earlier word never appear.
void MailPageSearch::Propose(const cache::SearchMailCondition& condition) {
  const std::string word = GetTextAtCaret();
  if (word.empty()) return void(CloseProposals());
  cache::SearchMailCondition wanted = MakeCondition(word, storage::kInAll);
  wanted.text = word;
  const bool one_word = CountItems() < 2;
  propose_step_.Cancel();
  service_.SearchMultipleField(
      wanted,
      propose_step_.ToWeakCallback([this, word, one_word](const std::array<qx::SearchService::Results, 4>& found) {
        propose_step_.Cancel();
        // OnKey passes keys to the proposals just while the box has the focus; a window opened
        // without it could not be used from the keyboard.
        if (!edit_->IsFocused()) return;
        // The window is made when it is first needed, and again if the weak reference has lost it.
        if (!proposals_) {
          proposals_ = SearchResultWindow::Make(
              edit_->GetWindow()->GetHandle(),
              ToWeakCallback([this](int kind, const ProposedPerson& person) { OnProposalChosen(kind, person); }));
        }
        if (!proposals_) return;
        const Rect field = field_->GetPos();
        const Point corner = platform::ToScreen(edit_->GetWindow()->GetHandle(), {field.left, field.top});
        proposals_->ShowResults(word, found[1], found[0], one_word, WritesMails(),
                                {corner.x, corner.y, corner.x + field.width(), corner.y + field.height()});
      }));
}

void MailPageSearch::OnProposalChosen(int kind, const ProposedPerson& person) {
  constexpr std::pair<int, const char*> kCounters[] = {{SearchResultWindow::kContact, "contacts"},
                                                       {SearchResultWindow::kFromHas, "from_has"},
                                                       {SearchResultWindow::kToHas, "to_has"},
                                                       {SearchResultWindow::kSubjectHas, "subject_has"},
                                                       {SearchResultWindow::kAttachmentHas, "attach_has"}};
  for (const auto& [counted, name] : kCounters) {
    if (counted == kind) qx::Statistics::IncreaseCount(std::string("stat_search_click_") + name + "_count");
  }
  // Has to be read before ReplaceTextAtCaret turns this text into a chip. For any kind but a
  // contact it becomes the chip's word.
  const std::string text = GetTextAtCaret();
  const std::string& name = person.name.empty() ? person.address : person.name;
  ReplaceTextAtCaret({kind == SearchResultWindow::kContact
                          ? ContactEditRecord{.display_name = name, .address = person.address}
                          : ContactEditRecord{.display_name = text, .address = text}});
  // A chosen contact is looked for among the recipients where the folder holds outgoing mails,
  // otherwise among the senders.
  const int fields = kind == SearchResultWindow::kContact
                         ? (WritesMails() ? storage::kInRecipients : storage::kInSenders)
                     : kind == SearchResultWindow::kFromHas    ? storage::kInSenders
                     : kind == SearchResultWindow::kToHas      ? storage::kInRecipients
                     : kind == SearchResultWindow::kSubjectHas ? storage::kInSubject
                                                               : storage::kInAttachmentNames;
  cache::SearchMailCondition condition = MakeCondition(GetKeyword(), fields);
  // The fields hold for the whole condition, not for one word. With "foo" in the box and "bar"
  // chosen as a subject, searching subjects alone would restrict "foo" as well, so all fields are
  // taken.
  if (CountItems() > 1) SetSearchFields(&condition, storage::kInAll);
  panel_->ShowFields(condition.scope);
  StartSearch(condition);
}

// A blank ends a word. What is pasted may hold several.
bool MailPageSearch::OnKey(const platform::KeyEvent& event) {
  if (!edit_->IsFocused()) return false;
  // The proposals come first: a key they use must not end the word as well.
  if (proposals_ && proposals_->OnOwnerKey(event)) return true;
  const bool pastes = PastesByKey(event), is_blank = event.key == platform::kKeySpace;
  // Shift with a blank still ends the word; with Ctrl or Alt the key is left to others.
  if (!event.down || (!pastes && (!is_blank || event.modifiers.ctrl || event.modifiers.alt))) return false;
  // Pasting is done here and the key then reported as handled, so that MakeChips already finds the
  // pasted text and the box does not paste again. A blank is swallowed likewise and never gets
  // into the text.
  if (pastes) edit_->Paste();
  MakeChips();
  CloseProposals();
  return true;
}

bool MailPageSearch::CloseProposals() {
  // Without this, an answer still on its way would open the window again. The result tells whether
  // a window was really hidden, which ClosePopups of the page relies on.
  propose_step_.Cancel();
  return proposals_ && proposals_->Hide();
}

}  // namespace ui
