#include "engine/import/old_data.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "engine/import/cfg_table.h"
#include "engine/import/old_paths.h"
#include "platform/base/ascii.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/text.h"

namespace migration {
namespace {

constexpr char kSettings[] = "global.cfg";
constexpr char kAccountSettings[] = "Account.cfg";

// "12*C:\\mail\\a"
OldAccount ParseAccount(std::string_view text) {
  OldAccount account{.stored = std::string(text)};
  const size_t star = text.find('*');
  if (star == std::string_view::npos || text.find('*', star + 1) != std::string_view::npos) return account;
  int64_t id = 0;
  const char* const end = text.data() + star;
  if (std::from_chars(text.data(), end, id).ptr != end) return account;
  account.id = id;
  account.stored = text.substr(star + 1);
  return account;
}

int64_t AddSizes(const std::string& folder) {
  int64_t bytes = 0;
  for (const platform::FileInfo& file : platform::ListFolder(folder, true)) bytes += file.folder ? 0 : file.size;
  return bytes;
}

// Each folder that has the settings of one.
std::vector<OldAccount> SearchAccounts(const std::string& data_folder) {
  std::set<std::string> folders;
  for (const platform::FileInfo& file : platform::ListFolder(data_folder, true)) {
    if (!file.folder && platform::EqualsIgnoringCase(platform::NameOf(file.name), kAccountSettings)) {
      folders.insert(platform::FolderOf(file.name));
    }
  }
  std::vector<OldAccount> accounts;
  for (const std::string& folder : folders) {
    const std::string path = folder.empty() ? "" : FindOldPath(data_folder, folder);
    if (!path.empty()) accounts.push_back({.id = std::ssize(accounts) + 1, .stored = folder, .folder = path});
  }
  return accounts;
}

bool HoldsAccounts(const std::string& folder) {
  return !folder.empty() && std::ranges::any_of(platform::ListFolder(folder), [&](const platform::FileInfo& file) {
    return file.folder && !platform::FindIgnoringCase(platform::JoinPath(folder, file.name), kAccountSettings).empty();
  });
}

// Where the settings are lost, the accounts tell. They lie in its folder "mail", or where the user has put them.
bool HoldsData(const std::string& folder) {
  return !platform::FindIgnoringCase(folder, kSettings).empty() ||
         HoldsAccounts(platform::FindIgnoringCase(folder, "mail")) || HoldsAccounts(folder);
}

}  // namespace

std::vector<OldAccount> ListOldAccounts(const std::string& data_folder) {
  const CfgTable settings = ReadCfgTable(platform::FindIgnoringCase(data_folder, kSettings));
  const auto list = settings.find("accounts");
  if (list == settings.end()) return SearchAccounts(data_folder);  // it is damaged: the accounts need not be
  std::vector<OldAccount> accounts;
  if (list->second.empty()) return accounts;
  for (const std::string_view piece : shared::SplitAndTrim(list->second, '|')) {
    OldAccount& account = accounts.emplace_back(ParseAccount(piece));
    std::string path;
    ConvertPath(data_folder, "", account.stored, &path);
    account.folder = FindOldPath(data_folder, path);
  }
  if (std::ranges::any_of(accounts, [](const OldAccount& each) { return !each.folder.empty(); })) return accounts;
  const std::vector<OldAccount> found = SearchAccounts(data_folder);
  return found.empty() ? accounts : found;
}

std::string FindOldDataFolder(const std::string& folder) {
  if (HoldsData(folder)) return folder;
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    const std::string inner = platform::JoinPath(folder, file.name);
    if (file.folder && HoldsData(inner)) return inner;
  }
  return {};
}

OldDataSize MeasureOldData(const std::string& data_folder) {
  OldDataSize size;
  for (const OldAccount& account : ListOldAccounts(data_folder)) {
    if (account.id == 0 || account.folder.empty()) continue;
    ++size.accounts;
    size.bytes += AddSizes(account.folder);
  }
  return size;
}

std::string MakeLastingUid(std::string_view content) {
  std::string uid = platform::crypto::ToHex(platform::crypto::Hash(platform::crypto::HashKind::kSha256, content), true);
  uid.resize(32);
  for (const size_t dash : {8, 13, 18, 23}) uid.insert(dash, "-");
  return uid;
}

}  // namespace migration
