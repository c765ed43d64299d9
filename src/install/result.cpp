#include "install/result.h"

#include <algorithm>

namespace installer {

int ResultToExitCode(int result) {
  constexpr int kLostReason = 52;  // of earlier versions
  constexpr int kGood[] = {kFirstInstall,        kRepaired,   kUpdated,    kWindowClosed,
                           kUpdatedWhileRunning, kLostReason, kDowngraded, kSameVersionRefused};
  return std::ranges::count(kGood, result) > 0 ? 0 : result;
}

}  // namespace installer
