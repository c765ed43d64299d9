/*
 * Gives tests a private D-Bus daemon and a service on it. OwnBus points both address variables at
 * its own socket, so it has to exist before a BusService connects. From then on the service's
 * thread alone works the connection: SendSignal only queues work under the lock, because an sd_bus
 * must not be used by two threads at once.
 */
#include "tests/platform/system/bus_service.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "platform/system/process.h"

namespace test {

OwnBus::OwnBus() {
  const std::string address = "unix:path=" + (folder_ / "bus");
  daemon_ = platform::StartProcess({"dbus-daemon", "--session", "--nofork", "--nopidfile", "--address=" + address});
  setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
  setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
  sd_bus* bus = nullptr;  // its file is there a moment before it listens
  // Tries for up to 1000 * 10 ms, ten seconds.
  for (int i = 0; i < 1000 && sd_bus_open_user(&bus) < 0; ++i) usleep(10000);
  sd_bus_flush_close_unref(bus);
}

OwnBus::~OwnBus() {
  EXPECT_TRUE(platform::StopProcess(daemon_, 5000));
}

BusService::BusService(const std::string& name, Answer answer) : answer_(std::move(answer)) {
  EXPECT_GE(sd_bus_open_user(&bus_), 0);
  EXPECT_GE(sd_bus_add_filter(bus_, nullptr, OnMessage, this), 0);
  EXPECT_GE(sd_bus_request_name(bus_, name.c_str(), 0), 0);
  thread_ = std::thread([this] { Run(); });
}

BusService::~BusService() {
  stopping_ = true;
  // The thread uses the bus until it has ended.
  thread_.join();
  sd_bus_flush_close_unref(bus_);
}

void BusService::SendSignal(const std::string& path, const std::string& interface, const std::string& member,
                            bool value) {
  std::lock_guard guard(lock_);
  work_.push_back([=, this] {
    EXPECT_GE(sd_bus_emit_signal(bus_, path.c_str(), interface.c_str(), member.c_str(), "b", int{value}), 0);
  });
}

void BusService::Run() {
  while (!stopping_) {
    while (sd_bus_process(bus_, nullptr) > 0) {
    }
    {
      std::lock_guard guard(lock_);
      for (const auto& work : std::exchange(work_, {})) work();
    }
    // Waits 5 ms at most, so queued signals and the end are noticed soon.
    sd_bus_wait(bus_, 5000);
  }
}

int BusService::OnMessage(sd_bus_message* message, void* service, sd_bus_error*) {
  if (!sd_bus_message_is_method_call(message, nullptr, nullptr)) return 0;
  // 0 passes the call on to other handlers; 1 says it is dealt with.
  return static_cast<BusService*>(service)->answer_(message) < 0 ? 0 : 1;
}

}  // namespace test
