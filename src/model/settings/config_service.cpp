/*
 * Keeps settings in memory as a layer over a table of defaults and writes the changed ones on
 * QX_DB. Set marks an entry kChanged; Serialize copies the marked ones into a batch and makes them
 * kWriting; DidSerialize turns them clean, or back to changed if the write failed. One batch is
 * under way at a time, except that Flush posts its own without waiting.
 */
#include "model/settings/config_service.h"

#include "platform/base/time.h"
#include "shared/thread_check.h"
#include "shared/thread_manager.h"
#include "storage/base/kv_provider.h"

namespace config {
namespace {

// Stops at the first value that cannot be set and reports false, as it does for a null provider.
// The visit picks the Set overload by the type held.
bool Store(storage::KVProvider* provider, const ConfigValueMap& values) {
  return provider && provider->RunInTransaction([&] {
    return std::ranges::all_of(values, [&](const auto& entry) {
      return std::visit([&](const auto& value) { return provider->Set(entry.first, value); }, entry.second);
    });
  });
}

}  // namespace

// Only a reference to `keys` is kept, so the table must outlive the service.
ConfigService::ConfigService(const ConfigValueMap& keys, std::function<storage::KVProvider*()> provider)
    : keys_(keys), provider_(std::move(provider)) {}

template <class T>
const T& ConfigService::Get(std::string_view key) const {
  shared::CheckThread(shared::QX_MAIN);
  // Gives the returned reference something to point to when the name or type is unknown.
  static const T none{};
  const T* value = nullptr;
  if (const auto entry = values_.find(key); entry != values_.end()) {
    value = std::get_if<T>(&entry->second.value);
  } else if (const auto known = keys_.find(key); known != keys_.end()) {
    value = std::get_if<T>(&known->second);
  }
  return value ? *value : none;
}
// The bodies are only in this file, while inline methods of the header call them, so each type has
// to be instantiated here.
template const bool& ConfigService::Get(std::string_view) const;
template const int32_t& ConfigService::Get(std::string_view) const;
template const std::string& ConfigService::Get(std::string_view) const;

template <class T>
void ConfigService::Set(std::string_view key, const T& value) {
  shared::CheckThread(shared::QX_MAIN);
  const auto known = keys_.find(key);
  if (known == keys_.end() || !std::holds_alternative<T>(known->second)) return;
  // A new entry starts as a bool, the first alternative, so is_new is tested before std::get,
  // which would throw for another type. A first Set counts as a change even if it equals the
  // default.
  const auto [entry, is_new] = values_.try_emplace(known->first);
  if (!is_new && std::get<T>(entry->second.value) == value) return;
  entry->second = {value, State::kChanged};
}
template void ConfigService::Set(std::string_view, const bool&);
template void ConfigService::Set(std::string_view, const int32_t&);
template void ConfigService::Set(std::string_view, const std::string&);

void ConfigService::Serialize() {
  shared::CheckThread(shared::QX_MAIN);
  if (write_pending_) {
    // However many calls come during a write, one more batch follows it.
    write_again_ = true;
    return;
  }
  ConfigValueMap changes;
  for (auto& [key, entry] : values_) {
    if (entry.state != State::kChanged) continue;
    entry.state = State::kWriting;
    changes.emplace(key, entry.value);
  }
  if (changes.empty()) return;
  write_pending_ = true;
  // The task has its own copies and does not touch the service from QX_DB.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [provider = provider_, changes = std::move(changes)] { return Store(provider(), changes); },
      weak_.Bind([this](bool stored) { DidSerialize(stored); }));
  // No reply will come, and with write_pending_ left on, no later call would write.
  if (!posted) DidSerialize(false);
}

// What changed during the write is no longer marked as being written, and so stays changed.
void ConfigService::DidSerialize(bool stored) {
  for (auto& [key, entry] : values_) {
    if (entry.state == State::kWriting) entry.state = stored ? State::kClean : State::kChanged;
  }
  // Must be cleared first, or the Serialize below would only ask for another round.
  write_pending_ = false;
  if (std::exchange(write_again_, false)) Serialize();
}

void ConfigService::SerializeAfter(int64_t delay_ms) {
  const int64_t deadline = platform::TicksMs() + delay_ms;
  // With a deadline of 1500, a call at 1200 with a delay of 1000 changes nothing, while one with
  // 100 moves it to 1300.
  if (timer_.IsRunning() && deadline_ <= deadline) return;
  deadline_ = deadline;
  timer_.Start(delay_ms, [this] { Serialize(); });
}

void ConfigService::Flush() {
  ConfigValueMap changes;
  for (const auto& [key, entry] : values_) {
    // Takes kWriting too, since the outcome of that write is not known yet.
    if (entry.state != State::kClean) changes.emplace(key, entry.value);
  }
  if (changes.empty()) return;
  shared::PostTaskToDb([provider = provider_, changes = std::move(changes)] { Store(provider(), changes); });
}

void ConfigService::ApplyLoadedValues(const ConfigValueMap& loaded) {
  for (const auto& [key, value] : loaded) {
    const auto known = keys_.find(key);
    // The entry is replaced as clean, so a change not yet written would be lost: load before
    // setting.
    if (known != keys_.end() && known->second.index() == value.index()) values_[key] = {value};
  }
}

}  // namespace config
