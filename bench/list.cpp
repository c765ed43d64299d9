// Opens a folder of 100,000 mails to its first page and to the one in its middle; the same with 1,000 mails.
// Links: storage
#include "bench/stored_mails.h"
#include "bench/support.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/files/files.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace {

// Fills one storage with 1,000 mails and another with 100,000, then opens each of them again and
// again and reads a page from the top and one from the middle. The medians show whether a page
// gets slower as the folder grows. The worse of the two ratios is reported.
constexpr int kPage = 50, kRounds = 15;

using bench::Expect;

struct Pages {
  double first = 0, middle = 0;  // seconds
};

// Each time with a storage that was just opened.
Pages Measure(const std::string& folder, int count) {
  // The storage that writes is closed at the end of the block, so the rounds below start with
  // freshly opened ones.
  bench::StoredMails mails;
  int64_t middle = 0;
  {
    storage::AccountStorage storage({1, entity::kImap}, folder);
    Expect(storage.Initialize(), "Opening");
    std::vector<std::shared_ptr<entity::MailMeta>> metas;
    for (int i = 0; i < count; ++i) {
      metas.push_back(mails.Make(i)->meta);
      metas.back()->Mailbox = "INBOX";
      metas.back()->Summary = std::make_shared<const std::string>("请查收附件中的会议纪要, the minutes of the meeting");
    }
    // The date of the mail halfway, index 50,000 of 100,000, serves as the bound from which the
    // middle page is read.
    middle = metas[static_cast<size_t>(count) / 2]->ReceivedDate;
    Expect(storage.mailmeta_provider()->InsertMailMetas(metas), "Saving");
  }
  std::vector<double> first, in_middle;
  for (int i = 0; i < kRounds; ++i) {
    storage::AccountStorage storage({1, entity::kImap}, folder);
    Expect(storage.Initialize(), "Opening");
    entity::MailMetas page;
    const auto read = [&](int64_t before) {
      return bench::Measure([&] {
        // A page that is not full counts as a failure, so count must leave at least 50 mails
        // beyond the middle.
        Expect(storage.mailmeta_provider()->GetMailsOfMailbox("INBOX", before, kPage, 0, &page) && page.size() == kPage,
               "Listing");
      });
    };
    // Both reads share one storage, the first page before the middle one, so only the first meets
    // it untouched.
    first.push_back(read(0));
    in_middle.push_back(read(middle));
  }
  return {bench::Median(first), bench::Median(in_middle)};
}

}  // namespace

int main() {
  platform::ExitManager exit_manager;
  platform::PlainLoop loop;
  const std::string folder = platform::CreateTemporaryFolder("/tmp", "quorvane-bench-");
  const Pages small = Measure(folder + "/small", 1000), large = Measure(folder + "/large", 100'000);
  platform::DeletePath(folder, true);
  printf("list: first page %.2f ms, middle page %.2f ms (goal at most 20 ms each)\n", large.first * 1e3,
         large.middle * 1e3);
  // With 3 ms against 2 for the first page and 12 against 4 for the middle one, the ratios are 1.5
  // and 3, and the middle page is reported.
  const bool first_is_worse = large.first / small.first > large.middle / small.middle;
  bench::Report("list", 2,
                first_is_worse ? bench::Times{large.first, small.first} : bench::Times{large.middle, small.middle}, 1e3,
                "ms");
}
