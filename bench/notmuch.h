/*
 * Sets up the notmuch program over a maildir and runs it. PrepareNotmuch has to come first: it
 * sets the environment that the started processes inherit, writes the mails of StoredMails as
 * message files and has them indexed, unless a marker file shows that an earlier run finished
 * this. TryNotmuch starts the program, waits for it and returns whether it succeeded; RunNotmuch
 * hands that result to Expect.
 */
#pragma once

#include <fcntl.h>
#include <spawn.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <string>
#include <vector>

#include "bench/stored_mails.h"
#include "bench/support.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"

// The program to which searching is compared, over the same mails.
namespace bench {

inline void Write(const std::string& path, const std::string& text) {
  FILE* file = fopen(path.c_str(), "w");
  // A full disk may show only when fclose flushes, so its result counts too. The order of the
  // tests keeps a null file from being written or closed.
  Expect(file && fwrite(text.data(), 1, text.size(), file) == text.size() && fclose(file) == 0, path);
}

inline std::string EncodeHeader(const std::string& text) {
  // Base64 also keeps commas, quotes and line ends of a name from being read as header syntax.
  return "=?utf-8?B?" + platform::crypto::Base64Encode(text) + "?=";
}

inline std::string MakeMessage(const entity::Mail& mail) {
  // Takes any range of addresses; a single sender is wrapped in a vector for it. The blank after
  // the line break makes the next address continue the same field.
  const auto format = [](const auto& addresses) {
    std::string text;
    for (const entity::MailAddress& address : addresses) {
      text += (text.empty() ? "" : ",\n ") + EncodeHeader(address.name) + " <" + address.mail + ">";
    }
    return text;
  };
  const entity::MailMeta& meta = *mail.meta;
  // OrigDate is in milliseconds. gmtime matches the fixed +0000: 1,500 becomes second 1, written
  // as 00:00:01 on 1 January 1970.
  const time_t seconds = meta.OrigDate / 1000;
  char date[64];
  strftime(date, sizeof date, "%a, %d %b %Y %H:%M:%S +0000", gmtime(&seconds));
  std::string message = "From: " + format(std::vector{meta.Froms}) + "\nTo: " + format(meta.Tos);
  if (!meta.Ccs.empty()) message += "\nCc: " + format(meta.Ccs);
  // Needs at least one content with a body, as the first is dereferenced unchecked; further
  // contents are not written.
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

// False also when the program cannot be started or is ended by a signal, since the status is then
// not 0.
inline bool TryNotmuch(const std::vector<std::string>& arguments) {
  std::vector<char*> argv = {const_cast<char*>("notmuch")};
  // The pointers lead into `arguments`, which outlives the call; posix_spawnp only asks for a
  // non-const type. The list must end with a null pointer.
  for (const std::string& argument : arguments) argv.push_back(const_cast<char*>(argument.c_str()));
  argv.push_back(nullptr);
  posix_spawn_file_actions_t output;
  posix_spawn_file_actions_init(&output);
  // Only the standard output is dropped, so error messages still appear.
  posix_spawn_file_actions_addopen(&output, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
  pid_t process = 0;
  int status = -1;
  const bool ended = posix_spawnp(&process, "notmuch", &output, nullptr, argv.data(), environ) == 0 &&
                     waitpid(process, &status, 0) == process;
  posix_spawn_file_actions_destroy(&output);
  return ended && status == 0;
}
inline void RunNotmuch(const std::vector<std::string>& arguments) {
  Expect(TryNotmuch(arguments), "notmuch " + arguments.front());
}

// It takes a quarter of an hour for them, so its index stays for the next run.
inline void PrepareNotmuch(int mails) {
  const std::string folder = std::filesystem::current_path() / "build/bench-search";
  const std::string settings = folder + "/notmuch", mailbox = folder + "/mails", complete = folder + "/complete";
  // Set before the early return, because searches over a finished index need the environment as
  // well.
  setenv("NOTMUCH_CONFIG", settings.c_str(), 1);
  setenv("XAPIAN_CJK_NGRAM", "1", 1);            // or it would not find Chinese
  setenv("XAPIAN_FLUSH_THRESHOLD", "20000", 1);  // mails; what it has written then stays when it is ended
  if (platform::PathExists(complete)) return;
  printf("notmuch reads the mails, which takes about a quarter of an hour, this once\n");
  fflush(stdout);
  for (const char* name : {"cur", "new", "tmp"}) Expect(platform::CreateFolder(mailbox + "/" + name), "folders");
  StoredMails maker;
  for (int number = 1; number <= mails; ++number) {
    // The ending ":2,S" is the maildir mark for a mail that has been seen.
    Write(mailbox + "/cur/" + std::to_string(number) + ":2,S", MakeMessage(*maker.Make(number)));
  }
  Write(settings, "[database]\npath=" + mailbox +
                      "\n[user]\nprimary_email=li.wei@example.com\n"
                      "[maildir]\nsynchronize_flags=false\n[new]\ntags=\n");
  constexpr int kMostTries = 5;  // it was seen to crash after a while, and goes on where it was
  // After the fifth failure `tries` is 5 and Expect fails; earlier failures lead to another
  // attempt.
  for (int tries = 1; !TryNotmuch({"new", "--quiet"}); ++tries) Expect(tries < kMostTries, "notmuch new");
  // Written last, so a run that was interrupted before does not count as finished.
  Write(complete, "");
}

}  // namespace bench
