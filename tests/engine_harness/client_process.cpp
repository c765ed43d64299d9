/*
 * Runs a client in a forked child that the test steers with signals and a pipe. The child writes
 * one byte for each step, and WaitForSteps reads them. Kill and Wait reap the child and set
 * process_ to -1, so that its number is not used again.
 */
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/time.h"
#include "tests/engine_harness/client.h"

namespace test {

ClientProcess::ClientProcess(const std::string& profile, std::function<void(Client& client)> work, bool held) {
  EXPECT_FALSE(platform::TaskRunner::Current()) << "A process with threads cannot be doubled";
  int steps[2];
  EXPECT_EQ(pipe(steps), 0);
  process_ = fork();
  // The parent has to give up the writing end, or read would never report that the child has
  // ended.
  close(steps[process_ == 0 ? 0 : 1]);
  steps_ = steps[0];
  // Returns once the child has stopped, so LetGo cannot send its signal too early and be lost.
  if (process_ > 0 && held) waitpid(process_, nullptr, WUNTRACED);
  if (process_ != 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  setpgid(0, 0);  // else the end of the shell that began the tests ends who is held
  if (held) raise(SIGSTOP);
  {
    Client client(profile);
    client.steps_ = steps[1];
    work(client);
  }
  // Leaves without running the exit handlers copied from the parent. Wait reads the status.
  _exit(testing::Test::HasFailure());
}

void ClientProcess::LetGo() {
  if (process_ > 0) kill(process_, SIGCONT);
}

ClientProcess::~ClientProcess() {
  Kill();
  close(steps_);
}

void Client::TellStep() {
  if (steps_ < 0) return;
  EXPECT_EQ(write(steps_, "", 1), 1);
}

bool ClientProcess::WaitForSteps(int count) {
  char step;
  while (count > 0 && read(steps_, &step, 1) == 1) --count;
  return count == 0;
}

void ClientProcess::Kill() {
  if (process_ < 0) return;
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
  process_ = -1;
}

bool ClientProcess::Wait(int ms) {
  int status = 0;
  for (const int64_t end = platform::TicksMs() + ms; process_ >= 0 && platform::TicksMs() < end; usleep(2000)) {
    if (waitpid(process_, &status, WNOHANG) == 0) continue;
    process_ = -1;
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
  }
  return false;
}

}  // namespace test
