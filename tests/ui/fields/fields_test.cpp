/*
 * Tests the combo, date and time fields of a form, together with the drop-down windows that belong
 * to them. The fixture pins the clock, builds a form and records two things: told_ holds the
 * choices reported by the callbacks, notified_ holds the drop-down notifications, 1 for open and 0
 * for closed. Most tests open a field, choose something and wait with AwaitClosed before they
 * compare the records, because a field ignores a press that follows too soon after closing.
 * OpenForm can be called again after the form was destroyed; it renews the pointers but keeps both
 * records.
 */
#include <gmock/gmock.h>

#include "model/settings/config_service_manager.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/fields/calendar_chooser.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/combo_list.h"
#include "ui/fields/date_box.h"
#include "ui/fields/form_fields.h"
#include "ui/fields/time_box.h"
#include "ui/fields/time_chooser.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;

// Keeps handling events while the time passes, which a plain sleep would not do.
void RunFor(int ms) {
  const int64_t end = platform::TicksMs() + ms;
  RunUntil([end] { return platform::TicksMs() >= end; });
}

// A form with one field of each kind. Today is 18 May 2021.
class FieldsTest : public WindowTest {
 protected:
  FieldsTest() {
    // The clock has to be set before the form is built, as the date field begins with today.
    platform::SetClockForTests(platform::FromLocal({.year = 2021, .month = 5, .day = 18, .hour = 12}));
    OpenForm();
  }
  // The clock applies to the whole process, so later tests need the real one back.
  ~FieldsTest() override { platform::SetClockForTests(std::nullopt); }

  void OpenForm() {
    host_ = HostWindow::Open(R"(<Box name="form" bkcolor="bk_white" />)");
    form_ = host_->FindControl<ui::Box>("form");
    // The builder is given CreateFormField so that it knows the tags ComboBox, DateBox and
    // TimeBox.
    ui::BuildBoxFromXml(form_, R"(<Window><Box>
        <ComboBox name="combo" width="140" margin="24,24,0,0" />
        <DateBox name="date" width="190" margin="180,24,0,0" />
        <TimeBox name="time" width="88" margin="386,24,0,0" />
        <Button name="other" class="btn_plain" margin="490,24,0,0" text="取消" />
        <ComboBox name="off" width="140" margin="24,340,0,0" enabled="false" /></Box></Window>)",
                        ui::CreateFormField);
    combo_ = host_->FindControl<ui::ComboBox>("combo");
    date_ = host_->FindControl<ui::DateBox>("date");
    time_ = host_->FindControl<ui::TimeBox>("time");
    combo_->AddItem("never", "不重复");
    combo_->AddItem("daily", "每天");
    combo_->AddItem("weekly", "每周");
    // The first choice and the first time are set before the callbacks are attached, so told_
    // starts empty.
    combo_->SelectItem(0);
    host_->FindControl<ui::ComboBox>("off")->SetShownItem("auto", "自动检测");
    time_->SetTime(false, 10, 30);
    combo_->SetSelectCallback([this](const std::string& key, const std::string& text) { told_.push_back(key + text); });
    date_->SetDateChangedCallback([this](const std::string& name, const ui::DateBox::Date& date) {
      told_.push_back(
          ui::FormatString("%s %d-%d-%d w%d h%d", name, date.year, date.month, date.day, date.weekday, date.hour));
    });
    time_->SetTimeChangedCallback([this](const std::string& name, bool all_day, int hour, int minute) {
      told_.push_back(ui::FormatString("%s %d %d:%d", name, int{all_day}, hour, minute));
    });
    form_->AttachBubbledEvent(ui::kEventNotify, [this](const ui::EventArgs& args) {
      // The notification bubbles up from the field to the form, so one handler hears all three
      // kinds of field.
      if (args.wparam == ui::kNotifyDropDown) notified_.push_back(args.lparam);
      return true;
    });
    act::Settle();
  }

  static ui::DropDownWindow* DropDown() { return FindOpen<ui::DropDownWindow>(); }
  ui::DropDownWindow* AwaitOpen() {
    EXPECT_TRUE(RunUntil([] { return DropDown() != nullptr; }));
    act::Settle();
    return DropDown();
  }
  // Opens by pointer. A field that does not open fails the expectation in AwaitOpen, and the
  // result is null.
  ui::DropDownWindow* Open(ui::Control* field) {
    Click(field);
    return AwaitOpen();
  }
  // Until the field takes the next press.
  void AwaitClosed() {
    // The window can be gone before the field has said so, hence both conditions. The last
    // notification must be a 0; a test that waits for a new one has to clear notified_ first.
    EXPECT_TRUE(RunUntil([this] { return !DropDown() && !notified_.empty() && notified_.back() == 0; }));
    RunFor(120);
  }
  // Looks in the drop-down that is open now, so one must be open.
  static ui::ListBox* List(const char* name = "list") { return DropDown()->FindControl<ui::ListBox>(name); }
  // Gives the texts of the rows whose check mark is visible, that is the current choice and not
  // the row under the pointer.
  static std::vector<std::string> MarkedRows(const ui::ListBox* list) {
    std::vector<std::string> marked;
    for (int i = 0; i < list->GetCount(); ++i) {
      const auto* const row = static_cast<ui::ComboListElement*>(list->GetItemAt(i));
      if (row->FindSubControl("select")->IsVisible()) marked.push_back(row->GetEntryText());
    }
    return marked;
  }
  // The grid holds rows of seven days: index 41 is row 5, column 6, the last of 42 cells.
  static ui::CalendarGrid* Cell(int index) {
    const auto* const row = static_cast<ui::Box*>(DropDown()->FindControl<ui::Box>("grids")->GetItemAt(index / 7));
    return static_cast<ui::CalendarGrid*>(row->GetItemAt(index % 7));
  }
  void Press(std::initializer_list<int> keys) {
    for (const int key : keys) act::Press(key);
  }

  HostWindow* host_ = nullptr;
  ui::Box* form_ = nullptr;
  ui::ComboBox* combo_ = nullptr;
  ui::DateBox* date_ = nullptr;
  ui::TimeBox* time_ = nullptr;
  std::vector<std::string> told_;
  std::vector<intptr_t> notified_;
};

