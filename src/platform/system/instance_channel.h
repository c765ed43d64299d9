#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

// One running copy for each user and name, and the way to it. Two copies that start at once both find nobody to send
// to: Listen decides, so call it before anything that only one copy may do; who gets false sends once more.
class InstanceChannel {
 public:
  InstanceChannel();
  ~InstanceChannel();
  InstanceChannel(const InstanceChannel&) = delete;

  // The running copy's answer, at most 5 s later: false also when it gives none. None: nobody runs; one that was killed
  // and is not yet gone is waited for. At most 1 MiB.
  static std::optional<bool> Send(const std::string& name, std::string_view text);

  // On a thread with a loop. False: another copy has the name. `received` runs on this thread, answers at once and
  // posts the work; what comes while the thread is busy waits.
  bool Listen(const std::string& name, std::function<bool(const std::string& text)> received);

 private:
  class Receiver;
  std::unique_ptr<Receiver> receiver_;
};

}  // namespace platform
