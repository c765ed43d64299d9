#include "install/backup_folder.h"
#include "install/install_util.h"
#include "install/work_item.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"
#include "platform/files/replace.h"

namespace installer {
namespace {

bool IsThere(const std::string& path) {
  return platform::GetFileInfo(path).has_value();  // a link that leads nowhere, too
}

class CopyTreeWorkItem final : public WorkItem {
 public:
  CopyTreeWorkItem(std::string source, std::string destination, std::string temp_folder, CopyMode mode,
                   std::string alternative)
      : source_(std::move(source)),
        destination_(std::move(destination)),
        temp_folder_(std::move(temp_folder)),
        alternative_(std::move(alternative)),
        mode_(mode) {}

  bool Do() override {
    if (!platform::PathExists(source_)) {
      LOG(ERROR) << source_ << " does not exist";
      return false;
    }
    if (IsThere(destination_)) {
      const bool files = !platform::IsFolder(source_) && !platform::IsFolder(destination_);
      if (mode_ == kIfNotPresent) return true;
      if (mode_ == kIfDifferent && files && InstallUtil::IsSameTree(source_, destination_)) {
        VLOG(1) << "Source file " << source_ << " and destination file " << destination_
                << " are exactly same. Returning true.";
        return true;
      }
      if (mode_ == kNewNameIfInUse && files && platform::IsRunningProgram(destination_)) return CopyToAlternative();
      if (!BackUp(files)) return false;
    }
    copied_ = platform::CopyPath(source_, destination_) &&
              (platform::IsFolder(destination_) || platform::SetReadOnly(destination_, false));
    if (!copied_) LOG(ERROR) << "failed copy " << source_ << " to " << destination_;
    return copied_;
  }

  void Rollback() override {
    if (backed_up_) {
      const std::string old = backup_.PathFor(destination_);
      // A file takes the place of another one at once.
      if (platform::IsFolder(old) || platform::IsFolder(destination_)) platform::DeletePath(destination_, true);
      if (!platform::MovePath(old, destination_)) {
        LOG(ERROR) << "failed move " << old << " to " << destination_;
        backup_.Keep();
      }
    } else if (copied_) {
      platform::DeletePath(destination_, true);
    }
    if (copied_to_alternative_) platform::DeletePath(alternative_, true);
  }

 private:
  bool CopyToAlternative() {
    copied_to_alternative_ =
        !alternative_.empty() && !IsThere(alternative_) && platform::CopyPath(source_, alternative_);
    if (!copied_to_alternative_) LOG(ERROR) << "failed to copy " << source_ << " to " << alternative_;
    return copied_to_alternative_;
  }
  // A file stays in its place as well, until the new one takes it.
  bool BackUp(bool file) {
    if (!backup_.Create(temp_folder_)) return false;
    const std::string backup = backup_.PathFor(destination_);
    backed_up_ = file ? platform::LinkOrCopyFile(destination_, backup) : platform::MovePath(destination_, backup);
    if (!backed_up_) LOG(ERROR) << "failed moving " << destination_ << " to " << backup;
    return backed_up_;
  }

  const std::string source_, destination_, temp_folder_, alternative_;
  const CopyMode mode_;
  BackupFolder backup_;
  bool backed_up_ = false, copied_ = false, copied_to_alternative_ = false;
};

class MoveTreeWorkItem final : public WorkItem {
 public:
  MoveTreeWorkItem(std::string source, std::string destination, std::string temp_folder, DuplicateMode mode)
      : source_(std::move(source)),
        destination_(std::move(destination)),
        temp_folder_(std::move(temp_folder)),
        mode_(mode) {}

  bool Do() override {
    if (!platform::PathExists(source_)) {
      LOG(ERROR) << source_ << " does not exist";
      return false;
    }
    if (!IsThere(destination_)) {
      moved_ = platform::MovePath(source_, destination_);
    } else {
      if (!backup_.Create(temp_folder_)) return false;
      if (mode_ == kCheckDuplicate && InstallUtil::IsSameTree(source_, destination_)) {
        source_in_backup_ = platform::MovePath(source_, backup_.PathFor(destination_));
        if (source_in_backup_) return true;
      }
      moved_ = platform::ReplacePath(source_, destination_, backup_.PathFor(destination_));
    }
    if (!moved_) LOG(ERROR) << "failed move " << source_ << " to " << destination_;
    return moved_;
  }

