#pragma once

namespace qx {

// Brings everything home that an account has on its server, in the background. Base of the queues of each protocol,
// which get the mailboxes and tell the end once, with an error when the account cannot log in. Destroying it stops it,
// and nobody is told. UI thread.
class BringHomeQueue {
 public:
  virtual ~BringHomeQueue() = default;
  virtual void Run() = 0;  // once
};

}  // namespace qx
