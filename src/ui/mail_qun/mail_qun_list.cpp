/*
 * Shows mail groups from the cache, sorted by name, and keeps one of them selected. Refill
 * rebuilds quns_ and repairs the selection; Select, reached by a click or an arrow key, changes
 * it. Both redraw through Refresh and then report selected_ through tell_. FillElement writes the
 * group at an index into a row, which remembers its address for the click.
 */
#include "ui/mail_qun/mail_qun_list.h"

#include <algorithm>

#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "model/lookup/contact_order.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/contact_list_row.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

constexpr int kRowHeight = 50, kPortraitOf32 = 5;

class MailQunRow final : public ContactListRow {
 public:
  void Fill(const std::string& address, bool selected, bool found) {
    address_ = address;
    const cache::MailQunPtr qun = cache::GetMailQunCache()->GetQun(address);
    if (!qun || !qun->info) return;
    Selected(selected);
    Find("reflect")->SetVisible(selected);
    Find<Label>("qun_name")->SetText(qun->info->Name);
    Find<Label>("qun_name")->SetFont(selected ? 3 : 2);
    const std::string members = FormatString("%d人", static_cast<int>(qun->members.size()));
    Find<Label>("qun_members")->SetText(found ? address : members);  // who searches may have typed a part of it
    photo_->Load("", address);
  }
  const std::string& address() const { return address_; }

 private:
  void DoInit() override {
    BuildBoxFromXmlCached(this, "main_window/mail_qun/qun_row.xml");
    photo_ = std::make_unique<PhotoHelper>(Find("icon"), kPortraitOf32, "../public/qun/photo60x60.svg");
  }
  Label* GetNameLabel() const override { return Find<Label>("qun_name"); }

  std::string address_;
  std::unique_ptr<PhotoHelper> photo_;
};

std::vector<std::string> GetSortedQuns(const std::vector<std::string>* found) {
  std::vector<std::string> addresses;
  std::vector<qx::MatchContactResult> names;
  for (const auto& [address, qun] : cache::GetMailQunCache()->GetAllQuns()) {
    if (!qun->info || (found && std::ranges::find(*found, address) == found->end())) continue;
    // LocalId is borrowed for the index in `addresses`, so that the address can be found again
    // after sorting. If the second group sorts first, its LocalId 1 leads back to addresses[1].
    // Both vectors must therefore grow together.
    names.push_back({.LocalId = static_cast<int64_t>(addresses.size()), .Name = qun->info->Name});
    addresses.push_back(address);
  }
  qx::ContactOrder::SortByName(&names);
  std::vector<std::string> sorted;
  for (const qx::MatchContactResult& one : names) sorted.push_back(addresses[one.LocalId]);
  return sorted;
}

}  // namespace

MailQunList::MailQunList(std::function<void(const std::string& address)> selected) : tell_(std::move(selected)) {
  SetElementHeight(kRowHeight);
  SetAttribute("vscrollbar", "true");
}

void MailQunList::Refill(const std::vector<std::string>* found) {
  const auto get_place = [this] { return static_cast<int>(std::ranges::find(quns_, selected_) - quns_.begin()); };
  // Place and visibility are asked before quns_ changes. A missing selection gives the size of the
  // list, which counts as not seen. The list later scrolls only if the selected row was in view,
  // so somebody who has scrolled away isn't pulled back.
  const int old_place = get_place();
  const bool was_seen = old_place < GetDataCount() && IsItemFullyVisible(old_place);
  searching_ = found;
  quns_ = GetSortedQuns(found);
  if (get_place() == GetDataCount()) selected_ = quns_.empty() ? "" : quns_.front();
  Refresh();
  if (was_seen && !quns_.empty()) EnsureVisible(get_place(), false);  // another name has another place
  // Told even when the selection is the same, and with "" when the list is empty.
  tell_(selected_);
}

void MailQunList::Select(const std::string& address) {
  const auto row = std::ranges::find(quns_, address);
  if (row == quns_.end()) return;
  selected_ = address;
  Refresh();
  EnsureVisible(static_cast<int>(row - quns_.begin()), false);
  tell_(selected_);
}

Control* MailQunList::CreateElement() {
  auto* const row = new MailQunRow;
  row->AttachClick([this, row](const EventArgs&) {
    // The address is read at the click, not when the row is made, since a row can be filled again
    // for another group. It is copied because Refresh in Select may do just that.
    Select(std::string(row->address()));
    return true;
  });
  return row;
}

void MailQunList::FillElement(Control* element, int index) {
  static_cast<MailQunRow*>(element)->Fill(quns_[index], quns_[index] == selected_, searching_);
}

void MailQunList::OnArrowKeyDown(int key) {
  // Nothing happens past either end: of three groups with the last selected, Down gives 3, which
  // is out of range.
  const auto row = std::ranges::find(quns_, selected_) - quns_.begin() + (key == platform::kKeyDown ? 1 : -1);
  if (row >= 0 && row < std::ssize(quns_)) Select(std::string(quns_[row]));
}

}  // namespace ui
