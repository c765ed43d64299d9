#include "engine/update/schedule_update.h"

#include <charconv>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

using platform::CommandLine;
using updater::QuorvaneUpdater;

constexpr int64_t kSecondMs = 1000, kMinuteMs = 60 * kSecondMs;

int GetIntervalMinutes() {
  constexpr int kDefault = 60, kLongest = 1439;
  const std::string text = CommandLine::ForProcess().Value("update-check-interval");
  int minutes = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), minutes);
  const bool valid = error == std::errc() && end == text.data() + text.size() && minutes >= 1 && minutes <= kLongest;
  return valid ? minutes : kDefault;
}

void DoAutoUpdate() {
  AutoUpdateObserver::GetInstance();
  if (QuorvaneUpdater::GetInstance()->IsInstalled()) return;
  QuorvaneUpdater::GetInstance()->CheckForUpdate(false);
  shared::PostDelayedTask(shared::QX_MAIN, DoAutoUpdate, GetIntervalMinutes() * kMinuteMs);
}

struct RunningUpdater final : Updater {
  void Schedule() override { ScheduleUpdate(); }
};

}  // namespace

void AutoUpdateObserver::OnStateChanged(int state, int error) {
  LOG(INFO) << "AutoUpdate state: " << state << " error: " << error;
}

void ScheduleUpdate() {
  constexpr char kForbidden[] = "no-auto-update";
  const CommandLine& line = CommandLine::ForProcess();
  if (line.Has(kForbidden)) {
    LOG(INFO) << "--" << kForbidden << "no-auto-update: Auto update is forbidden. Return.";
    return;
  }
  if (!updater::IsUpdatable()) return;
  shared::PostDelayedTask(shared::QX_MAIN, DoAutoUpdate, line.Has("urgent-update") ? 5 * kSecondMs : kMinuteMs);
}

std::unique_ptr<Updater> MakeUpdater() {
  return std::make_unique<RunningUpdater>();
}

}  // namespace qx
