// 10,000 mails (200 MB) of the earlier client, from its folder until all of them can be searched, against the same
// mails from a local Dovecot. Before it: the memory that a mail of 500 MB takes.
// Links: engine_harness
#include <unistd.h>

#include <fstream>

#include "bench/years_of_mail.h"
#include "model/cache/accounts.h"
#include "tests/engine_harness/import.h"
#include "tests/peers/old_client.h"

namespace {

using bench::Expect, bench::kMails;

constexpr char kUser[] = "all@example.org";  // the only one in such a folder

void TakeOver(test::Client* client, const test::OldClient& old, size_t mails) {
  Expect(test::RunImport(client, old.folder()).empty(), "Importing");
  bench::WaitUntilSearchable(client, cache::GetAccountIds().at(0), mails);
}

void WriteHugeMail(const std::string& path) {
  constexpr size_t kSize = 500'000'000;
  std::ofstream file(path, std::ios::binary);
  file << "From: Li Wei <li.wei@example.org>\r\nSubject: Film\r\nMIME-Version: 1.0\r\n"
          "Content-Type: multipart/mixed; boundary=x\r\n\r\n--x\r\n\r\nText\r\n--x\r\nContent-Type: video/mp4; "
          "name=film.mp4\r\nContent-Disposition: attachment\r\nContent-Transfer-Encoding: base64\r\n\r\n";
  const std::string end = "--x--\r\n", line = std::string(76, 'Q') + "\r\n";
  while (file && static_cast<size_t>(file.tellp()) + line.size() + end.size() <= kSize) file << line;
  Expect(!!(file << end).flush(), "Writing a mail");
}

void MeasureHugeMail() {
  const test::TemporaryFolder mails, profile;
  WriteHugeMail(mails / "1");
  const test::OldClient old("--mails " + mails.path());
  test::Client client(profile.path());
  const size_t before = bench::Watch::ReadResidentMegabytes();
  bench::Watch watch;
  TakeOver(&client, old, 1);
  watch.End();
  test::RunUntil([] { return false; }, 10);
  printf("A mail of 500 MB takes %zu MB of memory (goal at most 1000)\n", watch.megabytes() - before);
  fflush(stdout);
}

}  // namespace

int main() {
  setenv("TEST_DATA", "tests/engine/data", 0);  // the program that makes old folders is found from there
  MeasureHugeMail();
  const test::TemporaryFolder mails, profile, other_profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  bench::MessageMaker maker;
  for (int i = 0; i < kMails; ++i) {
    const std::string mail = maker.Make(i);
    server.Deliver(kUser, "INBOX", mail);
    test::WriteText(mails / std::to_string(kMails + i), mail);
  }
  const test::OldClient old("--mails " + mails.path());
  bench::Times times;
  {
    test::Client client(profile.path());
    sync();  // as a user's old mails: else what was made just now would reach the disk meanwhile
    times.ours = bench::Measure([&] { TakeOver(&client, old, kMails); });
  }
  {
    test::Client client(other_profile.path());
    sync();
    times.other = bench::Measure([&] { bench::BringHome(&client, server, kUser); });
  }
  bench::Report("import", 0.8, times, 1, "s");
}
