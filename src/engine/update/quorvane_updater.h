#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "engine/update/installation.h"
#include "engine/update/update_downloader.h"
#include "platform/base/exit_manager.h"
#include "platform/base/observer_list.h"
#include "platform/base/weak.h"

// How a new version comes: schedule_update.h asks every hour, the update window when the user does. The maker's server
// has a signed list of packages; the one that is meant for this client is downloaded, checked and run, which installs
// it beside the version that runs. It is used from the next start on.

namespace updater {

// False: this client was not installed, or its build names no place or key of the maker. Then nothing is asked or
// offered. UI thread.
bool IsUpdatable();

// One check at a time, from the question to the installed version. UI thread.
class QuorvaneUpdater {
 public:
  enum State {
    kIdle = 0,
    kRequested = 1,
    kFetchingConfig = 2,
    kConfigReceived = 3,
    kAskingLocation = 4,
    kAvailable = 5,
    kNoUpdate = 6,
    kWaitingForUser = 7,
    kLookingForInstaller = 8,
    kDownloading = 9,
    kInstallerReady = 10,
    kInstalling = 11,
    kInstalled = 12
  };
  enum Error {
    kNoError = 0,
    kNotDownloaded = 1,
    kNotUsable = 2,  // the list, or the installer: nobody trustworthy has made it
    kWrongDigest = 3,
    kNotMeantForUs = 4,
    kOnlyIncremental = 5,  // and the last one of these has failed
    kNotInstalled = 6
  };
  struct ProductInfo {
    std::string introduction, version;
  };

  // Hears in tasks, on the thread that added it: the updater may be further by then.
  class Observer {
   public:
    virtual void OnStateChanged(int state, int error) = 0;
    virtual void OnProductInfo(const ProductInfo& info) {}
    virtual void OnDownloadProgress(int percent) {}

   protected:
    ~Observer() = default;
  };

  static QuorvaneUpdater* GetInstance() { return platform::Lazy<QuorvaneUpdater>::Get(); }
  void AddObserver(Observer* observer) { observers_.Add(observer); }
  void RemoveObserver(Observer* observer) { observers_.Remove(observer); }

  bool CheckForUpdate(bool manual);  // false: one is under way
  void StartUpdate();                // the user wants what was offered
  void Reset();                      // he does not

  State GetState() const { return state_; }
  std::string GetVersion() const { return package_ ? package_->version : ""; }  // of what was found
  const ProductInfo& GetProductInfo() const { return info_; }                   // of what was found last
  bool IsInstalled() const { return installed_; }                               // a newer one, which waits for a start
  bool IsManual() const { return manual_; }                                     // the update window follows it
  void SetManual(bool manual) { manual_ = manual; }

 private:
  friend class platform::Lazy<QuorvaneUpdater>;
  QuorvaneUpdater();

  // The steps, in the order in which they run.
  void DidFetchConfig(const std::string& text, bool success);
  void DidQueryIpCity(const std::string& text);
  void Offer();
  void Prepare();
  void DidLookForInstaller(PackageState found);
  void Download();
  void OnProgress(int64_t received, int64_t total);
  void DidDownload(const std::string& file);
  void DidCheckInstaller(PackageState state);
  void UseInstaller();
  void Install();
  void DidInstall(bool installed);

  void Enter(State state);  // and tells
  void Fail(Error error);   // tells, and ends the check
  void EndWithoutUpdate();
  void End();
  std::string GetInstallerPath() const;

  State state_ = kIdle;
  UpdateDownloader downloader_;
  std::optional<Package> package_;
  bool is_incremental_ = false;
  ProductInfo info_;
  bool installed_ = false, manual_ = false;
  bool agreed_ = false;  // to an offer that no window follows
  int last_percent_ = 0;
  platform::SharedObserverList<Observer> observers_;
  platform::WeakBinder weak_;
};

}  // namespace updater