TEST_F(FieldsTest, TheFocusLooksLikeThatOfAnEdit) {
  for (ui::Control* const field : std::initializer_list<ui::Control*>{combo_, date_}) {
    act::Press(platform::kKeyTab);
    field->SetFocus();
    act::Settle();
    const platform::ImagePtr picture = act::Grab(host_->GetHandle());
    const ui::Rect at = field->GetPos();
    // Reads one pixel, 30 to the right of the field's left edge and clear of its corners. Rows
    // follow one another in the array, so y is multiplied by the width of the picture.
    const auto pixel = [&](int y) { return picture->pixels()[y * picture->width() + at.left + 30]; };
    // The edge itself has the theme colour, the line just above it the pale tint, and four pixels
    // above the form shows again.
    EXPECT_EQ(pixel(at.top), ui::GetColorByName("sk_theme_text"));
    EXPECT_EQ(pixel(at.top - 1), ui::GetColorByName("accent_tint_2"));
    EXPECT_EQ(pixel(at.top - 4), ui::GetColorByName("bk_white"));
  }
  SavePicture(host_->GetHandle(), "field_focus");
}

// The combo box.

TEST_F(FieldsTest, ComboKeepsOneEntryForAKey) {
  // The key exists already, so its text is replaced: there are still three entries, and the field
  // shows the new text as this one is chosen.
  combo_->AddItem("never", "从不");
  EXPECT_EQ(combo_->GetItemCount(), 3);
  EXPECT_EQ(static_cast<ui::Label*>(combo_->FindSubControl("selected_text"))->GetText(), "从不");
  // Keys distinguish capital letters, and the valid positions are 0 to 2. A failed choice is not
  // told.
  EXPECT_FALSE(combo_->SelectItemByKey("Daily"));
  EXPECT_FALSE(combo_->SelectItem(3));
  EXPECT_THAT(told_, IsEmpty());
  EXPECT_TRUE(combo_->SelectItemByKey("daily"));
  // Removing the entries leaves the choice with its key and text.
  combo_->RemoveAll();
  std::string key, text;
  combo_->GetSelectedItem(&key, &text);
  EXPECT_THAT(told_, ElementsAre(key + text));
  EXPECT_EQ(key, "daily");

  Click(combo_);  // without entries
  AwaitClosed();
  // There is nothing to show, but the form still hears a matching pair of open and closed.
  EXPECT_THAT(notified_, ElementsAre(1, 0));
}

