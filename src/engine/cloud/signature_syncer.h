#pragma once

namespace qx {

// Takes the signatures over that webmail accounts have on their server. UI thread.
class SignatureSyncer {
 public:
  static void SyncOnce();  // once for each account, as soon as its settings have come
};

}  // namespace qx
