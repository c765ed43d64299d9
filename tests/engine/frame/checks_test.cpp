/*
 * Runs seven calls that break a rule, each in a process of its own, and expects that process to
 * die with a message that names the breach. RunOn starts the threads, posts the call to the thread
 * named in the table and keeps the loop turning until the check strikes. Six cases call on a wrong
 * thread; the last adds a second flow under a key in use.
 */
#include <gtest/gtest.h>

#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service.h"
#include "platform/base/check_stack.h"
#include "platform/base/run_loop.h"
#include "storage/app/main_storage.h"
#include "storage/search/search_storage.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

struct Job final : MissionComplete {
  void Abort(const shared::ErrorPtr&) { Complete(); }
};

void RunOn(shared::ThreadIndex thread, const std::function<void()>& call) {
  // This runs in the child process of EXPECT_DEATH, so neither the flag nor the threads reach the
  // next case.
  platform::ends_with_stack = false;
  const platform::ExitManager exit_manager;
  const platform::PlainLoop loop;
  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  shared::PostTask(thread, call);
  // The condition never holds: the wait gives the other thread time to reach the call.
  test::RunUntil([] { return false; });
}

TEST(ChecksTest, ABreachEndsATestAndSaysWhatIsWrong) {
  if (!platform::kChecked) GTEST_SKIP() << "the release build";
  const struct {
    shared::ThreadIndex thread;
    std::function<void()> call;
    const char* message;
  } cases[] = {
      {shared::QX_DB,
       [] { notify::ProxyNotification::GetList()->Notify(&notify::ProxyNotificationObserver::OnProxyConnected); },
       "Notify.*belongs to QX_MAIN, called on QX_DB"},
      {shared::QX_FILE, [] { cache::GetMailboxCache(1); }, "FindAccountCache.*belongs to QX_MAIN, called on QX_FILE"},
      {shared::QX_CLOUD, [] { config::ConfigService({}, {}).GetBool("name"); },
       "belongs to QX_MAIN, called on QX_CLOUD"},
      {shared::QX_SEARCH, [] { FlowTable<int64_t, Job>().Find(1); }, "belongs to QX_MAIN, called on QX_SEARCH"},
      {shared::QX_MAIN, [] { storage::GetAccountStorage(1); }, "belongs to QX_DB, called on QX_MAIN"},
      {shared::QX_DB, [] { storage::SearchStorageManager::GetInstance()->Find(1); },
       "belongs to QX_SEARCH, called on QX_DB"},
      {shared::QX_MAIN,
       [] {
         FlowTable<int64_t, Job> jobs;
         // The second Add finds key 1 still taken by the first job.
         for (int i = 0; i < 2; ++i) jobs.Add(1, std::make_shared<Job>());
       },
       "who waits for the flow that runs would never hear"},
  };
  for (const auto& [thread, call, message] : cases) EXPECT_DEATH(RunOn(thread, call), message) << message;
}

}  // namespace
}  // namespace qx
