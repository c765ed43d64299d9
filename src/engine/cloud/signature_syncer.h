#pragma once

namespace qx {

// Takes the signatures over that webmail accounts have on their server. UI thread.
class SignatureSyncer {
 public:
  static void SyncOnce();  // once in a run of the client, when the accounts' settings may have come
};

}  // namespace qx
