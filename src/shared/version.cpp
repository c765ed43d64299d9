/*
 * Keeps the version of the program, its short form and a number for comparing, and the id of this
 * installation. SetAppVersionGetter fills the one stored version, and the getters read it through
 * Get, which stops the process while it is empty. No lock guards it, so it must be set before
 * other threads ask; ClientId has its own lock and may change later.
 */
#include "shared/version.h"

#include <stdio.h>

#include <algorithm>

#include "platform/base/ids.h"
#include "platform/base/log.h"

namespace shared {
namespace {

constexpr uint64_t kNoNumber = 9999999999999;

struct AppVersion {
  std::string full, brief;
  uint64_t number = kNoNumber;
};

AppVersion& Stored() {
  // Never deleted, so the version can still be read while static objects are destroyed at exit.
  static AppVersion* const version = new AppVersion;
  return *version;
}

const AppVersion& Get() {
  const AppVersion& version = Stored();
  if (version.full.empty()) LOG(FATAL) << "The version was asked for before it was set";
  return version;
}

uint64_t ComputeNumber(const std::string& full) {
  int a = 0, b = 0, c = 0, d = 0;
  // At most nine digits are read for each part, which always fit an int.
  if (sscanf(full.c_str(), "%9d.%9d.%9d.%9d", &a, &b, &c, &d) != 4) return kNoNumber;
  if (a <= 0 || b < 0 || b >= 1000 || c < 0 || c >= 1000 || d < 0 || d > 9999) return kNoNumber;
  return ((a * 1000ull + b) * 1000 + c) * 10000 + d;
}

}  // namespace

void SetAppVersionGetter(const std::function<std::string()>& getter) {
  AppVersion& version = Stored();
  version.full = getter();
  // A version without a dot leaves the short form empty.
  if (const size_t dot = version.full.rfind('.'); dot != std::string::npos) version.brief = version.full.substr(0, dot);
  version.number = ComputeNumber(version.full);
}

std::string GetAppVersion() {
  return Get().full;
}

std::string GetAppShortVersion() {
  return Get().brief;
}

uint64_t GetAppVersionNumber() {
  return Get().number;
}

std::string GetProductToken() {
  return "QuorvanePC/" + GetAppVersion();
}

std::string GetPlatformCode() {
  return "10";
}

std::string MakeClientId() {
  std::string id = platform::NewGuid();
  std::erase(id, '-');
  return id;
}

std::string ClientId::Get() const {
  std::lock_guard guard(lock_);
  return id_;
}

void ClientId::Set(const std::string& id) {
  std::lock_guard guard(lock_);
  id_ = id;
}

}  // namespace shared
