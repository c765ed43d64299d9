/*
 * Fills and drives the list that drops down from the search box. ShowResults gets a few people
 * from SelectProposedPeople, rebuilds the rows and places the window under the field, or hides it
 * when there is no row. entries_ keeps what each clickable row stands for, and hot_ is the index
 * in it that both the mouse and the keys given to OnOwnerKey move. A press on a row, or Return,
 * ends in Choose, which hides the window and then calls the callback.
 */
#include "ui/mail_page/search_result_window.h"

#include <algorithm>

#include "engine/search/search_result_util.h"
#include "engine/usage/statistics.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/visible_text.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

constexpr size_t kMostPeople = 5;
constexpr Size kUnlimited{99999, 99999};

// 2: a real name, 1: the part of the address before the "@", 0: none.
int RateName(const std::string& name, const std::string& address) {
  // A name that just repeats the address counts as none. For an address beginning with "ann@", the
  // name "ann" gives 1 and "Ann Lee" gives 2.
  if (name.empty() || name == address) return 0;
  return name == address.substr(0, address.find('@')) ? 1 : 2;
}

// Merges by address first and cuts to the limit afterwards, because a late result may bring a
// better name for an early person. With equal ratings the first name stays. Somebody already in
// `people` from an earlier call is skipped and keeps the name he has.
void AddPeople(const cache::SearchResults& results, std::vector<ProposedPerson>* people) {
  std::vector<ProposedPerson> found;
  for (const cache::SearchResultPtr& result : results) {
    const auto known = std::ranges::find(found, result->address, &ProposedPerson::address);
    if (known == found.end()) {
      found.push_back({result->name, result->address});
    } else if (RateName(result->name, result->address) > RateName(known->name, known->address)) {
      known->name = result->name;
    }
  }
  for (ProposedPerson& person : found) {
    if (people->size() == kMostPeople) return;
    if (std::ranges::count(*people, person.address, &ProposedPerson::address) == 0)
      people->push_back(std::move(person));
  }
}

// Cuts the text into matched and plain pieces. A hit that begins inside the one before it is
// dropped: hits of length 2 at 0 and 1 in "aaa" give "aa" matched and "a" plain.
Label::MatchSegments Highlight(const std::string& text, const std::string& word) {
  Label::MatchSegments segments;
  size_t at = 0;
  for (const qx::SearchHit& hit : qx::FindKeywordHits(text, {word}).hits) {
    const size_t begin = hit.pos;
    if (begin < at) continue;
    if (begin > at) segments.emplace_back(text.substr(at, begin - at), false);
    segments.emplace_back(text.substr(begin, hit.len), true);
    at = begin + hit.len;
  }
  if (at < text.size()) segments.emplace_back(text.substr(at), false);
  return segments;
}

}  // namespace

std::vector<ProposedPerson> SelectProposedPeople(const cache::SearchResults& correspondents,
                                                 const cache::SearchResults& contacts, bool outgoing) {
  cache::SearchResults sorted = correspondents;
  std::ranges::stable_sort(sorted, std::greater<>(), [outgoing](const cache::SearchResultPtr& result) {
    // The order is descending, so a match on the wanted side beats any rank: with `outgoing`, rank
    // 3 with matched_field 1 comes before rank 9 with matched_field 0.
    return std::pair((result->matched_field > 0) == outgoing, result->rank);
  });
  std::vector<ProposedPerson> people;
  AddPeople(sorted, &people);
  AddPeople(contacts, &people);
  for (ProposedPerson& person : people) {
    entity::ContactView contact;
    // A stored contact's name replaces the one from the results. The test for another address
    // comes last, on the text that will show; a name caught by it is emptied, and the row shows
    // the address alone.
    if (cache::FindContact(person.address, &contact) && !contact.Name.empty()) person.name = contact.Name;
    person.name = shared::KeepVisibleLine(person.name);
    if (shared::NamesOtherAddress(person.name, person.address)) person.name.clear();
  }
  return people;
}

SearchResultWindow* SearchResultWindow::Make(WindowId owner, ChooseCallback chosen) {
  auto* const window = new SearchResultWindow;
  window->chosen_ = std::move(chosen);
  const bool made = window->Create({.kind = WindowOptions::kTool, .owner = owner, .takes_focus = false});
  return made ? window : nullptr;
}

