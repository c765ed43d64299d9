#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/base/task.h"
#include "platform/base/weak.h"
#include "platform/crypto/public_key.h"

namespace xqp {

// The two public keys of the channel, from the services' settings: the session key of each connection is sealed with
// one, the other vouches for a new one that a server hands out. That is kept for later starts. QX_MAIL.
class KeyStore {
 public:
  using KeyPtr = std::shared_ptr<const platform::crypto::RsaPublicKey>;

  void Load(platform::Task done);  // later, on this thread
  void SetKeys(KeyPtr update_key, KeyPtr session_key);
  const KeyPtr& session_key() const { return session_key_; }  // null: no connection can be made

  // A server has a new key: `sealed` by the update key. False: it is not genuine.
  bool Update(std::string_view sealed);

 private:
  KeyPtr update_key_, session_key_;
  platform::WeakBinder weak_;
};

// By which a server knows the key: 16 bytes.
std::string GetKeyName(const platform::crypto::RsaPublicKey& key);

}  // namespace xqp
