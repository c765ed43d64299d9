/*
 * Works out from the command line and the stored relocation data whether a special job can run:
 * moving the data, or optimizing databases. For a move, the destination is first checked by
 * itself, then the accounts are read, and CanRelocate compares the two. A refusal is logged and
 * comes back as an empty value or false.
 */
#include "engine/application/run_modes.h"

#include "engine/care/enum_files.h"
#include "engine/care/moved_folder.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/volumes.h"
#include "shared/paths.h"

namespace qx {
namespace {

// Why the folder cannot take the data; null: it can.
const char* FindFaultOfDestination(const std::string& folder) {
  if (!folder.starts_with('/')) return "Fault path.";
  if (!platform::IsFolder(folder)) return "Path not exist.";
  const auto volume = platform::GetVolumeOf(folder);
  if (!volume || volume->kind != platform::Volume::kFixed) return "Path is not DRIVE_FIXED.";
  const std::string data = NormalizeRelocationPath(shared::GetPath(shared::paths::DIR_DATA));
  // The data folder itself passes, but a folder below it does not: with data in /d, "/d" is
  // accepted and "/d/x" refused.
  return folder != data && platform::IsInside(folder, data) ? "Path is invalid." : nullptr;
}

}  // namespace

std::string GetRelocationDestination(const platform::CommandLine& line) {
  const std::string named = line.Value("relocation-path");
  if (named.empty()) return {};
  LOG(INFO) << "Ready relocation to: " << named;
  // A relative name is left as it is, and the check below refuses it.
  const std::string folder = named.starts_with('/') ? NormalizeRelocationPath(named) : named;
  const char* fault = FindFaultOfDestination(folder);
  if (!fault) return folder;
  LOG(ERROR) << fault;
  return {};
}

storage::RelocationInfo QueryRelocation() {
  storage::RelocationInfo info;
  auto* storage = storage::RelocationStorage::GetInstance();
  if (!storage->Open() || !storage->GetRelocationInfo(&info)) return info;
  std::vector<std::string> in_use{shared::GetPath(shared::paths::DIR_DATA)};
  for (const auto* accounts : {&info.accounts, &info.deleted_accounts}) {
    for (const auto& account : *accounts) in_use.push_back(account.folder);
  }
  SettleBrokenMove(in_use);  // its left-overs would be in the way of this move
  return info;
}

// Closes the storage again even if reading failed, while QueryRelocation leaves it open.
storage::RelocationInfo ReadLook() {
  storage::RelocationInfo info;
  auto* const storage = storage::RelocationStorage::GetInstance();
  if (storage->Open()) storage->GetRelocationInfo(&info);
  storage->Close();
  return info;
}

// The destination may not lie inside the folder of an account. Without accounts the loop does
// nothing and the answer is false.
bool CanRelocate(const storage::RelocationInfo& info, const std::string& destination) {
  if (info.accounts.empty()) LOG(ERROR) << "No accounts.";
  for (const auto& account : info.accounts) {
    const std::string folder = NormalizeRelocationPath(account.folder);
    if (!platform::IsInside(destination, folder)) continue;
    LOG(ERROR) << "Fault path: [account]" << folder << ",[dest]" << destination;
    return false;
  }
  return !info.accounts.empty();
}

// The first switch found decides, in the order general, account, special. An account switch
// without a value therefore gives none, even if the special one has a value.
std::optional<DBOptimization> GetDBOptimization(const platform::CommandLine& line) {
  if (line.Has("db-optimization")) return DBOptimization();
  DBOptimization job;
  const char* name = "account-db-optimization";
  job.kind = DBOptimization::kAccount;
  if (!line.Has(name)) {
    name = "especial-db-optimization";
    job.kind = DBOptimization::kSpecial;
  }
  if (!line.Has(name)) return std::nullopt;
  job.value = line.Value(name);
  if (!job.value.empty()) return job;
  LOG(WARNING) << "CheckDBOptimization"
               << "Command line Parse failed.";
  return std::nullopt;
}

}  // namespace qx