void SearchResultWindow::ShowResults(const std::string& word, const cache::SearchResults& correspondents,
                                     const cache::SearchResults& contacts, bool with_fields, bool outgoing,
                                     const Rect& field) {
  content_->RemoveAll();
  // The entries hold raw pointers to rows inside content_, so both are emptied together.
  entries_.clear();
  hot_ = -1;
  for (const ProposedPerson& person : SelectProposedPeople(correspondents, contacts, outgoing)) {
    const bool named = RateName(person.name, person.address) > 0;
    AddEntry(kContact, named ? person.name + " <" + person.address + ">" : person.address, word, person);
  }
  if (with_fields) {
    if (!entries_.empty()) {
      auto* const line = new Control;
      content_->Add(line);
      line->SetClass("splitline_hor");
      line->SetMargin(0, 2, 0, 2);
    }
    const auto add = [&](Kind kind, const char* text_id) {
      AddEntry(kind, GetStringById(text_id) + " " + word, word, {});
    };
    outgoing ? add(kToHas, "STRID_SEARCH_RESULT_TOS_HAS") : add(kFromHas, "STRID_SEARCH_RESULT_FROM_HAS");
    add(kSubjectHas, "STRID_SEARCH_RESULT_SUBJECT_HAS");
    add(kAttachmentHas, "STRID_SEARCH_RESULT_ATTACHMENT_HAS");
  }
  if (entries_.empty()) return void(Hide());
  const int height = FindControl("box_for_cal_height")->EstimateSize(kUnlimited).height;
  const int top = field.bottom + ScaleInt(5);
  SetPos({field.left, top, std::max(field.right, field.left + ScaleInt(280)), top + height});
  ShowWindow(true, platform::Show::kNoActivate);
  qx::Statistics::IncreaseCount("stat_search_show_list_count");
}

void SearchResultWindow::AddEntry(Kind kind, const std::string& text, const std::string& word,
                                  const ProposedPerson& person) {
  auto* const row = new ButtonBox;
  content_->Add(row);
  BuildBoxFromXmlCached(row, "search_result_window/result_item.xml");
  static_cast<Label*>(row->FindSubControl("text"))->SetMatchSegments(Highlight(text, word));
  // Taken before the push_back, so it is this entry's own place. Entries are just appended until
  // the next ShowResults, which keeps the captured index right.
  const int index = static_cast<int>(entries_.size());
  entries_.push_back({kind, person, row});
  row->AttachMouseEnter([this, index](const EventArgs&) {
    SetHotEntry(index);
    return true;
  });
  row->AttachButtonDown([this, index](const EventArgs&) {
    Choose(index);
    return false;
  });
}

void SearchResultWindow::SetHotEntry(int index) {
  if (entries_.empty()) return;
  // There is no wrapping: from -1, Down gives 0 and Up gives -2, which becomes 0 too; on the last
  // row Down stays there.
  hot_ = std::clamp(index, 0, static_cast<int>(entries_.size()) - 1);
  for (int i = 0; i < static_cast<int>(entries_.size()); ++i) {
    entries_[i].row->SetBkColor(i == hot_ ? "bk_listitem_selected" : "");
  }
}

void SearchResultWindow::Choose(int index) {
  // A copy, as is the callback below: the callback may lead to another ShowResults, which clears
  // entries_.
  const Entry entry = entries_[index];
  Hide();
  if (const ChooseCallback chosen = chosen_) chosen(entry.kind, entry.person);
}

bool SearchResultWindow::Hide() {
  if (!platform::IsVisible(GetHandle())) return false;
  ShowWindow(false);
  return true;
}

bool SearchResultWindow::OnOwnerKey(const platform::KeyEvent& event) {
  if (!event.down || !platform::IsVisible(GetHandle())) return false;
  switch (event.key) {
    case platform::kKeyDown:
    case platform::kKeyUp:
      SetHotEntry(hot_ + (event.key == platform::kKeyDown ? 1 : -1));
      return true;
    case platform::kKeyReturn:
      // With no row marked, Return is left to the search box, so plain typing and Return isn't
      // turned into a choice from the list.
      if (hot_ < 0) return false;
      Choose(hot_);
      return true;
    default:
      return false;
  }
}

}  // namespace ui
