// The processor time that the client itself needs for a new webmail account with 10,000 mails, until the text of each
// can be searched, against an IMAP account with the same mails. The servers run beside it and do not count.
// Links: engine_harness
#include <sys/resource.h>

#include <filesystem>

#include "bench/stored_mails.h"
#include "bench/support.h"
#include "engine/arrival/bring_home_queue.h"
#include "engine/frame/mail_server.h"
#include "engine/webmail/request_context_getter.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/run_loop.h"
#include "platform/base/timer.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/mime/message_builder.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "storage/mail/search_provider.h"
#include "storage/search/match_expression.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"

namespace {

constexpr int kMails = 10'000;
constexpr char kUser[] = "anna@mail.example", kWord[] = "wombatword";

using bench::Expect;

// RUSAGE_SELF leaves out other processes. User and system time are added: 2 s and 500,000 µs count
// as 2.5.
double ReadProcessorTime() {  // seconds, of all threads
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  const auto seconds = [](const timeval& time) { return static_cast<double>(time.tv_sec) + time.tv_usec / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// Ends each text with kWord, so that a single search for it finds every mail whose text has been
// indexed. Without attachments, fetching the texts is all that is compared.
std::string MakeMessage(bench::StoredMails* mails, int number) {
  const std::shared_ptr<entity::Mail> mail = mails->Make(number);
  mail->attachments.clear();
  mail->contents.front()->OrigBody =
      std::make_shared<std::string>(*mail->contents.front()->OrigBody + " " + std::string(kWord));
  std::string message;
  Expect(mime::MessageBuilder(*mail).Write(&message) == mime::kBuilt, "Making a message");
  return message;
}

// Asks on the database thread and waits for the answer here, which is why the task may hold its
// variables by reference.
size_t CountFoundMails(test::Client* client, int64_t account) {
  const auto found = client->Expect<storage::SearchProvider::IdsCallback>();
  shared::PostTaskToDb([&] {
    constexpr int kBody = 5;
    storage::GetSearchProvider(account)->SearchMailIds(storage::MatchInScope(kBody, {kWord}), found);
  });
  return std::get<0>(found.Wait()).size();
}

// Whoever looks again and again whether something has happened needs processor time, too.
void Sleep(int64_t ms) {
  // A loop of its own instead of a sleeping thread, so that tasks posted to this thread still run
  // during the wait.
  platform::RunLoop loop;
  platform::Timer timer;
  timer.Start(ms, [&] { loop.Quit(); });
  loop.Run();
}

// Returns the processor seconds from before the listing until a search finds all mails. The
// searches in between count as well, for both kinds of account alike.
double BringHome(test::Client* client, int64_t account, const std::string& inbox) {
  const double begin = ReadProcessorTime();
  platform::RunLoop loop;
  bool listed = false;
  // No error means that the listing succeeded; either way the loop below has to end.
  const auto done = [&](const shared::ErrorPtr& error) {
    listed = !error;
    loop.Quit();
  };
  const entity::Mailbox mailbox = cache::GetMailboxById(account, inbox);
  // Kept in a variable until the function returns, so the queue outlives both the listing and the
  // wait for the texts.
  const auto queue = qx::MailServer::Of(mailbox.account_kind)->MakeBringHomeQueue({mailbox}, done).flow;
  queue->Run();
  loop.Run();
  Expect(listed, "Listing");
  constexpr int kMostSeconds = 1800;
  size_t found = 0;
  // At most 1800 / 5 = 360 looks with 5 s between them, so half an hour of waiting; it ends early
  // once all are found.
  for (int i = 0; i < kMostSeconds / 5 && found < kMails; ++i) {
    found = CountFoundMails(client, account);
    if (found < kMails) Sleep(5000);
  }
  Expect(found >= kMails, "Finding every mail");
  return ReadProcessorTime() - begin;
}

// The order matters: the settings lead to the test's services, and the sessions and the context
// provider are there before the account that uses them is added.
int64_t AddWebmailAccount(test::Client* client, const test::ChannelServices& services) {
  platform::SetLoopbackCounts(true);
  shared::SetServiceSettings(shared::JsonRead(services.settings()));
  shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
  rorav::Core::GetInstance()->SetContextProvider(std::make_shared<qx::RequestContextGetter>());
  return client->AddAccount(test::MakeWebmailAccount(kUser, "anna"));
}

}  // namespace

int main() {
  // The 0 keeps a value that is already set outside.
  setenv("TEST_DATA", "tests/engine/data", 0);  // their programs are found from there
  const test::TemporaryFolder profile, other_profile;
  test::Dovecot server;
  test::ChannelServices services;
  services.ExpectFaults();
  server.AddUser(kUser, "secret");
  const std::filesystem::path store = std::filesystem::path(services.settings_file()).parent_path() / "store" / kUser;
  bench::StoredMails mails;
  for (int i = 0; i < kMails; ++i) {
    const std::string message = MakeMessage(&mails, i);
    server.Deliver(kUser, "INBOX", message);
    // The numbers run from 10000 to 19999 and all have five digits, so sorting by name is sorting
    // by number. Counted from 0, "10.eml" would come before "2.eml".
    const std::string name = std::to_string(kMails + i) + ".eml";  // by name they have the order of the IMAP account
    const std::filesystem::path coming = store / "coming", there = store / "inbox" / name;
    test::WriteText(coming, message);
    // Written under another name first: a rename within one file system happens in one step, so
    // the inbox never shows half a mail.
    std::filesystem::rename(coming, there);  // it is looked for at any moment
  }
  // The server takes the mails in one after the other.
  const auto count = [&] {
    // The answer is not parsed: each mail has one "mid" in it, and these are counted.
    const std::string there = services.Order(R"({"do":"mails","user":")" + std::string(kUser) + R"("})");
    int found = 0;
    // The step of one goes past the match, or the same one would be found forever.
    for (size_t at = 0; (at = there.find(R"("mid")", at)) != there.npos; ++at) ++found;
    return found;
  };
  while (count() < kMails) Sleep(1000);
  bench::Times times;
  {
    // Each client has its own block and profile: the first is gone before the second starts, so
    // its work does not count for the other and nothing it stored is found there.
    test::Client client(other_profile.path());
    times.other = BringHome(&client, client.AddIMAPAccount(server, kUser, "secret"), "INBOX");
  }
  {
    test::Client client(profile.path());
    times.ours = BringHome(&client, AddWebmailAccount(&client, services), "1");
    // Shut down on the thread that started it, and before the client goes at the end of the block.
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
  }
  bench::Report("webmail", 1.2, times, 1, "s of processor time");
}
