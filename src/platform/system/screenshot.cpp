#include "platform/system/screenshot.h"

#include <systemd/sd-bus.h>

#include <QtCore>

#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/system/bus.h"

namespace platform {
namespace {

constexpr char kService[] = "org.freedesktop.portal.Desktop", kObject[] = "/org/freedesktop/portal/desktop";

struct Answer {
  bool came = false;
  std::string address;
};

// A number, 0 for success, and named values.
int ReadAnswer(sd_bus_message* message, void* data, sd_bus_error*) {
  auto* const answer = static_cast<Answer*>(data);
  answer->came = true;
  uint32_t code = 1;
  if (sd_bus_message_read(message, "u", &code) < 0 || code != 0) return 0;
  if (sd_bus_message_enter_container(message, 'a', "{sv}") < 0) return 0;
  while (sd_bus_message_enter_container(message, 'e', "sv") > 0) {
    const char *key = nullptr, *value = nullptr;
    if (sd_bus_message_read(message, "s", &key) < 0) return 0;
    if (std::string_view(key) != "uri") {
      if (sd_bus_message_skip(message, "v") < 0) return 0;
    } else if (sd_bus_message_read(message, "v", "s", &value) >= 0) {
      answer->address = value;
    }
    if (sd_bus_message_exit_container(message) < 0) return 0;
  }
  return 0;
}

}  // namespace

std::string AskForScreenshot() {
  constexpr int64_t kPatienceMs = 60'000;
  const Bus bus = OpenBus(BusKind::kUser);
  const char* name = nullptr;
  if (!bus || sd_bus_get_unique_name(bus.get(), &name) < 0) return {};
  std::string sender = name + 1;  // ":1.42"
  std::ranges::replace(sender, '.', '_');
  const std::string token = "quorvane" + std::to_string(Random64());
  const std::string request = std::string(kObject) + "/request/" + sender + "/" + token;
  Answer answer;
  sd_bus_match_signal(bus.get(), nullptr, nullptr, request.c_str(), "org.freedesktop.portal.Request", "Response",
                      ReadAnswer, &answer);
  sd_bus_error error = SD_BUS_ERROR_NULL;
  const int asked =
      sd_bus_call_method(bus.get(), kService, kObject, "org.freedesktop.portal.Screenshot", "Screenshot", &error,
                         nullptr, "sa{sv}", "", 2, "handle_token", "s", token.c_str(), "interactive", "b", 0);
  if (asked < 0) LOG(WARNING) << "The desktop makes no picture: " << (error.message ? error.message : "no answer");
  sd_bus_error_free(&error);
  const int64_t end = TicksMs() + kPatienceMs;
  while (asked >= 0 && !answer.came && TicksMs() < end) {
    const int done = sd_bus_process(bus.get(), nullptr);
    if (done < 0 || (done == 0 && sd_bus_wait(bus.get(), uint64_t(end - TicksMs()) * 1000) < 0)) break;
  }
  constexpr std::string_view kFile = "file://";
  if (!answer.address.starts_with(kFile)) return {};
  return QByteArray::fromPercentEncoding(QByteArray::fromStdString(answer.address.substr(kFile.size()))).toStdString();
}

}  // namespace platform