TEST_F(FieldsTest, ComboIsChosenByPointerAndByKeys) {
  const ui::Rect list = Open(combo_)->GetPos();
  // The field begins 24 pixels from the left and from the top. The list hangs below it at y 58 and
  // is as wide as the field, 140.
  const ui::Point corner = platform::ToScreen(host_->GetHandle(), {24, 58});
  EXPECT_EQ(list, (ui::Rect{corner.x, corner.y, corner.x + 140, corner.y + 94}));
  EXPECT_THAT(MarkedRows(List()), ElementsAre("不重复"));
  Hover(List()->GetItemAt(1));
  SaveScreen("fields_combo");
  Click(List()->GetItemAt(1));
  AwaitClosed();

  act::Press(platform::kKeyDown);
  AwaitOpen();
  // From "daily" the two presses end on the last row, "weekly".
  Press({platform::kKeyDown, platform::kKeyDown, platform::kKeyReturn});
  AwaitClosed();

  act::Press(platform::kKeySpace);
  AwaitOpen();
  // Home only moves the mark in the list; Escape drops it, so told_ gets no third choice although
  // notified_ gets a third pair.
  Press({platform::kKeyHome, platform::kKeyEscape});
  AwaitClosed();
  EXPECT_THAT(told_, ElementsAre("daily每天", "weekly每周"));
  EXPECT_THAT(notified_, ElementsAre(1, 0, 1, 0, 1, 0));
}

TEST_F(FieldsTest, AListThatFitsIsNotScrolled) {
  for (const int dpi : {96, 120, 144}) {
    act::SetDpi(dpi);
    Open(combo_);
    // A list height rounded down at 125 or 150 percent would leave something to scroll.
    EXPECT_EQ(List()->GetScrollRange().height, 0) << dpi;
    act::Press(platform::kKeyEscape);
    AwaitClosed();
  }
  act::SetDpi(96);
}

TEST_F(FieldsTest, ALongListIsLimitedAndShowsTheChoice) {
  // With the three of the fixture there are 23 entries, so the chosen one is row 22, the last.
  for (int i = 0; i < 20; ++i) combo_->AddItem(std::to_string(i), "第" + std::to_string(i));
  combo_->SelectItemByKey("19");
  combo_->SetListMinWidth(200);
  const ui::Rect list = Open(combo_)->GetPos();
  // The minimum is wider than the field's 140 and wins. The height stops at 250, and the list is
  // scrolled until the chosen row ends at its lower edge.
  EXPECT_EQ(list.width(), 200);
  EXPECT_EQ(list.height(), 250);
  EXPECT_EQ(List()->GetItemAt(22)->GetPosWithScrollOffset().bottom, List()->GetPos().bottom);
}

TEST_F(FieldsTest, APressOnTheOpenFieldOnlyClosesAndADisabledOneStaysShut) {
  Open(combo_);
  // The press closes the list and reaches the field as well. Without the field's short pause it
  // would open again, and notified_ would end with another 1.
  Click(combo_);
  AwaitClosed();
  EXPECT_THAT(notified_, ElementsAre(1, 0));
  for (ui::Control* field : std::initializer_list<ui::Control*>{combo_, date_, time_}) {
    field->SetEnabled(false);
    Click(field);
    act::Press(platform::kKeyDown);
  }
  // Leaves time for a drop-down that opens late, which would be missed if looked for at once.
  RunFor(20);
  EXPECT_FALSE(DropDown());
  combo_->SetEnabled(true);
  EXPECT_TRUE(Open(combo_));
}

