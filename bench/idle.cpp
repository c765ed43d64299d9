// Processor time that the client without windows takes in a minute in which nothing happens: two IMAP accounts whose
// servers would tell of new mail, and one POP3 account. With the word "bound" it is also connected to the maker's
// services, and measured for six minutes, since they talk every five.
// Links: engine_harness
#include <sys/resource.h>

#include <string>

#include "platform/base/run_loop.h"
#include "platform/base/timer.h"
#include "protocol/push/push_service.h"
#include "shared/service_settings.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/channel_services.h"

namespace {

constexpr int kMails = 200;

void RunFor(int64_t ms) {
  platform::RunLoop loop;
  platform::Timer timer;
  timer.Start(ms, [&] { loop.Quit(); });
  loop.Run();
}

double GetProcessorTime() {  // seconds, without the server's
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// The start and what follows it are over.
void AwaitQuiet() {
  constexpr int64_t kSlice = 3000, kPatience = 30'000;
  constexpr double kQuiet = 0.01;
  for (int64_t waited = 0; waited < kPatience; waited += kSlice) {
    const double before = GetProcessorTime();
    RunFor(kSlice);
    if (GetProcessorTime() - before < kQuiet) return;
  }
}

}  // namespace

int main(int argc, char** argv) {
  const bool bound = argc > 1 && std::string_view(argv[1]) == "bound";
  const int64_t measured = bound ? 360'000 : 30'000;  // ms
  std::optional<test::ChannelServices> services;
  if (bound) {
    setenv("TEST_DATA", "tests/demo", 0);  // their program is found from there
    shared::SetServiceSettings(shared::JsonRead(services.emplace().settings()));
  }
  const test::TemporaryFolder profile;
  test::Dovecot server;
  for (const char* const user : {"anna@example.org", "bert@example.org", "carl@example.org"}) {
    server.AddUser(user, "secret");
    for (int i = 0; i < kMails; ++i) {
      server.Deliver(user, "INBOX",
                     "From: li@example.org\r\nSubject: " + std::to_string(i) + "\r\nMessage-ID: <" + std::to_string(i) +
                         "@example.org>\r\n\r\nHello\r\n");
    }
  }
  {
    test::Client client(profile.path());
    client.AddIMAPAccount(server, "anna@example.org", "secret");
    client.AddIMAPAccount(server, "bert@example.org", "secret");
    client.AddPOPAccount(server, "carl@example.org", "secret");
  }
  test::Client client(profile.path());
  client.StartBackgroundWorks();
  auto* const push = xqp::PushServiceHolder::GetInstance();
  if (bound) {
    shared::PostTaskToMail([push] {
      push->Startup("0123456789ABCDEF0123456789ABCDEF");
      push->Subscribe(xqp::SubscribeType::kCloud, -1);
    });
  }
  AwaitQuiet();
  if (bound) printf("%d pushes are bound\n", services->Count(R"("kind":"answer","service":3)"));
  const double before = GetProcessorTime();
  RunFor(measured);
  const double in_a_minute = (GetProcessorTime() - before) * 60'000 / static_cast<double>(measured);
  printf("idle: %.3f s of processor time in a minute (goal below 0.2)\n", in_a_minute);
  shared::PostTaskToMail([push] { push->Shutdown(); });
}
