#include "install/install.h"

#include "install/app_distribution.h"
#include "install/delete_later.h"
#include "install/desktop_steps.h"
#include "install/install_util.h"
#include "install/installed_files.h"
#include "install/installer_state.h"
#include "install/lzma_util.h"
#include "install/result.h"
#include "install/setup_notifier.h"
#include "install/work_item.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"
#include "shared/disk_util.h"

namespace installer {
namespace {

using platform::JoinPath;
constexpr platform::RegistryRoot kRoot = platform::RegistryRoot::kLocalMachine;
constexpr char kArchiveName[] = "quorvane.7z", kPackedName[] = "quorvane.packed.7z";

struct Outcome {
  int result = 0;  // 0: go on
  MessageId message = kNoMessage;
};

class Installation {
 public:
  Installation(const InstallerState& state, const std::string& setup, const platform::CommandLine& line,
               const MasterPreferences& preferences)
      : state_(state), setup_(setup), line_(line), preferences_(preferences), current_(state.InstalledVersion()) {}

  int Run() {
    Outcome outcome = Unpack();
    if (outcome.result != 0) {
      state_.StoreInstallerResult(outcome.result, outcome.message);
      return outcome.result;
    }
    if (!DeleteAfterRebootHelper::DropPendingDeletions(state_.target_path())) {
      LOG(ERROR) << "Error accessing pending moves value.";  // a version that is in use is spared
    }
    const int result = InstallOrUpdate();
    state_.StoreInstallerResult(result, kNoMessage);
    if (ResultToExitCode(result) == 0) {
      TellDesktop({.state = state_, .preferences = preferences_, .line = line_, .version = version_, .result = result});
      TidyUp();
    }
    return result;
  }

 private:
  // The archive lies in `archive_` and the files in `source_` afterwards.
  Outcome Unpack() {
    const std::string parent = platform::FolderOf(state_.target_path());
    if (!temp_.Initialize(parent, "Temp")) return {kNoTemporaryFolder, kMessageNoTemporaryFolder};
    first_folder_ = temp_.first_folder();
    if (first_folder_.empty()) first_folder_ = InstallUtil::FindMissingFolder(state_.target_path());
    const std::string unpacked = platform::CreateTemporaryFolder(temp_.path(), "source");
    if (unpacked.empty()) return {kNoTemporaryFolder, kMessageNoTemporaryFolder};
    SetupNotifier::GetInstance()->NotifyProgress(20);

    const std::string checksums = GetArchiveChecksums();
    if (Outcome outcome = Uncompress(unpacked, checksums); outcome.result != 0) return outcome;
    SetupNotifier::GetInstance()->NotifyProgress(40);
    if (archive_.empty()) {
      LOG(ERROR) << "Cannot install without an archive.";
      return {kNoArchive, kMessageBadArchive};
    }
    LzmaUtil util;
    if (util.OpenArchive(archive_, checksums) != 0 || util.Extract(unpacked) != 0) {
      return {kUnpackFailed, kMessageUncompressFailed};
    }
    SetupNotifier::GetInstance()->NotifyProgress(50);

    source_ = JoinPath(unpacked, "Quorvane-Bin");
    for (const platform::FileInfo& entry : platform::ListFolder(source_)) {
      const auto version = Version::Parse(entry.name);
      if (entry.folder && version && *version > version_) version_ = *version;
    }
    if (version_ == Version()) {
      LOG(ERROR) << "Did not find any valid version in installer.";
      return {kNoArchive, kMessageBadArchive};
    }
    VLOG(1) << "version to install: " << version_.ToString();
    return {};
  }

