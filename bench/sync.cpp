// A new IMAP account with 10,000 mails (200 MB) on a local Dovecot, until all of them are here and can be searched,
// against `mbsync` followed by `notmuch new` on the same mails. Before it: how long a task waits on the UI thread
// meanwhile, and the memory that the client takes.
// Links: engine_harness
#include "bench/years_of_mail.h"

namespace {

constexpr const char *kOurs = "ours@example.org", *kOther = "other@example.org";

using bench::Expect, bench::kMails;

void BringHomeOther(const std::string& folder, const test::Dovecot& server) {
  test::WriteText(folder + "/mbsyncrc",
                  "IMAPAccount a\nHost 127.0.0.1\nPort " + std::to_string(server.imap_port()) + "\nUser " + kOther +
                      "\nPass secret\nSSLType None\nAuthMechs LOGIN\n\nIMAPStore far\nAccount a\n\nMaildirStore near\n"
                      "Path " +
                      folder + "/mail/\nInbox " + folder +
                      "/mail/INBOX\n\nChannel c\nFar :far:\n"
                      "Near :near:\nSync Pull\nCreate Near\nSyncState *\n");
  test::WriteText(folder + "/notmuchrc", "[database]\npath=" + folder + "/mail\n");
  std::filesystem::create_directories(folder + "/mail");
  const std::string commands = "mbsync -q -c " + folder + "/mbsyncrc c && NOTMUCH_CONFIG=" + folder +
                               "/notmuchrc notmuch new --quiet >" + folder + "/log 2>&1";
  Expect(system(commands.c_str()) == 0, "mbsync or notmuch");
}

}  // namespace

int main() {
  const test::TemporaryFolder profile, other;
  test::Dovecot server;
  bench::MessageMaker maker;
  size_t bytes = 0;
  for (const char* user : {kOurs, kOther}) server.AddUser(user, "secret");
  for (int i = 0; i < kMails; ++i) {
    const std::string mail = maker.Make(i);
    bytes += mail.size();
    for (const char* user : {kOurs, kOther}) server.Deliver(user, "INBOX", mail);
  }
  printf("%d mails, %zu MB\n", kMails, bytes >> 20);
  bench::Times times;
  {
    test::Client client(profile.path());
    bench::Watch watch;
    times.ours = bench::Measure([&] { bench::BringHome(&client, server, kOurs); });
    watch.End();
    test::RunUntil([] { return false; }, 10);
    printf(
        "A task on the UI thread waits %.1f ms (95th percentile; goal at most 16), at most %.1f ms; %zu MB of memory "
        "(goal below 300)\n",
        watch.GetWait(0.95), watch.GetWait(1), watch.megabytes());
    fflush(stdout);
  }
  times.other = bench::Measure([&] { BringHomeOther(other.path(), server); });
  bench::Report("sync", 0.3, times, 1, "s");
}
