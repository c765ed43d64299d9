#pragma once

// Whoever wants something of an IMAP, POP3 or SMTP server makes an operation (protocol/imap/imap_operations.h and its
// sisters), adds it to the manager of its protocol and gets one answer, on the thread that added it. Behind the manager
// each login has a SessionQueue (protocol/base/), which hands the operations to a few sessions, the user's first; a
// session is one connection on a thread of its own. GetSessionServices() is what sessions ask of the rest of the
// program: OAuth tokens, and a proxy other than the user's. tests/peers/ starts a Dovecot for tests, takes what they
// send (smtp_server.h), and plays servers that misbehave.

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "protocol/base/login_pauses.h"
#include "protocol/base/mail_operation.h"
#include "protocol/base/session.h"
#include "protocol/base/session_protocol.h"

namespace mail {

// The operations that wait for one session key, and the sessions that work for it, each on a thread of its own. Any
// thread may call it.
class SessionQueue : public std::enable_shared_from_this<SessionQueue> {
 public:
  explicit SessionQueue(const SessionProtocol& protocol)
      : protocol_(protocol), most_sessions_(protocol.most_sessions) {}
  ~SessionQueue();

  void Add(std::shared_ptr<MailOperation> operation);
  bool RaisePriority(uint64_t id, int priority);
  void Cancel(MailOperation* operation);
  void CancelAll();
  // Resting sessions end now, busy ones after their operation. Gives how many they are.
  int EndSessions();
  void InterruptIdle();  // waiting IDLEs connect anew
  void LiftConfinement();
  void LetLoginBeTried();
  void OnNetworkChanged();  // its server may judge logins otherwise
  int CountBackgroundSessions() const;
  bool ends_its_work() const { return protocol_.ends_its_work; }
  bool HasOperations() const;
  bool HasSessions() const;
  // Waits for the threads of sessions that have ended: what libraries keep for a thread must go before the program
  // does.
  void JoinEnded();

 private:
  struct Worker {
    std::thread thread;
    std::unique_ptr<Session> session;
    std::shared_ptr<MailOperation> operation;  // null: it rests
    std::string folder;                        // of its last operation
    bool connected = false;                    // after that
    std::condition_variable wake;
    bool answering = false, ending = false;
    bool gives_way = false;  // its IDLE ends for an operation that the server has no connection for
  };

  // Under the lock.
  void Enqueue(std::shared_ptr<MailOperation> operation);
  void StartWhatMayRun();
  bool MayRun(const MailOperation& operation) const;
  int MostInBackground() const { return std::max(1, most_sessions_ - 1); }  // one is the user's
  Worker* FindResting(const MailOperation& operation);
  bool HasNoFurtherConnection();                                         // an IDLE that has one gives it up then
  std::shared_ptr<MailOperation> TakeWaitingIdle(const Worker& worker);  // null: none waits for this one
  void StartWorker(std::shared_ptr<MailOperation> operation);
  int CountOthers(const Worker* worker) const;  // sessions that can work instead of this one
  bool IsConfined(MailOperation* operation);
  std::shared_ptr<MailOperation> TakeBack(Worker* worker, bool done);

  // On the worker's thread.
  void Run(Worker* worker);
  bool WaitForOperation(Worker* worker, std::unique_lock<std::mutex>* lock);
  // False: the server takes no further session now, so the operation has to wait for another one.
  bool RunOperation(Worker* worker, MailOperation* operation);
  bool LeaveToOthers(Worker* worker);                                                 // false: there are none
  bool MayConnectLater(const Worker& worker, int64_t begin);                          // after a little while
  bool MayBeRefusedByChance(const MailOperation& operation, const Session& session);  // and it is time to try again
  void DidLogIn(ErrorCode code, const SessionInfoPtr& info);
  void DidReach(ErrorCode code, const std::string& text, const SessionInfoPtr& info);

  const SessionProtocol& protocol_;
  mutable std::mutex lock_;
  std::list<std::shared_ptr<MailOperation>> waiting_;  // in the order in which they are to run
  std::list<Worker> workers_;
  std::vector<std::thread> ended_;
  int most_sessions_;  // without IDLE, unless connections are short
  // Ticks. Until then the server is taken to have no connection beyond those that it gave. 0: nothing is known of that.
  int64_t short_until_ = 0;
  int64_t disconnected_at_ = 0;  // ticks. One of ours ended. 0: none did
  SessionInfoPtr refused_;       // null: not confined. Its credentials are not tried again
  LoginPauses pauses_;           // of these
  SessionInfoPtr accepted_;      // by the last login. null: it was refused, or there was none
  std::optional<std::pair<ErrorCode, std::string>> reached_;  // how the last session opened. None: nobody has tried
};

}  // namespace mail