TEST_F(FieldsTest, ComboListTellsTheRowAndThenThatItClosed) {
  for (const bool click : {true, false}) {
    auto* const list = new ui::ComboList;
    ASSERT_TRUE(list->CreateAt(host_->GetHandle(), 200, 200, {160, 250}));
    auto* const row = new ui::ButtonBox;
    row->SetFixedHeight(30);
    list->AddElement(row);
    std::vector<ui::ButtonBox*> heard;
    // The callback hears the chosen row and then null for the closing, which comes last in both
    // cases. If the owner window is destroyed, null is all there is.
    list->Show([&heard](ui::ButtonBox* chosen) { heard.push_back(chosen); });
    click ? Click(row) : host_->Destroy();
    EXPECT_TRUE(RunUntil([&] { return !heard.empty() && !heard.back(); }));
    EXPECT_EQ(heard, (click ? std::vector<ui::ButtonBox*>{row, nullptr} : std::vector<ui::ButtonBox*>{nullptr}));
  }
}

// What all drop-downs do.

TEST_F(FieldsTest, DropDownsStayOnTheScreenAndBesideTheirField) {
  const ui::Rect area = platform::GetMonitors().front().work_area;
  for (ui::Control* field : std::initializer_list<ui::Control*>{combo_, date_, time_}) {
    const ui::Rect place = field->GetPos();
    // Puts the field 60 pixels from the right edge of the work area and 5 above its lower edge.
    // There is no room below, so the drop-down must move left and open above, 2 pixels from the
    // field.
    const int x = area.right - place.left - 60, y = area.bottom - place.bottom - 5;
    host_->SetPos({x, y, x + 600, y + 400});
    field->Activate();
    const ui::Rect shown = AwaitOpen()->GetPos(true);
    EXPECT_EQ(platform::Intersect(shown, area), shown) << field->GetName();
    EXPECT_EQ(DropDown()->GetPos().bottom, y + place.top - 2) << field->GetName();
    act::Press(platform::kKeyEscape);
    AwaitClosed();
  }
}

TEST(DropDownPlace, IsOnTheWishedSideWhileThereIsRoom) {
  const ui::Rect area{0, 0, 800, 600};
  // False wishes for the upper side: 300 less the gap of 2 is 298, and 200 higher is 98.
  EXPECT_EQ(ui::PlaceDropDown({50, 300, 150, 330}, {100, 200}, false, area, 2), (ui::Rect{50, 98, 150, 298}));
  // Above, it would begin at 20 - 2 - 200, outside the area, so it goes below to 52. The left edge
  // is moved from -30 to 0.
  EXPECT_EQ(ui::PlaceDropDown({-30, 20, 70, 50}, {100, 200}, false, area, 2), (ui::Rect{0, 52, 100, 252}));
  // A height of 500 fits neither below 332 nor above 298, so it is pushed up from the lower edge
  // and covers the field.
  EXPECT_EQ(ui::PlaceDropDown({50, 300, 150, 330}, {100, 500}, true, area, 2), (ui::Rect{50, 100, 150, 600}));
}

TEST_F(FieldsTest, TheLockClosesDropDownsForGood) {
  for (ui::Control* field : std::initializer_list<ui::Control*>{combo_, date_, time_}) {
    SCOPED_TRACE(field->GetName());
    Open(field);
    Lock();
    EXPECT_THAT(GetVisibleWindows(), IsEmpty());
    AwaitClosed();
    // Without this the 0 from the first closing would satisfy the next wait. Opening while locked
    // must be answered with a closing of its own.
    notified_.clear();
    field->Activate();  // as a press does that came just before the lock
    AwaitClosed();
    EXPECT_THAT(GetVisibleWindows(), IsEmpty());
    Unlock();
    EXPECT_THAT(GetVisibleWindows(), ElementsAre(host_->GetHandle()));
  }
  EXPECT_THAT(told_, IsEmpty());
}

