/*
 * Checks that InitDefaultCalendars adds two calendars beside one that holds only a privilege flag,
 * adds nothing on a second run, and adds a single other one when its flag is true.
 */
#include "engine/calendar/default_calendars.h"

#include "tests/storage/calendar/calendar_fixture.h"

namespace qx {
namespace {

using DefaultCalendarsTest = storage::CalendarFixture;

TEST_F(DefaultCalendarsTest, AreMadeWhenNoneIsLeft) {
  ical::CalendarMeta festivals;
  festivals.Privileges = 0x20000000;
  ASSERT_TRUE(provider_->AddCalendar(&festivals));
  std::vector<ical::CalendarMeta> added;
  InitDefaultCalendars(false, &added);
  ASSERT_EQ(added.size(), 2u);
  EXPECT_EQ(added[0].DisplayName, "工作");
  EXPECT_EQ(added[1].Color, 0xFFFBC673);
  InitDefaultCalendars(false, nullptr);
  EXPECT_EQ(CountRows("Calendars"), 3);
  ASSERT_TRUE(provider_->RemoveCalendar(added[0].Id) && provider_->RemoveCalendar(added[1].Id));
  // The vector still holds the two from above, so a size of 1 shows that the call replaces its
  // content.
  InitDefaultCalendars(true, &added);
  ASSERT_EQ(added.size(), 1u);
  EXPECT_EQ(added[0].DisplayName, "默认");
}

}  // namespace
}  // namespace qx
