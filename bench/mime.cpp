// Reads 10,000 messages from memory, with all parts decoded, here and in Python's email package.
// Links: protocol
#include <stdio.h>
#include <stdlib.h>

#include "bench/mails.h"
#include "bench/read_mail.h"
#include "bench/support.h"

namespace {

constexpr int kMails = 10'000, kRounds = 3;

// Says how many seconds it took and how many bytes came out.
constexpr char kPython[] = R"(
import email, struct, sys, time
data = open(sys.argv[1], "rb").read()
mails, at = [], 0
while at < len(data):
    size = struct.unpack_from("<I", data, at)[0]
    mails.append(data[at + 4:at + 4 + size])
    at += 4 + size
start, size = time.perf_counter(), 0
for mail in mails:
    for part in email.message_from_bytes(mail).walk():
        if not part.is_multipart():
            size += len(part.get_payload(decode=True))
print(time.perf_counter() - start, size)
)";

}  // namespace

int main() {
  // mkstemp writes the name it chose over the six X, so `path` names the real file from here on.
  std::string path = "/tmp/quorvane-bench-XXXXXX";
  FILE* const file = fdopen(mkstemp(path.data()), "wb");
  bench::MailMaker maker;
  std::vector<std::string> mails;
  for (int i = 0; i < kMails; ++i) {
    mails.push_back(maker.Make(i));
    // The length goes before each message in four bytes of this machine's order, which the script
    // reads as little-endian. After a message of 300 bytes at 0 it finds the next length at 304.
    const auto size = static_cast<uint32_t>(mails.back().size());
    fwrite(&size, 4, 1, file);
    fwrite(mails.back().data(), 1, size, file);
  }
  // Flushes the last messages, which the script would otherwise miss.
  fclose(file);

  // The shell gets the script between single quotes, so the script must not contain one.
  const std::string command = "python3 -c '" + std::string(kPython) + "' " + path;
  std::vector<double> ours, theirs;
  for (int round = 0; round < kRounds; ++round) {
    size_t size = 0, their_size = 0;
    ours.push_back(bench::Measure([&] {
      for (const std::string& mail : mails) size += bench::ReadMail(mail);
    }));
    FILE* const python = popen(command.c_str(), "r");
    double seconds = 0;
    const int values = fscanf(python, "%lf %zu", &seconds, &their_size);
    // pclose stands first so that it is called whatever was read. Equal totals of decoded bytes
    // show that both sides did comparable work; otherwise the times are dropped.
    if (pclose(python) != 0 || values != 2 || size != their_size) {
      fprintf(stderr, "Not the same content: %zu and %zu bytes\n", size, their_size);
      remove(path.c_str());
      return 1;
    }
    theirs.push_back(seconds);
  }
  remove(path.c_str());
  bench::Report("mime", 0.05, {bench::Median(ours), bench::Median(theirs)}, 1000, "ms");
}