TEST_F(FieldsTest, ADropDownOutlivesItsFieldButNotItsWindow) {
  for (const char* name : {"combo", "date", "time"}) {
    SCOPED_TRACE(name);
    Open(host_->FindControl(name));
    // The field is destroyed while its list is open. The keys still have to close the list, and
    // with the field gone no choice may be told.
    form_->Remove(host_->FindControl(name));
    act::Settle();
    Press({platform::kKeyDown, platform::kKeyReturn});
    EXPECT_TRUE(RunUntil([] { return !DropDown(); }));
    host_->Destroy();
    OpenForm();
    Open(host_->FindControl(name));
    // The drop-down must be gone as soon as its window is, so nothing is waited for here.
    host_->Destroy();
    EXPECT_FALSE(DropDown());
    OpenForm();
  }
  EXPECT_THAT(told_, IsEmpty());
}

TEST_F(FieldsTest, AChoiceMayDestroyTheForm) {
  for (const char* name : {"combo", "date", "time"}) {
    const ui::WindowId form = host_->GetHandle();
    // Takes any arguments, so it serves all three callbacks. It holds the id by value, as host_
    // points to another window after the next OpenForm.
    const auto destroy = [form](auto&&...) { platform::DestroyWindow(form); };
    combo_->SetSelectCallback(destroy);
    date_->SetDateChangedCallback(destroy);
    time_->SetTimeChangedCallback(destroy);
    Open(host_->FindControl(name));
    // The callback destroys the form while the field is still telling its choice, so the field may
    // not touch itself afterwards.
    Press({platform::kKeyDown, platform::kKeyReturn});
    EXPECT_TRUE(Becomes([] { return GetVisibleWindows(); }, testing::IsEmpty())) << name;
    OpenForm();
  }
}

// The time.

TEST_F(FieldsTest, ATypedTimeCountsOnlyWhenItIsOne) {
  // One to four digits without a colon are read as a time, as are blanks around it, a full-width
  // or doubled colon, or a dot. Whatever is refused brings back 10:30. 4294967305 is 2^32 + 9 and
  // would pass for 9 if the number wrapped at 32 bits.
  const std::pair<const char*, const char*> kCases[] = {
      {"7:5", "07:05"},   {" 23：59 ", "23:59"}, {"0::0", "00:00"},          {"全天", "全天"},     {"24:00", "10:30"},
      {"9:60", "10:30"},  {"9", "09:00"},        {"1930", "19:30"},          {"930", "09:30"},     {"19.30", "19:30"},
      {"2430", "10:30"},  {"19305", "10:30"},    {"a:b", "10:30"},           {"9:30:00", "10:30"}, {"-1:30", "10:30"},
      {"9x:15", "10:30"}, {":", "10:30"},        {"4294967305:00", "10:30"},
  };
  for (const auto& [typed, shown] : kCases) {
    time_->SetTime(false, 10, 30);
    date_->SetFocus();
    // Tab enters the time field so that the typed text replaces the old one; the second Tab leaves
    // it, which is when the text is read.
    act::Press(platform::kKeyTab);
    act::Type(typed);
    act::Press(platform::kKeyTab);
    EXPECT_EQ(TextOf(host_, "re_time"), shown) << typed;
    EXPECT_EQ(time_->IsAllDay(), shown == std::string("全天")) << typed;
  }
  // There are as many reports as cases, though some texts were refused. The report carries plain
  // numbers, 7:5, while the field shows 07:05.
  ASSERT_EQ(told_.size(), std::size(kCases));
  EXPECT_EQ(told_[0], "time 0 7:5");
  EXPECT_TRUE(Open(time_));  // it is at rest again
}

