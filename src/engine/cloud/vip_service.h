#pragma once

namespace qx {

// Which memberships the cloud account has, and what they allow. The answers are settings. UI thread.
class VipService {
 public:
  static void Refresh();  // nothing without a cloud login
  static void Reset();    // after a logout
};

}  // namespace qx
