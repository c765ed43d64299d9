#pragma once

#include <memory>

#include "platform/base/exit_manager.h"
#include "storage/base/single_thread_storage.h"

namespace storage {

class CalendarProvider;

// Owns calendar.db: the calendars of all accounts, and those that belong to none. It stays open until the process ends.
// QX_DB.
class CalendarStorage final : public SingleThreadStorage {
 public:
  static CalendarStorage* GetInstance();
  bool Initialize();
  CalendarProvider* calendar_provider() const { return calendar_provider_.get(); }  // null: not open

 private:
  friend class platform::Lazy<CalendarStorage>;
  CalendarStorage();
  ~CalendarStorage();
  void GetUpgradeFunctions(int, std::vector<UpgradeFunction>*) override {}  // there is one version only

  std::unique_ptr<CalendarProvider> calendar_provider_;
};

}  // namespace storage
