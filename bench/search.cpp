// Searching the words of a mailbox of 100,000 mails: every mail that matches, and the first page of them with what
// matched, against `notmuch search` over the same mails.
// Links: storage
#include <fcntl.h>
#include <spawn.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "bench/stored_mails.h"
#include "bench/support.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "storage/search/match_expression.h"
#include "storage/search/search_storage.h"

namespace {

constexpr int kMails = 100'000, kPage = 50;

void Expect(bool right, const std::string& what) {
  if (right) return;
  fprintf(stderr, "Failed: %s\n", what.c_str());
  exit(1);
}

void Write(const std::string& path, const std::string& text) {
  FILE* file = fopen(path.c_str(), "w");
  Expect(file && fwrite(text.data(), 1, text.size(), file) == text.size() && fclose(file) == 0, path);
}

struct Query {
  const char* name;
  int scope;
  std::vector<std::string> words;  // as a user types them
  std::string notmuch;             // the same question
};

std::vector<Query> MakeQueries() {
  using Mails = bench::StoredMails;
  const auto word = Mails::GetWord;
  const auto chinese = Mails::GetChineseWord;
  const entity::MailAddress person = Mails::GetPerson(3), rare_person = Mails::GetPerson(1501);
  return {{"frequent word", 0, {word(10)}, word(10)},
          {"word", 0, {word(400)}, word(400)},
          {"rare word", 0, {word(20'000)}, word(20'000)},
          {"two words", 0, {word(40), word(90)}, word(40) + " " + word(90)},
          {"two rarer words", 0, {word(300), word(700)}, word(300) + " " + word(700)},
          {"frequent Chinese word", 0, {chinese(10)}, chinese(10)},
          {"Chinese word", 0, {chinese(900)}, chinese(900)},
          {"address", 1, {person.mail}, "from:" + person.mail + " or to:" + person.mail},
          {"rare address", 2, {rare_person.mail}, "from:" + rare_person.mail},
          {"subject only", 4, {word(30)}, "subject:" + word(30)}};
}

std::string EncodeHeader(const std::string& text) {
  return "=?utf-8?B?" + platform::crypto::Base64Encode(text) + "?=";
}

std::string MakeMessage(const entity::Mail& mail) {
  const auto format = [](const auto& addresses) {
    std::string text;
    for (const entity::MailAddress& address : addresses) {
      text += (text.empty() ? "" : ",\n ") + EncodeHeader(address.name) + " <" + address.mail + ">";
    }
    return text;
  };
  const entity::MailMeta& meta = *mail.meta;
  const time_t seconds = meta.OrigDate / 1000;
  char date[64];
  strftime(date, sizeof date, "%a, %d %b %Y %H:%M:%S +0000", gmtime(&seconds));
  std::string message = "From: " + format(std::vector{meta.Froms}) + "\nTo: " + format(meta.Tos);
  if (!meta.Ccs.empty()) message += "\nCc: " + format(meta.Ccs);
  message += "\nSubject: " + EncodeHeader(meta.Subject) + "\nDate: " + date + "\nMessage-ID: <" + meta.MessageId +
             ">\nMIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=\"=_\"\n\n--=_\nContent-Type: text/html; "
             "charset=utf-8\nContent-Transfer-Encoding: 8bit\n\n" +
             *mail.contents.front()->OrigBody + "\n";
  for (const entity::MailAttachmentPtr& attachment : mail.attachments) {
    message += "--=_\nContent-Type: application/pdf\nContent-Disposition: attachment; filename=\"" +
               EncodeHeader(attachment->Name) + "\"\n\n%PDF\n";
  }
  return message + "--=_--\n";
}

void RunNotmuch(const std::vector<std::string>& arguments) {
  std::vector<char*> argv = {const_cast<char*>("notmuch")};
  for (const std::string& argument : arguments) argv.push_back(const_cast<char*>(argument.c_str()));
  argv.push_back(nullptr);
  posix_spawn_file_actions_t output;
  posix_spawn_file_actions_init(&output);
  posix_spawn_file_actions_addopen(&output, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
  pid_t process = 0;
  int status = -1;
  const bool ended = posix_spawnp(&process, "notmuch", &output, nullptr, argv.data(), environ) == 0 &&
                     waitpid(process, &status, 0) == process;
  posix_spawn_file_actions_destroy(&output);
  Expect(ended && status == 0, "notmuch " + arguments.front());
}

void FillIndex(storage::SearchStorage* index) {
  bench::StoredMails maker;
  double seconds = 0;
  for (int number = 1; number <= kMails;) {
    std::vector<storage::SearchStorage::Item> items;
    for (; items.size() < 50 && number <= kMails; ++number) items.push_back({number, maker.Make(number)});
    seconds += bench::Measure([&] { Expect(index->Apply(items), "indexing"); });
  }
  printf("Indexed %d mails in %.1f s, %.0f MB\n", kMails, seconds, platform::GetFileInfo(index->path())->size / 1e6);
}

// It takes a quarter of an hour for them, so its index stays for the next run.
void PrepareNotmuch(const std::string& folder) {
  const std::string settings = folder + "/notmuch", mails = folder + "/mails", complete = folder + "/complete";
  setenv("NOTMUCH_CONFIG", settings.c_str(), 1);
  setenv("XAPIAN_CJK_NGRAM", "1", 1);  // or it would not find Chinese
  setenv("XAPIAN_FLUSH_THRESHOLD", "1000000", 1);
  if (platform::PathExists(complete)) return;
  printf("notmuch reads the mails, which takes about a quarter of an hour, this once\n");
  fflush(stdout);
  for (const char* name : {"cur", "new", "tmp"}) Expect(platform::CreateFolder(mails + "/" + name), "folders");
  bench::StoredMails maker;
  for (int number = 1; number <= kMails; ++number) {
    Write(mails + "/cur/" + std::to_string(number) + ":2,S", MakeMessage(*maker.Make(number)));
  }
  Write(settings, "[database]\npath=" + mails +
                      "\n[user]\nprimary_email=li.wei@example.com\n"
                      "[maildir]\nsynchronize_flags=false\n[new]\ntags=\n");
  RunNotmuch({"new", "--quiet"});
  Write(complete, "");
}

}  // namespace

int main() {
  const std::string folder = platform::CreateTemporaryFolder("/tmp", "bench-search-");
  storage::SearchStorage index(folder + "/search.db");
  bool is_new = false;
  Expect(index.Initialize(&is_new), "open the index");
  FillIndex(&index);
  PrepareNotmuch(std::filesystem::current_path() / "build/bench-search");
  bench::Times sum;
  for (const Query& query : MakeQueries()) {
    const storage::MatchExpression expression = storage::MatchInScope(query.scope, query.words);
    storage::SearchStorage::IdsAndRanks ids;
    std::vector<qx::SearchMailHit> hits;
    const bench::Times times = bench::Compare(
        5,
        [&] {
          Expect(index.QueryIds(expression, &ids), query.name);
          std::set<int64_t> page;
          for (const auto& [id, rank] : ids) {
            if (page.size() < kPage) page.insert(id);
          }
          Expect(index.QueryHits(expression, page, &hits) && hits.size() == page.size(), query.name);
        },
        [&] {
          RunNotmuch({"search", query.notmuch});
        });
    printf("%-22s %6zu mails  %6.1f ms  notmuch %7.1f ms\n", query.name, ids.size(), times.ours * 1e3,
           times.other * 1e3);
    Expect(!ids.empty(), query.name);
    sum.ours += times.ours;
    sum.other += times.other;
  }
  platform::DeletePath(folder, true);
  bench::Report("search", 0.2, sum, 1e3, "ms");
}