  Outcome Uncompress(const std::string& folder, const std::string& checksums) {
    const std::string own = platform::FolderOf(setup_), named = line_.Value("install-archive");
    archive_ = line_.Value("uncompressed-archive");
    if (!archive_.empty()) return {};
    // What merely lies beside us is taken when we know it.
    const std::string packed = !named.empty() ? named : checksums.empty() ? "" : JoinPath(own, kPackedName);
    if (packed.empty() || !platform::PathExists(packed)) {
      if (!named.empty()) LOG(ERROR) << "install-archive=" << named << " not found.";
      const std::string archive = JoinPath(own, kArchiveName);
      if (!checksums.empty() && platform::PathExists(archive)) archive_ = archive;
      return {};
    }
    VLOG(1) << "Installing from compressed archive " << packed;
    LzmaUtil util;
    if (util.OpenArchive(packed, checksums) != 0 || util.Extract(folder) != 0) {
      return {kUncompressFailed, kMessageUncompressFailed};
    }
    archive_ = JoinPath(folder, kArchiveName);
    return platform::PathExists(archive_) ? Outcome() : Outcome{kNoOutcome, kNoMessage};
  }

  int InstallOrUpdate() {
    const bool same = current_ == version_, runs = platform::IsRunningProgram(state_.launcher());
    WorkItemList list;
    list.AddWorkItem(WorkItem::CreateCallback([=](WorkItem::CallbackPhase) { return !(same && runs); }))
        ->set_log_message("the same version runs");
    list.AddWorkItem(WorkItem::CreateCallback(
                         [this](WorkItem::CallbackPhase phase) { return phase != WorkItem::kDo || AddSetup(); }))
        ->set_log_message("copy setup");
    AddFiles(&list);
    // Last, and all at once: a disk that is full by then would not let the old values back.
    WorkItemList registry;
    AddUninstallRegistration(&registry);
    AddVersionValues(&registry, runs);
    list.AddWorkItem(WorkItem::CreateCallback([&](WorkItem::CallbackPhase phase) {
          return phase != WorkItem::kDo ||
                 platform::Registry::GetInstance()->ChangeTogether([&] { return registry.Do(); });
        }))
        ->set_log_message("registry");
    if (!list.Do()) {
      const int result = same && runs ? kSameVersionRuns : kInstallFailed;
      LOG(ERROR) << "Install failed, rolling back... result: " << result;
      list.Rollback();
      LOG(ERROR) << "Rollback complete. ";
      return result;
    }
    SetupNotifier::GetInstance()->NotifyProgress(80);
    if (!current_) return kFirstInstall;
    if (same) return kRepaired;
    if (platform::PathExists(state_.PathOf(kNewLauncher))) return kUpdatedWhileRunning;
    return version_ > *current_ ? kUpdated : kDowngraded;
  }

  // Into the folder of the version, before that goes to its place.
  bool AddSetup() {
    const std::string folder = JoinPath(source_, version_.ToString()), installer = JoinPath(folder, "Installer");
    if (!platform::CreateFolder(installer)) return false;
    for (const platform::FileInfo& file : platform::ListFolder(platform::FolderOf(setup_))) {
      // The program, and what else bears its name: "setup.zip".
      if (file.folder || (file.name != platform::NameOf(setup_) && !file.name.starts_with("setup."))) continue;
      const std::string name = file.name == platform::NameOf(setup_) ? "setup" : file.name;
      if (!platform::CopyPath(JoinPath(platform::FolderOf(setup_), file.name), JoinPath(installer, name))) return false;
    }
    const std::string archive = JoinPath(installer, kArchiveName);
    const bool ours = platform::IsInside(archive_, temp_.path());
    return (ours ? platform::MovePath(archive_, archive) : platform::LinkOrCopyFile(archive_, archive)) &&
           WriteListOfFiles(folder) && KeepUsersFiles(state_.PathOf(version_.ToString()), folder);
  }

  void AddFiles(WorkItemList* list) {
    const std::string folder = version_.ToString(), launcher = AppDistribution::GetProgramFileName();
    list->AddWorkItem(WorkItem::CreateCreateDir(state_.target_path()));
    list->AddWorkItem(WorkItem::CreateDeleteTree(state_.PathOf(kNewLauncher), temp_.path()));
    list->AddWorkItem(WorkItem::CreateMoveTree(JoinPath(source_, folder), state_.PathOf(folder), temp_.path(),
                                               WorkItem::kCheckDuplicate));
    // The launcher must not come to the disk before what it starts.
    if (current_) {
      list->AddWorkItem(WorkItem::CreateCallback([this](WorkItem::CallbackPhase phase) {
        return phase != WorkItem::kDo || platform::SyncDisk(state_.target_path());
      }));
    }
    list->AddWorkItem(WorkItem::CreateCopyTree(JoinPath(source_, launcher), state_.launcher(), temp_.path(),
                                               WorkItem::kNewNameIfInUse, state_.PathOf(kNewLauncher)));
  }

