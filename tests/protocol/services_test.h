#pragma once

#include <gmock/gmock.h>

#include "platform/base/run_loop.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/peers/channel_services.h"
#include "tests/support/test_support.h"

namespace test {

// The maker's services, and the threads on which they are asked.
class ServicesTest : public testing::Test {
 protected:
  ServicesTest() {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::ThreadManager::GetInstance()->Start();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
  }
  ~ServicesTest() override {
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::ThreadManager::GetInstance()->Stop();
  }

  ChannelServices services_;
  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
};

}  // namespace test
