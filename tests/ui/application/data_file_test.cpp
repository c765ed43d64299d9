/*
 * Writes small contact, calendar and mail files into the profile folder and hands each to
 * OpenDataFile. What can be kept as a contact or an event must open the window for that, and the
 * rest must come back through the callback as a mail. A table pairs each text with the expected
 * outcome, and every round removes its windows before the next one looks for its own.
 */
#include "ui/application/data_file.h"

#include "platform/files/path.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "ui/application/startup_window.h"
#include "ui/calendar/calendar_edit_window.h"
#include "ui/contacts/contact_import_window.h"
#include "ui/contacts/contact_window.h"

namespace test {
namespace {

// The method is a whole line with its own line end, put before the first event. Each event has its
// index as UID, so several would stay distinct.
std::string MakeCalendar(const std::string& method, int events) {
  std::string text = "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:x\r\n" + method;
  for (int i = 0; i < events; ++i) {
    text += "BEGIN:VEVENT\r\nUID:" + std::to_string(i) +
            "\r\nDTSTAMP:20260301T080000Z\r\nDTSTART:20260310T080000Z\r\nDTEND:20260310T090000Z\r\nSUMMARY:Flight\r\n"
            "ORGANIZER:mailto:bert@example.org\r\nATTENDEE:mailto:anna@example.org\r\nEND:VEVENT\r\n";
  }
  return text + "END:VCALENDAR\r\n";
}

class DataFileTest : public MainWindowTest {};

TEST_F(DataFileTest, OpensWhereItsContentCanBeKept) {
  const int64_t account = AddAccount("anna@example.org");
  ui::GetOrCreateMainWindow()->ShowMainWindow();
  const std::string card = "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Bert\r\nEMAIL:bert@example.org\r\nEND:VCARD\r\n";
  const auto is_open = [](const char* name) -> bool {
    return name == std::string("card")    ? FindOpen<ui::ContactWindow>() != nullptr
           : name == std::string("cards") ? FindOpen<ui::ContactImportWindow>() != nullptr
           : name == std::string("event") ? FindOpen<ui::CalendarEditWindow>() != nullptr
                                          : false;
  };
  // The byte order mark before the first card must not hide what follows it. The two calendars
  // differ in their method line alone: the published event is edited, the request is treated as a
  // mail. In the last text the card stands in the body, after a header and an empty line, so it
  // does not count.
  const std::pair<const char*, std::string> cases[] = {
      {"card", "\xEF\xBB\xBF" + card},
      {"cards", card + "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Carl\r\nEMAIL:carl@example.org\r\nEND:VCARD\r\n"},
      {"event", MakeCalendar("METHOD:PUBLISH\r\n", 1)},
      {"mail", MakeCalendar("METHOD:REQUEST\r\n", 1)},
      {"mail", "Subject: x\r\n\r\nBEGIN:VCARD\r\n"},
  };
  for (const auto& [name, text] : cases) {
    const std::string path = profile_ / name;
    WriteText(path, text);
    bool is_mail = false;
    ui::OpenDataFile(account, path, [&](int64_t) { is_mail = true; });
    // For the name "mail" is_open answers false, so there only the callback can end the wait.
    EXPECT_TRUE(RunUntil([&] { return is_mail || is_open(name); })) << text;
    EXPECT_EQ(is_mail, name == std::string("mail")) << text;
    SaveScreen(std::string("data_file_") + name);
    for (ui::WindowEx* window : std::initializer_list<ui::WindowEx*>{
             FindOpen<ui::ContactWindow>(), FindOpen<ui::ContactImportWindow>(), FindOpen<ui::CalendarEditWindow>()}) {
      if (window) window->Destroy();
    }
  }
}

}  // namespace
}  // namespace test