  void Rollback() override {
    const std::string backup = backup_.PathFor(destination_);
    bool done = true;
    if (source_in_backup_) {
      done = platform::MovePath(backup, source_);
    } else if (moved_ && backup_.Holds(destination_)) {
      done = platform::ReplacePath(backup, destination_, source_);
    } else if (moved_) {
      done = platform::MovePath(destination_, source_);
    } else if (backup_.Holds(destination_) && !IsThere(destination_)) {
      done = platform::MovePath(backup, destination_);
    }
    if (done) return;
    LOG(ERROR) << "Can not move " << destination_ << " to " << source_;
    if (backup_.Holds(destination_)) backup_.Keep();
  }

 private:
  const std::string source_, destination_, temp_folder_;
  const DuplicateMode mode_;
  BackupFolder backup_;
  bool moved_ = false, source_in_backup_ = false;
};

class DeleteTreeWorkItem final : public WorkItem {
 public:
  DeleteTreeWorkItem(std::string root, std::string temp_folder, std::vector<std::string> key_files)
      : temp_folder_(std::move(temp_folder)), key_files_(std::move(key_files)), root_(std::move(root)) {}

  bool Do() override {
    if (std::ranges::any_of(key_files_, platform::IsRunningProgram)) {
      LOG(ERROR) << "Could not exclusively hold all key files.";
      return false;
    }
    std::vector<std::string> paths = key_files_;
    if (!root_.empty()) paths.push_back(root_);
    for (const std::string& path : paths) {
      if (IsThere(path) && !Delete(path)) {
        LOG(ERROR) << "can not delete " << path;
        return false;
      }
    }
    return true;
  }

  void Rollback() override {
    for (const auto& [path, backup] : backups_) {
      if (!backup->Holds(path) || platform::MovePath(backup->PathFor(path), path)) continue;
      LOG(WARNING) << "Rollback: Failed to move backup file back in place: " << backup->PathFor(path) << " to " << path;
      backup->Keep();
    }
  }

 private:
  bool Delete(const std::string& path) {
    auto backup = std::make_unique<BackupFolder>();
    if (!backup->Create(temp_folder_) || !platform::MovePath(path, backup->PathFor(path))) return false;
    backups_.emplace_back(path, std::move(backup));
    return true;
  }

  const std::string temp_folder_;
  const std::vector<std::string> key_files_;
  const std::string root_;
  std::vector<std::pair<std::string, std::unique_ptr<BackupFolder>>> backups_;
};

class CreateDirWorkItem final : public WorkItem {
 public:
  explicit CreateDirWorkItem(std::string path) : path_(std::move(path)) {}

  bool Do() override {
    for (std::string folder = path_; !folder.empty() && !platform::PathExists(folder);) {
      created_.push_back(folder);
      const std::string parent = platform::FolderOf(folder);
      folder = parent == folder ? "" : parent;
    }
    const bool done = platform::CreateFolder(path_);
    VLOG(1) << "creating directory " << path_ << ": " << done;
    return done;
  }

  void Rollback() override {
    for (const std::string& folder : created_) {
      if (!platform::PathExists(folder)) continue;
      if (!platform::ListFolder(folder).empty() || !platform::DeletePath(folder, false)) break;
    }
  }

 private:
  const std::string path_;
  std::vector<std::string> created_;  // the deepest first
};

}  // namespace

WorkItem::Pointer WorkItem::CreateCopyTree(const std::string& source, const std::string& destination,
                                           const std::string& temp_folder, CopyMode mode,
                                           const std::string& alternative) {
  return std::make_unique<CopyTreeWorkItem>(source, destination, temp_folder, mode, alternative);
}

WorkItem::Pointer WorkItem::CreateMoveTree(const std::string& source, const std::string& destination,
                                           const std::string& temp_folder, DuplicateMode mode) {
  return std::make_unique<MoveTreeWorkItem>(source, destination, temp_folder, mode);
}

WorkItem::Pointer WorkItem::CreateDeleteTree(const std::string& root, const std::string& temp_folder,
                                             const std::vector<std::string>& key_files) {
  return std::make_unique<DeleteTreeWorkItem>(root, temp_folder, key_files);
}

WorkItem::Pointer WorkItem::CreateCreateDir(const std::string& path) {
  return std::make_unique<CreateDirWorkItem>(path);
}

}  // namespace installer
