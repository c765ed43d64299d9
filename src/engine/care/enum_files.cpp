/*
 * Copies a folder to its new place, records that place, and then deletes the old files or takes
 * the copy back. An account's move is a chain of tasks: a worker copies, QX_DB records the path, a
 * worker cleans up. The rest of the data folder moves within a single worker task, and its path
 * goes into profile.ini. The order of copying, recording and deleting must stay, so that the
 * recorded path leads to a whole folder. The tasks carry their own copies of the paths and share
 * the cancel flag, so they can outlive the EnumFiles that began them.
 */
#include "engine/care/enum_files.h"

#include <algorithm>
#include <filesystem>

#include "engine/care/moved_folder.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "platform/files/file_lock.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"
#include "shared/ini_file.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "storage/account/account_files.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/relocation_storage.h"

namespace qx {
namespace {

using Cancelled = std::shared_ptr<std::atomic<bool>>;

// Of the data folder, what belongs to no account. The client that runs holds the lock; the next one makes another.
MovedFolder::Files ListAppFiles(const std::string& folder, const std::vector<std::string>& accounts) {
  MovedFolder::Files files = platform::ListFolder(folder, true);
  std::erase_if(files, [&](const platform::FileInfo& file) {
    const std::string path = platform::JoinPath(folder, file.name);
    return file.name == "lock" ||
           std::ranges::any_of(accounts, [&](const std::string& account) { return platform::IsInside(path, account); });
  });
  return files;
}

// QX_DB. The commit has to be on the disk before the old folder goes.
bool UpdateAccountPath(int64_t account, const std::string& folder, const std::string& root) {
  auto* const storage = storage::RelocationStorage::GetInstance();
  // With false the caller rolls the copy back, and the old path stays in force.
  if (!storage->account_meta_provider() || !storage->account_meta_provider()->UpdateDataPath(account, folder)) {
    LOG(ERROR) << "UpdateAccountPath: unknown account=" << account;
    return false;
  }
  // The root is the folder around the account's own: for an account at /new/17 it is /new.
  storage->app_config_provider()->SetDataPath(root);
  platform::SyncDisk(shared::GetPath(shared::paths::DIR_DATA));
  return true;
}

bool UpdateProfile(const std::string& folder) {
  const std::string path = shared::GetPath(shared::paths::FILE_PROFILE_INI);
  shared::IniFile profile;
  // A profile that does not exist is no obstacle and gets written below. One that exists but
  // cannot be loaded stops the move before anything is saved over it.
  if (!profile.Load(path)) {
    LOG(INFO) << "Failed to open [profile.ini].";
    if (platform::PathExists(path)) return false;  // it may hold other settings
  }
  profile.SetValue("DataPath", folder);
  if (!profile.Save()) return false;
  platform::SyncDisk(path);  // before the old folder goes
  return true;
}

bool IsPossible(const std::string& source, const std::string& target) {
  if (!platform::IsFolder(source)) {
    LOG(ERROR) << "Directory not exist: " << source;
    return false;
  }
  // Both are written into files of lines.
  if ((source + target).find_first_of("\r\n") != std::string::npos) {
    LOG(ERROR) << "A path with a line break: " << source << " to " << target;
    return false;
  }
  // Both sides are resolved first, so a link that leads back into the source is noticed too. From
  // /data to /data/new is refused, from /data to /new is not.
  if (!platform::IsInside(NormalizeRelocationPath(target), NormalizeRelocationPath(source))) return true;
  LOG(ERROR) << "It would move into itself: " << source << " to " << target;
  return false;
}

// Tells not every file, but often enough for a bar that moves.
std::function<bool(int64_t)> MakeReporter(const Cancelled& cancelled, const EnumFiles::Progress& progress) {
  // The time of the last report lives in the function object itself, hence mutable. Calls at 1000,
  // 1030 and 1050 ms report the first and the third; the count of the second is dropped.
  return [cancelled, progress, last = int64_t{0}](int64_t bytes) mutable {
    constexpr int64_t kEveryMs = 50;
    if (const int64_t now = platform::TicksMs(); now - last >= kEveryMs) {
      last = now;
      shared::PostTaskToMain([progress, bytes] { progress(bytes); });
    }
    // Answered at each call, also when no report is due, so that a cancel does not wait for the
    // next report. False asks the copying to stop.
    return !*cancelled;
  };
}

// The move of one account. It goes on to its end, or back to its beginning, whoever still waits for it.
class AccountMove : public std::enable_shared_from_this<AccountMove> {
 public:
  // The target keeps the folder's name: /old/17 with the destination /new gives /new/17.
  AccountMove(int64_t account, const std::string& source, const std::string& destination, EnumFiles::Finish finish)
      : account_(account),
        source_(source),
        destination_(destination),
        target_(platform::JoinPath(destination, platform::NameOf(source))),
        finish_(std::move(finish)) {}