TEST_F(FieldsTest, WhoeverLikesHalvesOfTheDayReadsAndTypesThem) {
  ui::GetCalendarSettings().Is24HoursFormat = false;
  // 12:10 in the morning is hour 0 and in the afternoon hour 12. An hour that is already past 12
  // is not raised again, so 下午 15:10 stays 15. The word without a time is refused.
  const std::tuple<const char*, const char*, int> kCases[] = {
      {"15:05", "下午3:05", 15},      {"下午3:05", "下午3:05", 15},   {"上午12:10", "上午12:10", 0},
      {"下午12:10", "下午12:10", 12}, {"下午 15:10", "下午3:10", 15}, {"下午", "上午10:30", 10}};
  for (const auto& [typed, shown, expected] : kCases) {
    time_->SetTime(false, 10, 30);
    date_->SetFocus();
    act::Press(platform::kKeyTab);
    act::Type(typed);
    act::Press(platform::kKeyTab);
    bool all_day = false;
    int hour = 0, minute = 0;
    time_->GetTime(&all_day, &hour, &minute);
    EXPECT_EQ(TextOf(host_, "re_time"), shown) << typed;
    EXPECT_EQ(hour, expected) << typed;
  }
  time_->SetTime(false, 22, 30);
  act::Settle();
  EXPECT_TRUE(Open(time_));
  SaveScreen("fields_half_days");
  // The settings are shared by the whole process and must not reach the next test.
  ui::GetCalendarSettings() = {};
}

TEST_F(FieldsTest, ATimeIsPickedFromHalfHours) {
  time_->SetTime(false, 10, 15);
  Open(time_);
  // 10:15 is no half hour, so no row is marked. The list still scrolls near it, to slot 20, which
  // is 10:00, with 30 pixels for each row.
  EXPECT_THAT(MarkedRows(List("time_list")), IsEmpty());
  EXPECT_EQ(List("time_list")->GetScrollPos().height, 20 * 30);
  // Slots count half hours from midnight: 23 is 11:30.
  Click(DropDown(), "23");
  AwaitClosed();
  EXPECT_EQ(told_.back(), "time 0 11:30");
  // The new time is selected, so the next typing replaces it.
  EXPECT_EQ(host_->FindControl<ui::RichEdit>("re_time")->GetSelText(), "11:30");

  act::Type("14:00");
  act::Press(platform::kKeyDown);
  AwaitOpen();
  EXPECT_THAT(MarkedRows(List("time_list")), ElementsAre("14:00"));
  // Goes from 14:00, the typed time, to the next slot.
  act::Press(platform::kKeyDown);
  SaveScreen("fields_time");
  act::Press(platform::kKeyReturn);
  AwaitClosed();
  EXPECT_EQ(told_.back(), "time 0 14:30");
  act::Type("8:05");
  act::Press(platform::kKeyReturn);
  EXPECT_EQ(told_.back(), "time 0 8:5");
}

// Whoever has clicked the time goes on as he likes.
TEST_F(FieldsTest, AnOpenListTakesNoTypingAway) {
  using namespace platform;
  const std::tuple<const char*, std::function<void()>, const char*> kCases[] = {
      {"typed", [] { act::Type("9:15"); }, "09:15"},
      {"a digit is taken off",
       [] { act::Press(kKeyEnd, {.shift = true}), act::Press(kKeyBackspace), act::Type("7:20"); }, "07:20"},
      {"composed", [] { act::Compose("xia", "下午"), act::Type("3:05"); }, "15:05"},
      {"pasted", [] { SetClipboard({.text = "21:45"}), act::Press('V', {.ctrl = true}); }, "21:45"},
      {"picked", [] { act::Press(kKeyDown), act::Press(kKeyReturn); }, "10:30"},
      {"left alone", [] { act::Press(kKeyEscape); }, "10:35"},
      {"confirmed", [] { act::Press(kKeyReturn); }, "10:35"},
  };
  for (const auto& [name, act, shown] : kCases) {
    SCOPED_TRACE(name);
    // 10:35 lies between two slots, so a time picked from the list, 10:30, can be told from one
    // that was left alone.
    time_->SetTime(false, 10, 35);
    Open(time_);
    // Calls the variable from the table. The calls written act::Press still mean the namespace,
    // because a name before :: is not looked up among variables.
    act();
    AwaitClosed();
    EXPECT_EQ(GetFocusedWindow(), host_->GetHandle());
    // Leaves the field so that the typed text is read, and shows that the focus had really
    // returned to it.
    act::Press(kKeyTab);
    EXPECT_EQ(TextOf(host_, "re_time"), shown);
    EXPECT_EQ(host_->GetFocusControl(), host_->FindControl("other"));
  }
  Open(time_);
  // With the list open, one Tab both closes it and goes on to the next control.
  act::Press(kKeyTab);
  AwaitClosed();
  EXPECT_EQ(host_->GetFocusControl(), host_->FindControl("other"));
  Open(time_);
  Click(host_, "other");
  AwaitClosed();
}

