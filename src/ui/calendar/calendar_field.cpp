/*
 * Shows the chosen calendar in a field and, when that is opened, a list of the calendars that may
 * take a new event, with a heading for each account. The list is built anew from the calendar
 * cache at each opening. A chosen row goes through Choose to SetCalendar, which paints the field,
 * and then to the owner's callback.
 */
#include "ui/calendar/calendar_field.h"

#include "model/cache/accounts.h"
#include "storage/calendar/calendar_provider.h"
#include "ui/fields/calendar_util.h"
#include "ui/fields/combo_list.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

// Those of an account that is gone, or whose calendars the user does not want, are not offered.
std::string GetGroupTitle(int64_t account) {
  // An empty title is the sign by which ShowDropDown leaves out the whole group. The local
  // calendars have no account to look up, so they are answered first.
  if (account == storage::kNoAccount) return CalendarUtil::GetLocalAccountName();
  const cache::AccountInfoPtr found = cache::GetAccount(account);
  return found && found->config.EnableCalendar ? CalendarUtil::GetAccountName(found->meta) : "";
}

// A heading among the rows: neither the pointer nor the keys choose it.
ButtonBox* MakeTitle(const std::string& text) {
  auto* const row = new ButtonBox;
  row->SetFixedHeight(28);
  row->SetEnabled(false);
  auto* const label = new Label;
  label->ApplyAttributeList(R"(class="hint" width="stretch" height="stretch" textpadding="10,4,10,0" mouse="false")");
  label->SetText(text);
  row->Add(label);
  return row;
}

}  // namespace

ClassifyItem::ClassifyItem(CalendarCacheUtil::CalendarPtr calendar, bool current)
    : calendar_(std::move(calendar)), current_(current) {}

void ClassifyItem::DoInit() {
  BuildBoxFromXmlCached(this, "calendar/classify_item.xml");
  FindSubControl("icon")->SetBkColorValue(calendar_->Color);
  FindSubControl("select")->SetVisible(current_);
  static_cast<Label*>(FindSubControl("text"))->SetText(calendar_->DisplayName);
}

void CalendarField::DoInit() {
  BuildFrom("calendar/calendar_field.xml");
  icon_ = FindSubControl("classify_icon");
  name_ = static_cast<Label*>(FindSubControl("classify_name"));
  DropDownField::DoInit();
  SetCalendar(calendar_);
}

void CalendarField::SetCalendar(int64_t calendar) {
  calendar_ = calendar;
  // Before DoInit there is nothing to paint: the id is only kept, and DoInit calls again with it.
  if (!icon_) return;
  const CalendarCacheUtil::CalendarPtr found = CalendarCacheUtil::GetCalendar(calendar);
  icon_->SetBkColorValue(CalendarUtil::GetCalendarColor(calendar));
  name_->SetText(found ? found->DisplayName : "");
}

DropDownWindow* CalendarField::ShowDropDown() {
  constexpr int kMostHeight = 220;
  const Rect place = GetScreenPos();
  auto* const list = new ComboList;
  if (!list->CreateAt(GetWindow()->GetHandle(), place.left, place.bottom + Scale(2),
                      {place.width(), Scale(kMostHeight)})) {
    return nullptr;
  }
  for (auto& [account, calendars] : CalendarCacheUtil::GetCalendarsByAccount()) {
    const std::string title = GetGroupTitle(account);
    // Filtered before the test for emptiness, so that an account with nothing but festival
    // calendars gets no heading.
    std::erase_if(calendars, [](const auto& one) { return !CalendarUtil::GetEventPermission(one->Privileges).create; });
    if (calendars.empty() || title.empty() || (account_ != kAllAccounts && account_ != account)) continue;
    CalendarUtil::SortCalendars(&calendars);
    list->AddElement(MakeTitle(title));
    for (const CalendarCacheUtil::CalendarPtr& calendar : calendars) {
      const bool current = calendar->Id == calendar_;
      list->AddElement(new ClassifyItem(calendar, current), current);
    }
  }
  // The cast lets only calendar rows through; a heading is a plain ButtonBox and gives null.
  list->Show(ToWeakCallback([this](ButtonBox* row) {
    if (const auto* item = dynamic_cast<ClassifyItem*>(row)) Choose(*item);
  }));
  return list;
}

void CalendarField::Choose(const ClassifyItem& item) {
  // Choosing the current calendar again is no change, and the owner is not told.
  if (item.GetCalendar()->Id == calendar_) return;
  SetCalendar(item.GetCalendar()->Id);
  // A copy is called, so the function stays alive even if it replaces the callback or the field
  // goes while it runs.
  if (const std::function<void()> changed = changed_) changed();
}

}  // namespace ui
