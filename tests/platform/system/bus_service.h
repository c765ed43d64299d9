#pragma once

#include <systemd/sd-bus.h>

#include <atomic>
#include <functional>
#include <memory>
#include <thread>

#include "tests/support/test_support.h"

namespace test {

// A message bus of the test's own, which both the system's and the session's bus variables lead to.
class OwnBus {
 public:
  OwnBus();
  ~OwnBus();

 private:
  TemporaryFolder folder_;
  int daemon_ = 0;
};

// A service on it that answers method calls and sends signals, on a thread of its own.
class BusService {
 public:
  using Answer = std::function<int(sd_bus_message* call)>;  // below 0: no answer of ours
  BusService(const std::string& name, Answer answer);
  ~BusService();
  void SendSignal(const std::string& path, const std::string& interface, const std::string& member, bool value);

 private:
  void Run();
  static int OnMessage(sd_bus_message* message, void* service, sd_bus_error*);

  const Answer answer_;
  sd_bus* bus_ = nullptr;
  std::mutex lock_;
  std::vector<std::function<void()>> work_;
  std::atomic<bool> stopping_ = false;
  std::thread thread_;
};

}  // namespace test