  void AddUninstallRegistration(WorkItemList* list) {
    const std::string setup = JoinPath(state_.SetupFolder(version_), "setup");
    platform::CommandLine line(setup);
    for (const char* name : {"uninstall", "verbose-logging", "system-level"}) line.Append(name);
    std::string arguments;
    for (const std::string& word : line.words()) arguments += (arguments.empty() ? "" : " ") + word;

    std::string key = AppDistribution::GetClientStateKey();
    const auto set = [&](const char* name, const auto& value, bool overwrite = true) {
      list->AddWorkItem(WorkItem::CreateSetRegValue(kRoot, key, name, value, overwrite));
    };
    list->AddWorkItem(WorkItem::CreateCreateRegKey(kRoot, key));
    set("UninstallString", setup);
    set("UninstallArguments", arguments);
    key = AppDistribution::GetUninstallKey();
    list->AddWorkItem(WorkItem::CreateCreateRegKey(kRoot, key));
    set("DisplayName", AppDistribution::GetVisibleName());
    set("UninstallString", line.ToString());
    set("InstallLocation", state_.target_path());
    set("DisplayIcon", state_.launcher() + ",0");
    set("NoModify", uint32_t{1});
    set("NoRepair", uint32_t{1});
    set("Publisher", AppDistribution::GetMakerCompanyName());
    set("Version", version_.ToString());
    set("DisplayVersion", version_.ToString());
    if (version_.parts().size() == 4) {
      set("VersionMajor", version_.parts()[2]);
      set("VersionMinor", version_.parts()[3]);
    }
    set("InstallDate", InstallUtil::TodayAsText(), false);
  }

  void AddVersionValues(WorkItemList* list, bool runs) {
    const std::string key = AppDistribution::GetClientsKey();
    const auto set = [&](const char* name, const std::string& value, bool overwrite = true) {
      list->AddWorkItem(WorkItem::CreateSetRegValue(kRoot, key, name, value, overwrite));
    };
    list->AddWorkItem(WorkItem::CreateCreateRegKey(kRoot, key));
    set(kFirstFolderValue, first_folder_, state_.installed().app_path != state_.target_path());
    set("AppPath", state_.target_path());
    set("name", AppDistribution::GetVisibleName());
    if (runs && current_) {
      set("old_version", current_->ToString());
    } else {
      list->AddWorkItem(WorkItem::CreateDeleteRegValue(kRoot, key, "old_version"));
    }
    set("version", version_.ToString());
  }

  // What nobody needs any more, once nothing can go wrong.
  void TidyUp() {
    platform::DeletePath(state_.PathOf(kOldLauncher), false);
    for (const platform::FileInfo& file : platform::ListFolder(state_.target_path())) {
      if (file.name.starts_with(".copy-")) platform::DeletePath(state_.PathOf(file.name), true);
    }
    if (current_ && *current_ != version_) {
      platform::DeletePath(JoinPath(state_.SetupFolder(*current_), kArchiveName), false);
      DeleteAfterRebootHelper::ScheduleForDeletion(state_.PathOf(current_->ToString()));  // it may still run
    }
    state_.DeleteOldVersionDirectory(version_, current_);
    DeleteWebDirAndStartupFile();
  }

  const InstallerState& state_;
  const std::string setup_;
  const platform::CommandLine& line_;
  const MasterPreferences& preferences_;
  const std::optional<Version> current_;
  SelfCleaningTempDir temp_;
  std::string first_folder_;  // that is made for us
  std::string archive_, source_;
  Version version_;
};

}  // namespace

int InstallProducts(const InstallerState& state, const std::string& setup, const platform::CommandLine& line,
                    const MasterPreferences& preferences) {
  VLOG(1) << "Installing to " << state.target_path();
  if (state.target_path().empty()) return kSystemCallFailed;
  return Installation(state, setup, line, preferences).Run();
}

}  // namespace installer
