/*
 * Moves a list of files to another folder in a way that can be broken off at any step. Copy writes
 * a note with both places, links or copies the files, and checks them; then the caller decides
 * which place counts and calls DeleteOld or RollBack. Both delete the files first and the note
 * last, so a note that is still there at a start means unfinished work. SettleBrokenMove reads it
 * then and clears the place that is not in use.
 */
#include "engine/care/moved_folder.h"

#include <algorithm>
#include <ranges>

#include "engine/care/enum_files.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"
#include "shared/ini_file.h"
#include "shared/paths.h"

namespace qx {
namespace {

using platform::JoinPath;

// Names both places as long as files may be in both.
std::string GetNotePath() {
  return JoinPath(shared::GetRootDir(), "relocation.ini");
}

bool WriteNote(const std::string& from, const std::string& to) {
  shared::IniFile note;
  platform::CreateFolder(shared::GetRootDir());
  // Values of an earlier note must not mix with the new ones.
  platform::DeletePath(GetNotePath(), false);
  note.Load(GetNotePath());
  note.SetValue("From", from);
  note.SetValue("To", to);
  return note.Save();
}

// Folders go only when that leaves them empty.
void DeleteFiles(const std::string& folder, const MovedFolder::Files& files) {
  // The list has folders before what they hold, so backwards a folder comes up when its contents
  // are gone: "a/b/c", then "a/b", then "a". A file that isn't in the list keeps its folders
  // alive.
  for (const platform::FileInfo& file : files | std::views::reverse) {
    const std::string path = JoinPath(folder, file.name);
    // A link to a folder is treated like a file, so it doesn't matter whether its target is empty.
    const bool is_folder = file.folder && !file.link;
    if (!is_folder || platform::ListFolder(path).empty()) platform::DeletePath(path, false);
  }
}

void DeleteIfEmpty(const std::string& folder) {
  if (platform::IsFolder(folder) && platform::ListFolder(folder).empty()) platform::DeletePath(folder, false);
}

}  // namespace

MovedFolder::MovedFolder(std::string from, std::string to, Files files)
    : from_(std::move(from)), to_(std::move(to)), files_(std::move(files)) {}

bool MovedFolder::Copy(const std::function<bool(int64_t bytes)>& go_on) {
  // Must be asked before CreateFolder: RollBack removes the target folder only if it was not there
  // before.
  made_target_ = !platform::PathExists(to_);
  // Returns without RollBack, which deletes by name and would take the files that lie there.
  if (!IsFree()) {
    LOG(ERROR) << "Something lies there already: " << to_;
    return false;
  }
  // What could not be listed would stay behind.
  const bool listed = platform::CanListFolder(from_) && std::ranges::all_of(files_, [this](const auto& file) {
                        return !file.folder || file.link || platform::CanListFolder(JoinPath(from_, file.name));
                      });
  // Without a note nothing is copied, since a later start could not tell what a broken copy has
  // left behind.
  if (!listed || !WriteNote(from_, to_)) return false;
  LOG(INFO) << "Start copy " << from_;
  const int64_t begin = platform::TicksMs();
  // On success the note stays, as both places now hold the files; DeleteOld or RollBack removes
  // it.
  if (platform::CreateFolder(to_) && CopyFiles(go_on) && platform::SyncDisk(to_) && IsWhole()) {
    LOG(INFO) << "End copy, cost " << platform::TicksMs() - begin;
    return true;
  }
  RollBack();
  return false;
}

bool MovedFolder::IsFree() const {
  // Names at the top are enough: where "mail" is missing, "mail/1" can't be there either.
  return std::ranges::none_of(files_, [this](const platform::FileInfo& file) {
    return file.name.find('/') == std::string::npos && platform::GetFileInfo(JoinPath(to_, file.name));
  });
}

bool MovedFolder::CopyFiles(const std::function<bool(int64_t bytes)>& go_on) {
  int64_t bytes = 0;
  return std::ranges::all_of(files_, [&](const platform::FileInfo& file) {
    const std::string from = JoinPath(from_, file.name), to = JoinPath(to_, file.name);
    // Hears what was done before this item: files of 10 and 20 bytes give calls with 0 and 10, and
    // the full 30 is not reported. False ends the loop, and Copy then rolls back.
    if (!go_on(bytes)) return false;
    if (file.folder && !file.link) return platform::CreateFolder(to);
    bytes += file.size;
    return platform::LinkOrCopyFile(from, to);
  });
}

bool MovedFolder::IsWhole() const {
  return std::ranges::all_of(files_, [this](const platform::FileInfo& file) {
    const auto from = platform::GetFileInfo(JoinPath(from_, file.name));
    const auto to = platform::GetFileInfo(JoinPath(to_, file.name));
    // A folder has to exist, a file must have the same size as well, and a link must show the same
    // inode in both places. Contents are not compared.
    if (from && to && (file.folder || from->size == to->size) && (!file.link || from->inode == to->inode)) return true;
    LOG(ERROR) << "Not copied whole: " << JoinPath(from_, file.name);
    return false;
  });
}

void MovedFolder::DeleteOld() {
  const int64_t begin = platform::TicksMs();
  DeleteFiles(from_, files_);
  platform::DeletePath(GetNotePath(), false);
  LOG(INFO) << "Delete " << from_ << " Cost " << platform::TicksMs() - begin;
}

void MovedFolder::RollBack() {
  LOG(INFO) << "Rollback: " << to_;
  const int64_t begin = platform::TicksMs();
  DeleteFiles(to_, files_);
  if (made_target_) DeleteIfEmpty(to_);
  platform::DeletePath(GetNotePath(), false);
  LOG(INFO) << "Rollback finish, Cost " << platform::TicksMs() - begin;
}

int64_t SumSizes(const MovedFolder::Files& files) {
  int64_t sum = 0;
  for (const platform::FileInfo& file : files) sum += file.folder ? 0 : file.size;
  return sum;
}

// Works only when exactly one of the two places is in use. If both or neither are, it can't tell
// which one to clear, deletes no data and just drops the note.
void SettleBrokenMove(const std::vector<std::string>& in_use) {
  shared::IniFile note;
  if (!platform::PathExists(GetNotePath()) || !note.Load(GetNotePath())) return;
  const std::string from = note.GetValue("From"), to = note.GetValue("To");
  const auto counts = [&](const std::string& folder) {
    return std::ranges::any_of(in_use, [&](const std::string& used) { return platform::IsSameFile(used, folder); });
  };
  if (!from.empty() && !to.empty() && counts(from) != counts(to)) {
    // With a move from /old to /new and /new in use, used is /new and other is /old. Had the
    // process ended before the switch, it would be the other way round.
    const std::string &used = counts(from) ? from : to, &other = counts(from) ? to : from;
    // Accounts that moved before the rest lie in the place that does not count, and are in use there.
    std::vector<std::string> kept;
    for (const std::string& folder : in_use) kept.push_back(NormalizeRelocationPath(folder));
    const std::string resolved = NormalizeRelocationPath(other);
    // Keeps the folders in use that lie within the place to be cleared, for example /old/account
    // when /old no longer counts; files inside them are taken off the list below.
    std::erase_if(kept, [&](const std::string& folder) { return !platform::IsInside(folder, resolved); });
    MovedFolder::Files files = platform::ListFolder(other, true);
    // Only what is at the other place, too: nothing else can have come from the move.
    std::erase_if(files, [&](const platform::FileInfo& file) {
      const std::string path = JoinPath(resolved, file.name);
      return !platform::GetFileInfo(JoinPath(used, file.name)) ||
             std::ranges::any_of(kept, [&](const std::string& folder) { return platform::IsInside(path, folder); });
    });
    LOG(INFO) << "A move was broken off. Counts: " << used << ", deleted: " << files.size() << " in " << other;
    DeleteFiles(other, files);
    DeleteIfEmpty(other);
  }
  platform::DeletePath(GetNotePath(), false);
}

}  // namespace qx
