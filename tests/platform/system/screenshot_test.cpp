/*
 * Plays the desktop portal on a bus of the test's own and checks that `AskForScreenshot` turns the
 * portal's answer into a file path, or into an empty text when the outcome code is 1.
 */
#include "platform/system/screenshot.h"

#include <gtest/gtest.h>

#include "tests/platform/system/bus_service.h"

namespace platform {
namespace {

// What the desktop's service does: it answers with the request's path, and later sends the outcome from there.
TEST(ScreenshotTest, TheDesktopSaysWhereItsPictureIs) {
  test::OwnBus own_bus;
  for (const uint32_t code : {0u, 1u}) {
    test::BusService portal("org.freedesktop.portal.Desktop", [&](sd_bus_message* call) {
      const char *parent = nullptr, *key = nullptr, *token = nullptr;
      if (sd_bus_message_read(call, "s", &parent) < 0 || sd_bus_message_enter_container(call, 'a', "{sv}") < 0 ||
          sd_bus_message_enter_container(call, 'e', "sv") < 0 || sd_bus_message_read(call, "s", &key) < 0 ||
          sd_bus_message_read(call, "v", "s", &token) < 0) {
        return -1;
      }
      // Skips the colon of the unique name: `:1.42` becomes `1_42` in the path. The caller can
      // work out this path from its token before the reply arrives.
      std::string sender = sd_bus_message_get_sender(call) + 1;
      std::ranges::replace(sender, '.', '_');
      const std::string path = "/org/freedesktop/portal/desktop/request/" + sender + "/" + token;
      const int result = sd_bus_reply_method_return(call, "o", path.c_str());
      // The unrelated entry comes first, so the reader has to search for `uri`. Its bytes
      // %E5%9B%BE are one UTF-8 character and %20 is a space.
      sd_bus_emit_signal(sd_bus_message_get_bus(call), path.c_str(), "org.freedesktop.portal.Request", "Response",
                         "ua{sv}", code, 2, "other", "i", 5, "uri", "s", "file:///home/lin/%E5%9B%BE%201.png");
      return result;
    });
    EXPECT_EQ(AskForScreenshot(), code == 0 ? "/home/lin/图 1.png" : "");
  }
}

}  // namespace
}  // namespace platform
