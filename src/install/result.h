#pragma once

namespace installer {

// What a run of setup came to. The updater knows these numbers.
enum Result {
  kHandOverFailed = -1,
  kFirstInstall = 0,
  kRepaired = 1,  // the same version once more
  kUpdated = 2,
  kWindowClosed = 4,
  kInstallFailed = 7,  // and taken back
  kSystemCallFailed = 10,
  kNoTemporaryFolder = 11,
  kUncompressFailed = 12,
  kNoArchive = 13,  // or none that is ours, or no version in it
  kNoRights = 14,
  kNotInstalled = 15,
  kUninstalled = 19,
  kUninstallFailed = 20,
  kNoOutcome = 22,
  kUpdatedWhileRunning = 30,  // the new launcher waits for the end of the old one
  kSameVersionRuns = 31,
  kUnpackFailed = 57,
  kOtherInstallerRuns = 58,
  kUninstalledButData = 59,
  kDowngraded = 60,
  kNewerVersionStays = 61,  // the user left it at that
  kClientNotStarted = 62,
  kSameVersionRefused = 63  // to a silent run
};

int ResultToExitCode(int result);  // 0: it went well

}  // namespace installer
