/*
 * Opens the calendar database in the app's data folder and hands out the CalendarProvider that
 * works on its connection; GetCalendarProvider gives null until Initialize has succeeded.
 */
#include "storage/calendar/calendar_storage.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/thread_check.h"
#include "storage/base/database_files.h"
#include "storage/calendar/calendar_provider.h"

namespace storage {
namespace {

constexpr int kCachePages = 250;
constexpr int kVersion = 1;

}  // namespace

CalendarStorage::CalendarStorage() = default;
CalendarStorage::~CalendarStorage() = default;

CalendarStorage* CalendarStorage::GetInstance() {
  shared::CheckThread(shared::QX_DB);
  return platform::Lazy<CalendarStorage>::Get();
}

bool CalendarStorage::Initialize() {
  const std::string folder = shared::GetPath(shared::paths::DIR_DATA);
  if (folder.empty()) {
    LOG(ERROR) << "Could not get the app db path";
    return false;
  }
  if (!platform::CreateFolder(folder)) {
    LOG(ERROR) << "Could not create the account dir: " << folder;
    return false;
  }
  const std::string name = GetDatabaseFileName(Database::kCalendar);
  // Uses connection_ as it is when this is called, not as it is here. A failure of the triggers or
  // the upgrade comes before a provider is made, so calendar_provider_ stays null.
  const auto initialize = [&] {
    if (!connection_->EnableRecursiveTriggers() || !Upgrade(kVersion, name)) return false;
    calendar_provider_ = std::make_unique<CalendarProvider>(connection_.get());
    if (calendar_provider_->Initialize()) return true;
    LOG(ERROR) << "Initialize calendars provider failed";
    return false;
  };
  // The provider keeps a bare pointer to the connection, so one from an earlier call must go
  // before OpenDatabase.
  calendar_provider_.reset();
  if (OpenDatabase(platform::JoinPath(folder, name), kCachePages, initialize)) return true;
  LOG(ERROR) << "Initialize connection failed";
  // The callback may have stored a provider whose own Initialize then failed; nobody may get that
  // one.
  calendar_provider_.reset();
  return false;
}

CalendarProvider* GetCalendarProvider() {
  return CalendarStorage::GetInstance()->calendar_provider();
}

}  // namespace storage
