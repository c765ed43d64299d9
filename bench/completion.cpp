// Proposing addresses among 10,000 contacts and 50,000 collected addresses, key by key, against reading the collected
// addresses once; and collecting them, 100 at a time as a listing does.
// Links: engine_harness

#include "bench/support.h"
#include "engine/contacts/local_contacts_flow.h"
#include "engine/contacts/match_input_contacts_flow.h"
#include "engine/frame/flow_manager.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "tests/engine/offline_account.h"

namespace {

// Fills the profile of an offline client with contacts and collected addresses, then times the
// proposals for several inputs against one reading of all collected rows. Names and addresses are
// computed from a number, so the first 10,000 collected addresses are also those of the contacts.
// Calls that answer later are turned into waiting ones by a RunLoop, so that they can be measured.
// The slowest input is the one reported.
constexpr int kContacts = 10'000, kAddresses = 50'000, kPage = 100, kRounds = 5;

std::string MakeName(int number) {
  constexpr const char* kFirst[] = {"Anna ", "Bert ", "Lina ", "Oliver ", "李", "王", "张"};
  constexpr const char* kLast[] = {"Miller", "Brown", "Lindgren", "伟", "芳"};
  // 7 and 5 have no common factor, so all 35 pairs occur. Number 16 is "Lina Brown16", number 19
  // is "王芳19".
  return std::string(kFirst[number % 7]) + kLast[number % 5] + std::to_string(number);
}

std::string MakeAddress(int number) {
  return static_cast<char>('a' + number % 26) + std::to_string(number * 7919 % 100'003) + "@example.org";
}

bool SaveContacts() {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  // One transaction for all cards. A card that cannot be saved ends the filling with false, and
  // main then leaves with 1.
  return storage->ExecuteInTransaction([&] {
    for (int i = 0; i < kContacts; ++i) {
      entity::VCard card = {.AccountId = -1, .Type = entity::kPersonalContact};
      card.Raw = "FN:" + MakeName(i) + "\nUID:" + std::to_string(i) + "\nTEL:1\nEMAIL:" + MakeAddress(i);
      if (!storage->SaveContact(&card, false)) return false;
    }
    return true;
  });
}

void Collect(int64_t account) {
  for (int first = 0; first < kAddresses; first += kPage) {
    qx::ContactMatches page;
    for (int i = first; i < first + kPage; ++i) {
      page.push_back({.AccountId = account, .Name = MakeName(i), .Email = MakeAddress(i), .Date = i});
    }
    qx::FlowManager::GetInstance()->Get<qx::LocalContactsFlow>()->Insert(std::move(page), false);
    platform::RunLoop loop;
    // The empty task queues behind the work that Insert has given to the database thread, so its
    // reply ends the loop after the page is dealt with.
    shared::PostTaskAndReply(
        shared::QX_DB, [] {}, [&] { loop.Quit(); });
    loop.Run();
  }
}

size_t Match(const std::string& text) {
  size_t count = 0;
  platform::RunLoop loop;
  // The callback may hold references to count and loop, since this function does not return before
  // it has called Quit.
  qx::FlowManager::GetInstance()->Get<qx::MatchInputContactsFlowScheduler>()->Match(
      text, [&](const qx::ContactMatches& recent, const qx::ContactMatches& others) {
        count = recent.size() + others.size();
        loop.Quit();
      });
  loop.Run();
  return count;
}

}  // namespace

int main() {
  const test::TemporaryFolder profile;
  test::Client client(profile.path());
  const int64_t account = test::AddOfflineAccount(&client);
  if (!client.OnDb(SaveContacts)) return 1;
  printf("completion: collecting %d addresses takes %.0f ms\n", kAddresses,
         bench::Measure([&] { Collect(account); }) * 1e3);

  const auto read_all = [] {
    qx::ContactMatches rows;
    return storage::ContactsStorage::GetInstance()->local_contact_provider()->ReadAll(&rows);
  };
  bench::Times worst;
  // A name typed letter by letter, then one with its surname begun, a Chinese name in pinyin, and
  // the beginning of an address.
  for (const char* text : {"l", "li", "lin", "lina b", "wangf", "b79"}) {
    size_t count = 0;
    const bench::Times times = bench::Compare(
        kRounds, [&] { count = Match(text); }, [&] { client.OnDb(read_all); });
    printf("completion: \"%s\" has %zu proposals in %.1f ms\n", text, count, times.ours * 1e3);
    // The whole pair is taken over, so that the slowest input is compared with the reading
    // measured beside it.
    if (times.ours > worst.ours) worst = times;
  }
  bench::Report("completion", 5, worst, 1e3, "ms");
}