TEST_F(FieldsTest, AllDayStandsBeforeTheFirstSlot) {
  time_->SetAllDayOption(true);
  time_->SetFirstSlot(16);
  time_->SetAllDayScrollSlot(18);
  time_->SetTime(true, 0, 0);
  Open(time_);
  const ui::ListBox* const list = List("time_list");
  // Slots 16 to 47 are 32 rows, and the row for the whole day comes before them.
  EXPECT_EQ(list->GetCount(), 33);
  EXPECT_EQ(list->GetItemAt(1)->GetName(), "16");
  EXPECT_THAT(MarkedRows(list), ElementsAre("全天"));
  // Slot 18 is row 3: one for the whole day and two for slots 16 and 17. Three rows of 30 pixels
  // make 90.
  EXPECT_EQ(list->GetScrollPos().height, 90);
  Press({platform::kKeyHome, platform::kKeyReturn});
  AwaitClosed();
  EXPECT_EQ(told_.back(), "time 1 0:0");
}

// The date.

TEST_F(FieldsTest, MonthsHaveSixWeeksFromMonday) {
  // Each grid has 42 days and begins on a Monday. February 2021 begins on one itself, so no day of
  // January is shown; February 2015 begins on a Sunday and needs six. 2100 is no leap year.
  const struct {
    int year, month;
    ui::Day first, last;
  } kCases[] = {
      {2021, 2, 2021y / 2 / 1, 2021y / 3 / 14}, {2015, 2, 2015y / 1 / 26, 2015y / 3 / 8},
      {2020, 3, 2020y / 2 / 24, 2020y / 4 / 5}, {2020, 1, 2019y / 12 / 30, 2020y / 2 / 9},
      {2100, 2, 2100y / 2 / 1, 2100y / 3 / 14}, {2101, 12, 2101y / 11 / 28, 2102y / 1 / 8},
  };
  auto* const chooser = static_cast<ui::CalendarChooser*>(Open(date_));
  for (const auto& one : kCases) {
    chooser->ShowMonth(std::chrono::year(one.year) / one.month);
    EXPECT_EQ(TextOf(chooser, "month"), ui::FormatString("%d年%d月", one.year, one.month));
    EXPECT_TRUE(Cell(0)->GetDay() == one.first && Cell(41)->GetDay() == one.last) << one.year << "-" << one.month;
  }
}

TEST_F(FieldsTest, ADateIsPickedByPointer) {
  EXPECT_EQ(TextOf(host_, "date_text"), "2021年5月18日 星期二");
  date_->SetDate({.year = 2020, .month = 1, .day = 31, .hour = 9});
  EXPECT_EQ(TextOf(host_, "date_text"), "2020年1月31日 星期五");
  Click(Open(date_), "prior");
  EXPECT_EQ(TextOf(DropDown(), "month"), "2019年12月");
  Click(DropDown(), "next");
  // In January 2020 the last cell is 9 February.
  Click(Cell(41));  // grey: it only leads to its month
  EXPECT_EQ(TextOf(DropDown(), "month"), "2020年2月");
  date_->SetDateFormatter([](const ui::DateBox::Date& date) { return std::to_string(date.day); });
  // The grid of February 2020 begins on 27 January, so 33 days later is the 29th. The hour 9 from
  // SetDate is kept.
  Click(Cell(33));
  AwaitClosed();
  EXPECT_THAT(told_, ElementsAre("date 2020-2-29 w6 h9"));
  EXPECT_EQ(TextOf(host_, "date_text"), "29");
  // The year 0 stands for no date, and the field falls back to today, the 18th.
  date_->SetDate({.year = 0});
  EXPECT_EQ(TextOf(host_, "date_text"), "18");
}

