#pragma once

#include "platform/base/timer.h"
#include "platform/http/transfer.h"
#include "platform/sockets/network_monitor.h"

namespace platform::http {

// All transfers of the process. Lives on the thread that called http::Start and ends with its loop; then everything
// that is pending ends as kCancelled. Inside this folder only.
class Network final : public NetworkObserver {
 public:
  explicit Network(const std::map<std::string, std::string>& host_map);
  ~Network() override;

  void Begin(uint64_t id, std::shared_ptr<const Request> request, TransferEvents events);
  void Cancel(uint64_t id);  // without an answer
  void CancelAll();
  void OnNetworkChanged(ConnectionType type) override;

 private:
  ConnectionPool& PoolFor(const Request& request);
  void DropOldPools();  // those that nobody uses any more
  void Tick();

  std::vector<std::string> routes_;
  std::map<std::string, std::unique_ptr<ConnectionPool>> pools_;  // by who may share connections
  std::vector<std::unique_ptr<ConnectionPool>> old_pools_;        // of the network before the last change
  std::map<uint64_t, std::unique_ptr<Transfer>> transfers_;
  Timer timer_;
};

// Runs `task` on the thread of the transfers. False: there is none, or everything is cancelled.
bool PostToNetwork(std::function<void(Network&)> task);

}  // namespace platform::http
