/*
 * Runs the sync of the festival days against two local servers: one names the file with its tag,
 * address and MD5, the other serves it. A step publishes a state, syncs and reads the stored
 * summaries back on the database thread. A file that is refused has to leave the stored days as
 * they are.
 */
#include "engine/calendar/sync_calendar_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "platform/crypto/crypto.h"
#include "storage/calendar/calendar_provider.h"
#include "tests/engine/accounts/network_fixture.h"

namespace qx {
namespace {

std::string MakeFile(const std::vector<std::string>& days) {
  std::string text = "BEGIN:VCALENDAR\r\nVERSION:2.0\r\n";
  for (const std::string& day : days) {
    text += "BEGIN:VEVENT\r\nUID:" + day + "\r\nDTSTART;VALUE=DATE:20300501\r\nSUMMARY:" + day + "\r\nEND:VEVENT\r\n";
  }
  return text + "END:VCALENDAR\r\n";
}

class FestivalCalendarTest : public test::NetworkFixture {
 protected:
  // The service names this file from now on.
  void Publish(const std::string& tag, const std::string& text, std::string md5) {
    // Only the word "right" is replaced by the true digest; other values, the empty one included,
    // are sent as they stand.
    if (md5 == "right") md5 = platform::crypto::HashHex(platform::crypto::HashKind::kMd5, text);
    files_.SetBody(text);
    service_.SetBody(R"({"code": 200, "conf": {"festivals": {"tag": ")" + tag + R"(", "url": ")" + files_.url() +
                     R"(/days.ics", "md5": ")" + md5 + R"("}}})");
    NameServices(service_.url());
  }
  bool Sync() {
    const auto done = client_->Expect<SyncCalendarCallback>();
    FlowManager::GetInstance()->Get<SyncCalendarFlowScheduler>()->Sync(storage::kNoAccount, done);
    return !std::get<0>(done.Wait());
  }
  std::string ReadDays() {
    return client_->OnDb([] {
      std::vector<ical::EventPtr> events;
      storage::GetCalendarProvider()->GetEventsInRange(0, INT64_MAX, &events);
      std::string days;
      for (const ical::EventPtr& event : events) days += event->Summary + " ";
      return days;
    });
  }

  test::ServiceServer service_, files_;
};

TEST_F(FestivalCalendarTest, ANewFileTakesThePlaceOfTheOld) {
  Publish("1", MakeFile({"May", "June"}), "right");
  ASSERT_TRUE(Sync() && Sync());
  EXPECT_EQ(ReadDays(), "May June ");
  // The second sync met the same tag and did not fetch the file again.
  EXPECT_EQ(files_.requests().size(), 1u);

  for (const auto& [text, md5] : {std::pair(MakeFile({"Forged"}), "0"), {MakeFile({}), "right"}, {"<html>", ""}}) {
    Publish("2", text, md5);
    EXPECT_FALSE(Sync()) << text;
    EXPECT_EQ(ReadDays(), "May June ") << text;
  }
  // The service now answers exactly as it did for "<html>", so a refused file must not have been
  // noted as taken.
  Publish("2", MakeFile({"July"}), "");
  ASSERT_TRUE(Sync());
  EXPECT_EQ(ReadDays(), "July ");
}

}  // namespace
}  // namespace qx
