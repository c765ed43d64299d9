// A new Exchange account with 2,000 mails (35 MB) on a SOGo of this computer, until all of them are here and can be
// searched, against a client that asks for the same pages and throws them away. Needs root.
// Links: engine_harness
#include <stdlib.h>

#include "bench/mails.h"
#include "bench/support.h"
#include "engine/folders/folder_service.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/sockets/trust.h"
#include "storage/mail/search_provider.h"
#include "storage/search/match_expression.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/sogo_server.h"

namespace {

// Puts the same mails into two mailboxes of a Dovecot, with a SOGo in front that offers them over
// ActiveSync. Our client takes one mailbox: it synchronises the folders, lists the inbox and
// searches until all mails are found. A Python program takes the other and just counts the mails
// on the pages it gets. With a user for each, neither finds state that the other has left on the
// server.
constexpr int kMails = 2'000;
constexpr const char *kOurs = "ours@example.org", *kOther = "other@example.org", *kPassword = "secret";

using bench::Expect;

int64_t AddAccount(test::Client* client, const test::SogoServer& server) {
  entity::AccountInfo account;
  account.meta.type = account.config.Type = entity::kActiveSync;
  account.meta.email = account.meta.name = account.config.Email = kOurs;
  const auto login = std::make_shared<entity::ActiveSyncServerConfig>();
  login->url = server.url();
  login->user = kOurs;
  login->pass = kPassword;
  login->supported_version = 0x30;
  login->supported_command = 0x1fffff;
  account.config.ActiveSyncServerConfig = login;
  return client->AddAccount(std::move(account));
}

// The search is posted to the database thread, while this function waits for the ids. That wait
// also keeps alive what the task holds by reference.
size_t CountFoundMails(test::Client* client, int64_t account) {
  const auto found = client->Expect<storage::SearchProvider::IdsCallback>();
  shared::PostTaskToDb([&] {
    storage::GetSearchProvider(account)->SearchMailIds(storage::MatchInScope(0, {"user@example.com"}), found);
  });
  return std::get<0>(found.Wait()).size();
}

// The folders come first, because the inbox is then looked up in the cache, which knows the
// mailboxes of a new account from that step.
void BringHome(test::Client* client, const test::SogoServer& server) {
  const int64_t account = AddAccount(client, server);
  const auto folders = client->Expect<qx::SyncFoldersCallback>();
  qx::SyncFolders(account, 2, folders);
  folders.Wait();
  const auto listed = client->Expect<qx::ListMailCallback>();
  qx::ListNewMails(cache::GetMailboxByType(account, entity::kInbox), {}, qx::kAllMails, 2, listed);
  // The end of the listing is not yet the end of the measurement: the loop below repeats the
  // search until 2,000 mails are found. Between two searches it pauses, so the time can be too
  // long by about one pause.
  Expect(!std::get<0>(listed.Wait(600'000)), "Listing");
  while (CountFoundMails(client, account) < kMails) test::RunUntil([] { return false; }, 50);
}

void AskForPages(const test::SogoServer& server) {
  // The peer is loaded by its path, as its name lacks the ending that a normal import needs. The
  // key "0" begins a synchronisation and its answer brings the first real key; each further answer
  // brings the key for the next page. The loop ends at a page without mails. sys.exit gets a
  // comparison: False leaves with 0, while a wrong number of mails leaves with 1, which the check
  // of system() notices.
  constexpr char kProgram[] = R"(
import argparse, importlib.machinery, importlib.util, sys
sys.dont_write_bytecode = True
loader = importlib.machinery.SourceFileLoader("client", sys.argv[1])
module = importlib.util.module_from_spec(importlib.util.spec_from_loader("client", loader))
loader.exec_module(module)
options = argparse.Namespace(url=sys.argv[2], user=sys.argv[3], password=sys.argv[4], save=None)
client = module.Client(options, "OTHERDEVICE")
folders = client.folder_sync(show=False)
inbox = next(add.get("ServerId") for add in folders.find("Add") if add.get("Type") == "2")
key, mails = client.get_changes("0", inbox, show=False).get("SyncKey"), 0
while answer := client.get_changes(key, inbox, truncation=8, show=False):
    key, count = answer.get("SyncKey"), len(list(answer.find("Add")))
    mails += count
    if not count:
        break
sys.exit(mails != int(sys.argv[5]))
)";
  const test::TemporaryFolder folder;
  test::WriteText(folder / "pages.py", kProgram);
  const std::string command = "python3 " + folder / "pages.py " + test::FindPeer("try-activesync") + " " +
                              server.url() + " " + kOther + " " + kPassword + " " + std::to_string(kMails);
  Expect(system(command.c_str()) == 0, "The other client");
}

}  // namespace

int main() {
  Expect(test::SogoServer::IsAvailable(), "Finding SOGo, or being root,");
  // The zero keeps a value that is set already.
  setenv("TEST_DATA", "tests/engine/data", 0);  // its program is found from there
  // Has to be known before our client first connects to the server.
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const test::TemporaryFolder profile;
  // Dovecot, the mail sender and SOGo build on each other in this order, and are destroyed in the
  // reverse one.
  test::Dovecot dovecot;
  const test::SmtpServer sending(dovecot);
  for (const char* user : {kOurs, kOther}) dovecot.AddUser(user, kPassword);
  bench::MailMaker maker;
  for (int i = 0; i < kMails; ++i) {
    // Made once and delivered twice, so that both mailboxes hold the same bytes.
    const std::string mail = maker.Make(i);
    for (const char* user : {kOurs, kOther}) dovecot.Deliver(user, "INBOX", mail);
  }
  const test::SogoServer server(dovecot, sending, {{kOurs, kPassword}, {kOther, kPassword}});
  bench::Times times;
  {
    // The block ends the client before the other one is measured, so that it takes no time from
    // the server meanwhile.
    test::Client client(profile.path());
    times.ours = bench::Measure([&] { BringHome(&client, server); });
  }
  times.other = bench::Measure([&] { AskForPages(server); });
  bench::Report("exchange", 1.3, times, 1, "s");
}
