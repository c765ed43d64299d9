#pragma once

#include <functional>
#include <memory>
#include <semaphore>
#include <source_location>
#include <string>
#include <vector>

#include "entity/account.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "shared/thread_manager.h"
#include "tests/engine_harness/answer.h"
#include "tests/peers/dovecot.h"
#include "tests/peers/smtp_server.h"

namespace test {

// The whole client but for its windows: threads, databases, caches, flows. The test's thread is its UI thread, and the
// test calls what windows call (src/qx). One at a time in a process; make it again on the same profile folder for a
// restart, and see ClientProcess for one that is killed, or that works beside this one.
class Client {
 public:
  using MakeLoop = std::function<std::shared_ptr<void>()>;  // empty: one without windows
  // kInstalled: what it stores can be read by the client of an ordinary start, when the profile ends as there, in
  // "Brellin/Quorvane/data".
  enum Keys { kForTests, kInstalled };
  explicit Client(const std::string& profile, const MakeLoop& make_loop = {}, Keys keys = kForTests);
  ~Client();  // in order, when everything that was asked has its answer
  Client(const Client&) = delete;

  // What a start begins when the windows are there: it looks for new mail, and the like.
  void StartBackgroundWorks();

  // Accounts of a user "anna@example.org" of the server, who is there with that password. They send through the
  // server `sending`, when there is one. The folders are those of the server.
  int64_t AddIMAPAccount(const Dovecot& server, const std::string& user, const std::string& password,
                         const SmtpServer* sending = nullptr) {
    return AddIMAPAccount(server.imap_port(), user, password, sending);
  }
  int64_t AddIMAPAccount(uint16_t port, const std::string& user, const std::string& password,
                         const SmtpServer* sending = nullptr);
  int64_t AddPOPAccount(const Dovecot& server, const std::string& user, const std::string& password,
                        const SmtpServer* sending = nullptr);
  int64_t AddAccount(entity::AccountInfo account);  // any other

  // A callback that has to run exactly once.
  template <class Callback>
  Answer<Callback> Expect(std::source_location asked = std::source_location::current()) {
    Answer<Callback> answer(asked);
    requests_.push_back(answer.request());
    return answer;
  }
  size_t CountRequests() const { return requests_.size(); }
  size_t CountAnswers() const;  // equal to the requests when all have their answer, and nobody two

  // The result of `work` on QX_DB, after everything that was posted there before.
  template <class Work>
  auto OnDb(Work work) -> std::invoke_result_t<Work&> {
    std::invoke_result_t<Work&> result;
    std::binary_semaphore done(0);
    shared::PostTaskToDb([&] {
      result = work();
      done.release();
    });
    done.acquire();
    return result;
  }
  void TellStep();  // in a ClientProcess: for its WaitForSteps
  // All that is stored of a folder, the newest first.
  entity::MailMetas ReadStoredMails(int64_t account, const std::string& mailbox);

 private:
  void Start();
  void LoadMailboxes(int64_t account);
  void StoreServerFolders(int64_t account);

  const std::string profile_;
  platform::ExitManager exit_manager_;
  const std::shared_ptr<void> loop_;
  std::vector<std::shared_ptr<const Request>> requests_;
  friend class ClientProcess;
  int steps_ = -1;  // a pipe to the test's process
};

// A client in a process of its own. Start it while there is no Client in this one.
class ClientProcess {
 public:
  // Runs `work` there, then ends in order.
  // The process is a copy of this one, with every lock that another thread holds just then, also the sanitizer's. Where
  // a server of the test has threads at work, make all processes before it begins, `held`, and let them go in turn.
  ClientProcess(const std::string& profile, std::function<void(Client& client)> work, bool held = false);
  void LetGo();
  ~ClientProcess();  // kills it
  ClientProcess(const ClientProcess&) = delete;

  // Until it has told so many steps since the last call. False: it has ended.
  bool WaitForSteps(int count);
  void Kill();                // at once, as a power cut does
  bool Wait(int ms = 60000);  // until it has ended. True: by itself, and without a failure

 private:
  int process_ = -1, steps_ = -1;
};

}  // namespace test
