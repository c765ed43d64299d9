// An address book of 5,000 cards on a local Radicale, until all of them are stored and known to the windows, against
// `vdirsyncer sync` of the same book into a folder. Before it: how long the UI thread was held up at most.
// Links: engine_harness
#include <stdlib.h>

#include <filesystem>

#include "bench/support.h"
#include "engine/contacts/sync_contact_flow.h"
#include "entity/settings.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "platform/base/time.h"
#include "tests/engine/offline_account.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/radicale.h"

namespace {

// Fills an address book on a local Radicale, then lets our client and vdirsyncer fetch it in turn.
// Each side begins every round with an empty profile or folder, so it has to bring all cards. A
// round counts if all 5,000 have arrived, and the medians are reported. While our client works,
// Watch measures on the UI thread how long that thread was busy at a stretch.
constexpr int kCards = 5000, kRounds = 3;
constexpr char kUser[] = "anna", kBook[] = "/anna/contacts/";

using bench::Expect;

std::string MakeCard(const std::string& number) {
  return "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:uid-" + number + "\r\nFN:Ann Example " + number + "\r\nN:Example " +
         number + ";Ann;;;\r\nEMAIL;TYPE=INTERNET,HOME:ann" + number +
         "@example.com\r\nEMAIL;TYPE=INTERNET,WORK:example" + number + "@example.org\r\nTEL;TYPE=CELL:+49 170 " +
         number + "\r\nORG:Example Inc.;Sales\r\nTITLE:Head of sales\r\nADR;TYPE=WORK:;;Main street " + number +
         ";Berlin;;10115;Germany\r\nNOTE:Met at the fair\r\nEND:VCARD\r\n";
}

int64_t AddAccount(test::Client* client, const test::Radicale& server) {
  auto contacts = std::make_shared<entity::ContactConfig>();
  contacts->host = server.address();
  auto mail = std::make_shared<entity::IMAPServerConfig>();
  mail->host = "127.0.0.1";
  // An IMAP account needs a mail server, but normally nothing listens on this port, so no mails
  // come in beside the contacts.
  mail->port = 1;
  mail->user = kUser;
  mail->pass = "secret";
  entity::AccountInfo account;
  account.meta.type = account.config.Type = entity::kImap;
  account.meta.email = account.config.Email = "anna@example.org";
  account.config.IMAPServerConfig = mail;
  account.config.ContactConfig = contacts;
  return client->AddAccount(account);
}

// The longest time between two turns of the UI thread, in ms.
class Watch {
 public:
  // The first turn starts the chain; the members below have their values by then, so the first gap
  // is about zero.
  Watch() { Turn(); }
  int64_t longest() const { return longest_; }

 private:
  // Each turn notes the time since the last one and posts the next with a delay of 1 ms. On an
  // idle thread the gaps stay near that; a task that runs for 40 ms delays the turn behind it and
  // shows as a gap of at least 40.
  void Turn() {
    const int64_t now = platform::TicksMs();
    longest_ = std::max(longest_, now - last_);
    last_ = now;
    shared::PostDelayedTask(shared::QX_MAIN, weak_.Bind([this] { Turn(); }), 1);
  }
  int64_t last_ = platform::TicksMs(), longest_ = 0;
  // One turn is still posted when the Watch goes; binding it through this member ties it to the
  // life of the object.
  platform::WeakBinder weak_;
};

double MeasureOurs(const test::Radicale& server, int64_t* longest_wait) {
  const test::TemporaryFolder profile;
  test::Client client(profile.path());
  const int64_t account = AddAccount(&client, server);
  // Made after the account, so that adding it does not count as a delay, and destroyed before the
  // client.
  const Watch watch;
  const double seconds = bench::Measure([&] {
    const auto done = client.Expect<qx::DoneCallback>();
    qx::SyncContactService::SyncAccount(account, done);
    Expect(!std::get<0>(done.Wait(600'000)), "Our synchronisation");
    // Inside the measured part, because the contacts have to be known to the cache as well, not
    // just stored.
    Expect(cache::GetContactsCache()->GetContactsOfAccount(account).size() == kCards, "Finding all contacts");
  });
  *longest_wait = std::max(*longest_wait, watch.longest());
  return seconds;
}

double MeasureOther(const test::Radicale& server) {
  const test::TemporaryFolder folder;
  // Both the cards and the status lie in the temporary folder, so vdirsyncer has no memory of an
  // earlier round.
  std::filesystem::create_directories(folder / "cards");
  test::WriteText(folder / "config",
                  "[general]\nstatus_path = \"" + folder / "status" +
                      "\"\n[pair book]\na = \"near\"\nb = \"far\"\ncollections = null\n"
                      "[storage near]\ntype = \"filesystem\"\npath = \"" +
                      folder / "cards" + "\"\nfileext = \".vcf\"\n[storage far]\ntype = \"carddav\"\nurl = \"http://" +
                      server.address() + kBook + "\"\nusername = \"" + kUser + "\"\npassword = \"secret\"\n");
  // The space at the end separates the path from the command that is added below.
  const std::string program = "vdirsyncer -v ERROR -c " + folder / "config ";
  // Not measured. With /dev/null as its input, a question would meet the end of input instead of
  // waiting at the terminal.
  Expect(system((program + "discover >/dev/null </dev/null").c_str()) == 0, "vdirsyncer discover");
  const double seconds =
      bench::Measure([&] { Expect(system((program + "sync >/dev/null").c_str()) == 0, "vdirsyncer sync"); });
  const std::filesystem::directory_iterator cards(folder / "cards");
  // The filesystem storage keeps one file for each card, so counting files counts cards.
  Expect(std::distance(begin(cards), end(cards)) == kCards, "Finding all cards of vdirsyncer");
  return seconds;
}

}  // namespace

int main() {
  test::Radicale server;
  server.AddUser(kUser, "secret");
  server.AddAddressBook(kBook);
  std::vector<std::pair<std::string, std::string>> cards;
  for (int i = 0; i < kCards; ++i) cards.emplace_back(std::to_string(i) + ".vcf", MakeCard(std::to_string(i)));
  server.Fill(kBook, cards);
  Expect(server.List(kBook).size() == kCards, "Filling the server");  // which reads them all once

  std::vector<double> ours, other;
  // Shared by all rounds: MeasureOurs raises it but does not lower it, so the worst round is
  // printed.
  int64_t longest_wait = 0;
  for (int i = 0; i < kRounds; ++i) {
    ours.push_back(MeasureOurs(server, &longest_wait));
    other.push_back(MeasureOther(server));
    printf("Round %d: ours %.2f s, vdirsyncer %.2f s\n", i + 1, ours.back(), other.back());
    // Lets the result of a round be seen at once, even if the output goes to a pipe or a file.
    fflush(stdout);
  }
  printf("The UI thread was held up for at most %lld ms\n", static_cast<long long>(longest_wait));
  bench::Report("contacts", 0.3, {bench::Median(ours), bench::Median(other)}, 1, "s");
}
