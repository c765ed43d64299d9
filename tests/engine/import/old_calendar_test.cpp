#include "engine/import/old_calendar.h"

#include <gtest/gtest.h>

#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "tests/engine/import/old_client.h"

namespace migration {
namespace {

// Made in Shanghai: 1930492800 is midnight there, on 6 March 2031.
constexpr char kWholeDays[] = R"(
CREATE TABLE tb_catalog(id,seq,name,color,def);
INSERT INTO tb_catalog VALUES(1,1,'工作',16711680,1);
CREATE TABLE tb_nocycle_schedule(id,subject,allday,start,"end",catalog,content,createtime,modifytime,refer,reminders,
  bMeeting,cal);
INSERT INTO tb_nocycle_schedule VALUES(1,'one day',1,1930492800,1930579140,1,'',0,0,0,'',0,0),
  (2,'three days',1,1930492800,1930752000,1,'',0,0,0,'',0,0);
CREATE TABLE tb_cycle_schedule(id,subject,allday,start,"end",catalog,content,createtime,modifytime,reminders,rate,
  lastingtime,skiptime,bMeeting,cal);
INSERT INTO tb_cycle_schedule VALUES
  (1,'until its last moment',1,1930492800,1940947199,1,'',0,0,'','2',86340,'1933171200;',0,0),
  (2,'until its first moment',1,1930492800,1940860800,1,'',0,0,'','4',86400,'',0,0),
  (3,'at seven',0,1930518000,1940947199,1,'',0,0,'','2',3600,'',0,0);
CREATE TABLE tb_notify(id,refer,cycle,notiref,schdtime,status,remindtype,timecnt,nextremind);
)";

TEST(OldCalendarTest, WholeDaysStayTheirsWhereverTheComputerIsNow) {
  const test::TemporaryFolder folder;
  platform::sql::Connection database;
  ASSERT_TRUE(database.Open(folder / "schd.sdb") && database.Execute(kWholeDays));
  database.Close();
  for (const char* zone : {"Asia/Shanghai", "Asia/Tokyo", "Europe/Berlin", "America/New_York", "Pacific/Auckland"}) {
    setenv("TZ", zone, 1);
    tzset();
    OldCalendar calendar;
    ASSERT_TRUE(ReadOldCalendar(folder / "schd.sdb", &calendar));
    std::string days;
    for (const ical::EventPtr& event : calendar.catalogs.at(0).events) {
      if (!event->AllDay) days += event->Summary + " ";
      for (const int64_t time : event->AllDay ? std::vector{event->DTStart, event->DTEnd} : std::vector<int64_t>()) {
        EXPECT_EQ(ical::GetDayStart(time), time);
        days += ical::FormatDate(ical::ToWallClock(time, "")) + ",";
      }
      for (const std::string& date : event->ExDate) days += "but " + date + ",";
      days += event->RRule + "\n";
    }
    EXPECT_EQ(days, R"(20310306,20310307,
20310306,20310309,
20310306,20310307,but 20310406,FREQ=MONTHLY;BYMONTHDAY=6;UNTIL=20310704
20310306,20310307,FREQ=WEEKLY;BYDAY=TH;UNTIL=20310704
at seven FREQ=MONTHLY;BYMONTHDAY=6;UNTIL=20310704T235959
)") << zone;
  }
}

TEST(OldCalendarTest, WhatASeriesLeavesOutStaysOutWhereSummerTimeBegins) {
  const test::TemporaryFolder folder;
  platform::sql::Connection database;
  ASSERT_TRUE(database.Open(folder / "schd.sdb") && database.Execute(kWholeDays));
  ASSERT_TRUE(
      database.Execute("DELETE FROM tb_nocycle_schedule;DELETE FROM tb_cycle_schedule WHERE id<3;"
                       "UPDATE tb_cycle_schedule SET rate=4,skiptime=start+14*86400"));
  database.Close();
  setenv("TZ", "America/New_York", 1);  // that night, three days after the series begins
  tzset();
  OldCalendar calendar;
  ASSERT_TRUE(ReadOldCalendar(folder / "schd.sdb", &calendar));
  const ical::EventPtr series = calendar.catalogs.at(0).events.at(0);
  EXPECT_EQ(series->ExDate, std::vector{ical::FormatUtc(series->DTStart + 14 * 86400 - 3600)});
}

TEST(OldCalendarTest, NumbersThatAreNoTimesHarmNoOtherEvent) {
  const test::TemporaryFolder folder;
  platform::sql::Connection database;
  ASSERT_TRUE(database.Open(folder / "schd.sdb") && database.Execute(kWholeDays));
  ASSERT_TRUE(
      database.Execute("UPDATE tb_cycle_schedule SET lastingtime=9e18,\"end\"=-9e18,skiptime=\"end\" WHERE id<3;"
                       "UPDATE tb_nocycle_schedule SET start=9223372036854775807,createtime=start WHERE id=1"));
  database.Close();
  OldCalendar calendar;
  ASSERT_TRUE(ReadOldCalendar(folder / "schd.sdb", &calendar));
  std::string titles;
  for (const ical::EventPtr& event : calendar.catalogs.at(0).events) titles += event->Summary + ",";
  EXPECT_EQ(titles, "three days,until its last moment,until its first moment,at seven,");
  EXPECT_EQ(calendar.lost, std::vector<std::string>{"one day"});
}

}  // namespace
}  // namespace migration
