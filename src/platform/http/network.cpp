/*
 * Carries the transfers on one thread. Start creates the one Network there and publishes its
 * runner under a lock; other threads reach it through PostToNetwork, as tasks, so its maps need no
 * lock. Begin files each transfer under its fetcher's id and gives it a pool, and it leaves the
 * map when it ends or is cancelled. While there are transfers, a timer looks each second for
 * silent ones.
 */
#include "platform/http/network.h"

#include <curl/curl.h>

#include <mutex>

#include "platform/base/log.h"
#include "platform/base/uv_loop.h"

namespace platform::http {
namespace {

constexpr int kConnectionsPerHost = 6;
constexpr int kLongIdleSeconds = 300;

std::mutex lock;  // guards this group
std::shared_ptr<TaskRunner> runner;
bool cancelled = false;

// Of the runner's thread.
std::unique_ptr<Network> network;

}  // namespace

Network::Network(const std::map<std::string, std::string>& host_map) {
  for (const auto& [from, to] : host_map) routes_.push_back(from + ":" + to);
  NetworkObservers().Add(this);
}

Network::~Network() {
  NetworkObservers().Remove(this);
  CancelAll();
}

void Network::Begin(uint64_t id, std::shared_ptr<const Request> request, TransferEvents events) {
  // Tried once, with the first request; after a failure, later ones fail at once too.
  static const bool has_curl = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
  if (!has_curl) {
    return events.done({.status = Fetcher::kFailed, .error_text = "curl cannot be loaded", .url = request->url});
  }
  ConnectionPool& pool = PoolFor(*request);
  events.done = [this, id, done = std::move(events.done)](Answer answer) {
    done(std::move(answer));
    // Last, because it destroys the transfer.
    transfers_.erase(id);
  };
  auto& transfer = transfers_[id] = std::make_unique<Transfer>(std::move(request), std::move(events), pool, routes_);
  if (!timer_.IsRunning()) timer_.StartRepeating(1000, [this] { Tick(); });
  transfer->Begin();
}

void Network::Cancel(uint64_t id) {
  // An id that is gone already erases nothing, and `done` is not called.
  transfers_.erase(id);
}

// Takes the first anew each time, since the `done` wrapped in Begin erases the entry; the loop
// counts on End leading to it.
void Network::CancelAll() {
  while (!transfers_.empty()) transfers_.begin()->second->End(Fetcher::kCancelled, "");
}

// Connections of the last network may be dead without knowing it. They serve whoever is on them, and nobody new.
void Network::OnNetworkChanged(ConnectionType type) {
  // Kept until idle, because running exchanges still point to their pool.
  for (auto& [key, pool] : pools_) old_pools_.push_back(std::move(pool));
  pools_.clear();
  DropOldPools();
}

void Network::DropOldPools() {
  std::erase_if(old_pools_, [](const auto& pool) { return pool->idle(); });
}

ConnectionPool& Network::PoolFor(const Request& request) {
  const Context& context = *request.context;
  // Who waits for news for an hour must not take the place of others.
  const bool waits_long = request.idle_limit_seconds > kLongIdleSeconds;
  std::string key = waits_long ? "long" : "short";
  if (context.proxy.kind != Proxy::kNone) {
    const std::string parts[] = {std::to_string(context.proxy.kind), context.proxy.host,
                                 std::to_string(context.proxy.port), context.proxy.user, context.proxy.password};
    // The null character keeps user "ab" with password "c" apart from "a" with "bc".
    for (const std::string& part : parts) (key += '\0') += part;
  } else if (context.system_proxy) {
    key += " system";
  }
  auto& pool = pools_[key];
  if (!pool) pool = std::make_unique<ConnectionPool>(waits_long ? 0 : kConnectionsPerHost);
  return *pool;
}

void Network::Tick() {
  // Ids, not iterators: a check may end transfers and erase them, so each is looked up again.
  std::vector<uint64_t> ids;
  for (const auto& [id, transfer] : transfers_) ids.push_back(id);
  for (uint64_t id : ids) {
    if (const auto found = transfers_.find(id); found != transfers_.end()) found->second->CheckSilence();
  }
  DropOldPools();
  if (transfers_.empty()) timer_.Stop();
}

bool Start(const std::map<std::string, std::string>& host_map) {
  if (!UvLoop::CurrentHandle()) {
    LOG(ERROR) << "HTTP needs a thread that carries streams";
    return false;
  }
  std::lock_guard guard(lock);
  if (runner) {
    LOG(ERROR) << "HTTP was started before";
    return false;
  }
  network = std::make_unique<Network>(host_map);
  runner = TaskRunner::Current();
  cancelled = false;
  // The runner goes first, so that no more tasks come; the network goes outside the lock, as
  // ending its transfers calls functions that might take it again.
  UvLoop::AtEnd([] {
    {
      std::lock_guard guard(lock);
      runner = nullptr;
    }
    network = nullptr;
  });
  return true;
}

void CancelAll() {
  std::lock_guard guard(lock);
  // Holds until a new Start, which works only after the loop of the last one has ended.
  cancelled = true;
  if (runner) runner->Post([] { network->CancelAll(); });
}

bool PostToNetwork(std::function<void(Network&)> task) {
  std::lock_guard guard(lock);
  if (!runner && !cancelled) LOG(ERROR) << "HTTP is not started";
  return runner && !cancelled && runner->Post([task = std::move(task)] { task(*network); });
}

}  // namespace platform::http