  void Start(const Cancelled& cancelled, const EnumFiles::Progress& progress) {
    // self keeps the object, with its lock and its list of files, alive from step to step.
    const auto copy = [self = shared_from_this(), report = MakeReporter(cancelled, progress)] {
      if (!IsPossible(self->source_, self->target_)) return false;
      // Just this one result refuses the move; with any other it goes on.
      if (self->lock_.TakeFolder(self->source_) == platform::FileLock::kHeldByOther) {
        LOG(ERROR) << "Another client uses " << self->source_;
        return false;
      }
      // Set after the checks, so it is still empty when one of them refuses. End dereferences it
      // and therefore may run only after a copy that succeeded.
      self->folder_.emplace(self->source_, self->target_, storage::ListAccountFiles(self->source_));
      return self->folder_->Copy(report);
    };
    // A cancel that came too late for the copying is caught here, while the copy can still be
    // taken back. Once Switch has begun, the flag is not asked again.
    const auto reply = [self = shared_from_this(), cancelled](bool copied) {
      if (!copied) return self->finish_(false);
      *cancelled ? self->End(false) : self->Switch();
    };
    if (!platform::WorkerPool::PostForResult(copy, reply)) finish_(false);
  }

 private:
  void Switch() {
    const auto update = [self = shared_from_this()] {
      return UpdateAccountPath(self->account_, self->target_, self->destination_);
    };
    const auto reply = [self = shared_from_this()](bool updated) { self->End(updated); };
    // Without the task nothing was recorded, so the copy has to go.
    if (!shared::PostTaskForResult(shared::QX_DB, update, reply)) End(false);
  }

  void End(bool moved) {
    const auto clean = [self = shared_from_this(), moved] {
      moved ? self->folder_->DeleteOld() : self->folder_->RollBack();
      // Its temporary files. Should anything else be left, then it has not come along.
      const bool empty = moved && storage::ListAccountFiles(self->source_).empty();
      if (empty) storage::DeleteAccountFiles(self->source_, {self->target_});
      return moved;
    };
    // The answer is `moved`, whatever came of the deleting, because the new path is already in
    // force by then.
    platform::WorkerPool::PostForResult(clean, finish_);
  }

  const int64_t account_;
  const std::string source_, destination_, target_;
  const EnumFiles::Finish finish_;
  std::optional<MovedFolder> folder_;
  platform::FileLock lock_;
};

bool MoveRest(const std::string& source, const std::string& destination, const std::vector<std::string>& accounts,
              const std::function<bool(int64_t)>& report) {
  if (!IsPossible(source, destination)) return false;
  MovedFolder folder(source, destination, ListAppFiles(source, accounts));
  if (!folder.Copy(report)) return false;
  // This is the turning point: before it a failure leaves the old folder in use, after it the old
  // files may go.
  const bool switched = UpdateProfile(destination);
  switched ? folder.DeleteOld() : folder.RollBack();
  if (switched) platform::DeletePath(platform::JoinPath(source, "lock"), false);  // nobody looks there any more
  return switched;
}

}  // namespace

std::string NormalizeRelocationPath(const std::string& path) {
  std::error_code error;
  // The part of the path that exists is resolved through its links and the remainder is appended,
  // so a target that has yet to be made works too. On an error the path is just cleaned as it was
  // given.
  const std::string resolved = std::filesystem::weakly_canonical(path, error).string();
  return platform::CleanPath(error ? path : resolved);
}

// Has to be called before measuring or moving, since those copy the values into their tasks when
// they start.
void EnumFiles::SetPaths(int64_t account, const std::string& source, const std::string& destination,
                         const std::vector<std::string>& accounts) {
  account_ = account;
  source_ = source;
  destination_ = destination;
  accounts_ = accounts;
}

void EnumFiles::CalcSize(std::function<void(int64_t bytes)> done) {
  const auto measure = [account = account_, source = source_, accounts = accounts_, cancelled = cancelled_] {
    if (!platform::IsFolder(source)) {
      LOG(ERROR) << "Directory not exist: " << source;
      return int64_t{-1};
    }
    const int64_t size =
        SumSizes(account == kAppData ? ListAppFiles(source, accounts) : storage::ListAccountFiles(source));
    // A cancel does not shorten the measuring; it turns the finished result into -1.
    return *cancelled ? -1 : size;
  };
  platform::WorkerPool::PostForResult(measure, weak_.Bind(std::move(done)));
}

void EnumFiles::MoveAccountData(const Progress& progress, const Finish& finish) {
  // The move is owned by its own tasks, not by this object. Both callbacks are bound weakly, so
  // they fall silent when the object goes while the move itself still comes to its end.
  std::make_shared<AccountMove>(account_, source_, destination_, weak_.Bind(finish))
      ->Start(cancelled_, weak_.Bind(progress));
}

void EnumFiles::MoveAppData(const Progress& progress, const Finish& finish) {
  // A cancel reaches this move through the reporter alone, so it counts while files are being
  // copied.
  const auto move = [source = source_, destination = destination_, accounts = accounts_,
                     report = MakeReporter(cancelled_, weak_.Bind(progress))] {
    return MoveRest(source, destination, accounts, report);
  };
  platform::WorkerPool::PostForResult(move, weak_.Bind(finish));
}

// The flag is shared with the running tasks and is not set back, so a cancelled object cannot be
// used for another piece of work.
void EnumFiles::Cancel() {
  *cancelled_ = true;
}

}  // namespace qx
