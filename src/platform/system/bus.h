#pragma once

#include <memory>

struct sd_bus;

namespace platform {

// A connection to one of the desktop's message buses. Inside this folder only; one thread at a time.
struct CloseBus {
  void operator()(sd_bus* bus) const;  // what was sent still leaves
};
using Bus = std::unique_ptr<sd_bus, CloseBus>;

enum class BusKind { kSystem, kUser };
Bus OpenBus(BusKind kind);  // null: there is none, as in a container

}  // namespace platform