TEST_F(FieldsTest, KeysLeadOverTheEndsOfMonths) {
  using namespace platform;
  // A page keeps the day if the other month has it and otherwise takes that month's last day: 31
  // January leads to 29 February in 2020. Weekdays count from Sunday as 0.
  const std::tuple<CalendarTime, int, const char*> kCases[] = {
      {{2020, 1, 31}, kKeyPageDown, "2020-2-29 w6"}, {{2021, 3, 31}, kKeyPageUp, "2021-2-28 w0"},
      {{2020, 12, 31}, kKeyRight, "2021-1-1 w5"},    {{2000, 3, 1}, kKeyLeft, "2000-2-29 w2"},
      {{2100, 3, 3}, kKeyUp, "2100-2-24 w3"},        {{2021, 4, 2}, kKeyEnd, "2021-4-30 w5"},
  };
  date_->SetFocus();
  for (const auto& [from, key, picked] : kCases) {
    date_->SetDate(from);
    act::Press(kKeyReturn);
    AwaitOpen();
    Press({key, kKeyReturn});
    AwaitClosed();
    // Empties told_ along with the check, so each case sees only its own choice.
    ASSERT_THAT(std::exchange(told_, {}), ElementsAre(::testing::HasSubstr(picked)));
  }
}

TEST_F(FieldsTest, NothingIsPickedBeyondTheLimits) {
  date_->SetMinDate({2021, 5, 10});
  date_->SetMaxDate({2021, 6, 3});
  date_->SetDate({2021, 5, 27});
  // April ends before the first allowed day, so the button leads nowhere.
  Click(Open(date_), "prior");
  EXPECT_EQ(TextOf(DropDown(), "month"), "2021年5月");
  // The grid of May 2021 begins on 26 April; 13 days later is 9 May, one day too early, so the
  // press neither picks nor closes.
  Click(Cell(13));  // the 9th
  ASSERT_TRUE(DropDown());
  act::Press(platform::kKeyLeft);
  SaveScreen("fields_date");
  // A month after 26 May would be 26 June, so the first page stops at 3 June, and the other keys
  // cannot pass it either.
  Press({platform::kKeyPageDown, platform::kKeyPageDown, platform::kKeyRight, platform::kKeyReturn});
  AwaitClosed();
  EXPECT_THAT(told_, ElementsAre("date 2021-6-3 w4 h0"));

  // A date before the limit is no place to start from, so the calendar opens at the month of the
  // earliest allowed day.
  date_->SetDate({2019, 1, 1});
  EXPECT_EQ(TextOf(Open(date_), "month"), "2021年5月");
}

TEST_F(FieldsTest, CalendarSettingsKeepWhatIsNotStored) {
  ui::GetCalendarSettings() = {};
  // An array and broken JSON change nothing. In the third text the flag is taken, while the
  // duration has the wrong type and keeps its default.
  for (const char* stored : {"[1]", "{", R"({"Is24HoursFormat":false,"CalendarDuration":"long"})"}) {
    config::SetAppString("CalendarSetting", stored);
    ui::LoadCalendarSettings();
  }
  EXPECT_EQ(ui::GetCalendarSettings(), ui::CalendarSettings{.Is24HoursFormat = false});

  ui::GetCalendarSettings().EventStartTime = 25;
  // The settings are reset right after posting, so the task must carry the values it was made
  // with.
  shared::PostTaskToDb(ui::SaveCalendarSettings());
  ui::GetCalendarSettings() = {};
  std::optional<std::string> stored;
  // Reads on the database thread, behind the saving task posted before, and hands the text back to
  // this thread, where RunUntil waits for it.
  shared::PostTaskForResult(
      shared::QX_DB, [] { return storage::GetAppConfigProvider()->GetCalendarSetting(); },
      [&stored](std::string text) { stored = text; });
  ASSERT_TRUE(RunUntil([&] { return stored.has_value(); }));
  config::SetAppString("CalendarSetting", *stored);
  ui::LoadCalendarSettings();
  EXPECT_EQ(ui::GetCalendarSettings(), (ui::CalendarSettings{.Is24HoursFormat = false, .EventStartTime = 25}));
  ui::GetCalendarSettings() = {};
}

}  // namespace
}  // namespace test
