// What strangers send costs no more than it is long. A text that cost too much once is a line in the table at the end,
// with a function that reads it as the client does.
#include <gtest/gtest.h>
#include <time.h>

#include "entity/attachment_scanners.h"
#include "entity/ical_merge.h"
#include "entity/mail_address.h"
#include "entity/vcard.h"
#include "protocol/dav/multistatus.h"
#include "protocol/mime/tnef_reader.h"
#include "shared/charset.h"
#include "shared/collation.h"
#include "shared/csv_reader.h"
#include "shared/html_text.h"
#include "shared/xml.h"
#include "storage/search/tokenizer.h"
#include "tests/support/test_support.h"

namespace {

// A reader paired with a recipe for its text. Make builds the same shape at any size, so two
// measurements of one row differ in length and in nothing else.
struct Sample {
  void (*read)(const std::string& text);
  // The second one repeats, and so does each second one after it. "#" in it is another number each time.
  std::vector<std::string> pieces;

  // The size is a target for the repeated parts alone: the fixed pieces come on top and the
  // division rounds down. Numbers put in for "#" make the text longer still: "a# " with 16384 is
  // repeated 5461 times and gives about 31 KB, and with 131072 about 295 KB, which is 9.3 times as
  // much rather than 8. A row with a repeated piece needs at least one that is not empty, as their
  // summed length is the divisor.
  std::string Make(size_t size) const {
    size_t repeated = 0;
    for (size_t i = 1; i < pieces.size(); i += 2) repeated += pieces[i].size();
    std::string text;
    for (size_t i = 0; i < pieces.size(); ++i) {
      // Repeated pieces share the size: "a" and "20250701T090000," are 17 bytes together, so each
      // comes 963 times, one whole run after the other. For a fixed piece the mark stays npos, so
      // it is copied whole and a "#" in it, as in "&#", is plain text.
      const size_t times = i % 2 ? size / repeated : 1, mark = i % 2 ? pieces[i].find('#') : std::string::npos;
      for (size_t number = 0; number < times; ++number) {
        text += pieces[i].substr(0, mark);
        if (mark != std::string::npos) text += std::to_string(number) + pieces[i].substr(mark + 1);
      }
    }
    return text;
  }
};

// Of this thread alone: others may use the computer.
double Measure(void (*read)(const std::string&), const std::string& text) {
  // Time spent waiting is not counted, and neither is work that a reader would hand to another
  // thread.
  const auto now = [] {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
  };
  const double begin = now();
  read(text);
  return now() - begin;
}

// The reader takes a path, so the text has to go through a file, and writing it is part of the
// measured time. A failed ASSERT leaves this function only; Measure still returns a time.
void ReadTable(const std::string& text) {
  const test::TemporaryFolder folder;
  test::WriteText(folder / "book.csv", text);
  shared::CsvReader reader;
  ASSERT_TRUE(reader.Init(folder / "book.csv"));
  std::vector<std::string> fields;
  for (bool more = reader.ReadFirst(&fields); more; more = reader.ReadNext(&fields)) {
  }
}

void ReadMarks(const std::string& text) {
  struct Words final : platform::sql::TokenSink {
    // Tokens are dropped, so that storing them adds nothing to the cost of finding them.
    bool Add(std::string_view, int, int, bool) override { return true; }
  } words;
  storage::MakeSearchTokenizer()->Tokenize(platform::sql::Tokenizer::kDocument, text, &words);
  shared::CountWords(text, "b");
  std::string composed;
  shared::ConvertFromCharset(text, "utf-8", false, &composed);
}

void SortNames(const std::string& text) {
  // The first name is the beginning of the second, so no differing character can end the
  // comparison early.
  shared::CompareChinese(text, text + text);
}

void ReadHtml(const std::string& text) {
  const std::vector<entity::MailAttachmentPtr> files;
  shared::InlineAttachmentScanner(files).Scan(text);
  shared::MakePlainText(text);
}

// Both readers get the text and the time is their sum. Results are ignored, because a text that is
// refused must be refused cheaply too.
void ReadXml(const std::string& text) {
  shared::xml::ParseDocument(text);
  webdav::ReadMultistatus(text);
}

void ReadPackedMail(const std::string& text) {
  mime::TNEFContent content;
  mime::ReadTNEF(text, &content);
}

void ReadAddresses(const std::string& text) {
  entity::ParseMailAddressList(text);
}

// The text is tried in both places, once as the card merged in and once as the one merged into,
// since either may come from outside.
void MergeCards(const std::string& text) {
  vcard::MergeCards("BEGIN:VCARD\nFN:x\nNOTE:y\nEND:VCARD\n", {text});
  vcard::MergeCards(text, {"BEGIN:VCARD\nitem1.EMAIL:a@b\nEND:VCARD\n"});
}

void ReadCalendar(const std::string& text) {
  ical::Calendar calendar;
  calendar.Parse(text);
}

void MergeCalendars(const std::string& text) {
  // Parsed twice, so that the new summaries go into one set of events and the other keeps what the
  // text says. Without a difference there would be no edit to join.
  ical::Calendar there, edited;
  there.Parse(text);
  edited.Parse(text);
  for (const ical::EventPtr& event : edited.events) event->Summary = "x";
  ical::JoinEdits(text, there.events, edited.events);
}

// Has to stand above kSamples: globals of one file are initialized in the order of their
// definition, and rows there add to these strings.
const std::string kEvent = "BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:a\nDTSTART:20250701T090000Z\n";
const std::string kEnd = "\nEND:VEVENT\nEND:VCALENDAR\n";

// Pieces that hold zero bytes are given with their length, since a string made from a bare literal
// would end at the first zero. Rows with "#" make names that all differ, for lookups among many;
// rows without it make one long run of the same.
const Sample kSamples[] = {
    {ReadMarks, {"a", "\u0316\u0301"}},
    {ReadMarks, {"a", "\u0F73"}},  // becomes two marks
    {ReadMarks, {"a", "\u0301\uFF9E"}},
    {ReadMarks, {"a", "\u0301\u0316\u00AD"}},  // nothing is left of a soft hyphen
    {SortNames, {"", "\u0F71"}},
    {ReadHtml, {"<p>x</p ", "a# ", ">"}},
    {ReadHtml, {"<p style='background:url(", "cid:", ")'>x"}},
    {ReadXml, {"<multistatus><a ", "a#=\"\" ", "/></multistatus>"}},
    {ReadXml, {"<multistatus><a ", "xmlns:a#=\"b#\" ", "/></multistatus>"}},
    {ReadXml, {"<!DOCTYPE a [", "<!ATTLIST b a# CDATA ''>", "]><a>", "<b/>", "</a>"}},
    {ReadXml, {"<multistatus><a>&#", "1", ";</a></multistatus>"}},
    {ReadPackedMail, {{"\x78\x9F\x3E\x22\0\0", 6}, {"\2\2\x90\6\x2B\0\0\0\0\0\0", 11}, {"\2\2\x90\6\0", 5}}},
    {ReadAddresses, {"", "x ", "a@b ", ": "}},
    {ReadAddresses, {"<", "(a)", "b@c>"}},
    {MergeCards, {"BEGIN:VCARD\n", "FN:x#\n", "END:VCARD\n"}},
    {MergeCards, {"BEGIN:VCARD\n", "m#-a.EMAIL:x\n", "END:VCARD\n"}},
    {ReadTable, {"a,b\n", ",\"x"}},
    {ReadCalendar, {kEvent + "RDATE:", "/", kEnd}},
    {ReadCalendar, {kEvent + "RDATE;TZID=", "a/", ":20250701T090000" + kEnd}},
    {ReadCalendar, {kEvent + "RDATE;X=", "a", ":", "20250701T090000,", kEnd}},
    {MergeCalendars, {kEvent, "ATTENDEE:a#\n", kEnd}},
};

TEST(GrowthTest, EightTimesTheTextTakesAboutEightTimesAsLong) {
  constexpr size_t kShort = 16 << 10, kTimes = 8;
  constexpr double kMost = 3 * kTimes;  // the square would be 64
  constexpr double kLeast = 0.005;      // seconds. The square takes longer, and a short text less than can be measured
  for (const Sample& sample : kSamples) {
    const std::string brief = sample.Make(kShort), large = sample.Make(kShort * kTimes);
    double brief_costs = 1e9, large_costs = 1e9;
    bool grows = true;
    // Other load can only add time, so the least of all attempts is kept, and the first attempt
    // that passes ends the loop. Only a row that is too slow five times over fails.
    for (int attempt = 0; attempt < 5 && grows; ++attempt) {
      // The short text is read three times as its small time is the easier one to disturb, and the
      // limit is derived from it.
      for (int i = 0; i < 3; ++i) brief_costs = std::min(brief_costs, Measure(sample.read, brief));
      large_costs = std::min(large_costs, Measure(sample.read, large));
      // With 0.4 ms for the short text the large one may take 9.6 ms. With 0.01 ms the product
      // would be 0.24 ms, too little to judge by, so 5 ms is allowed.
      grows = large_costs > std::max(kMost * brief_costs, kLeast);
    }
    EXPECT_FALSE(grows) << sample.pieces[0] << " {" << sample.pieces[1] << "}: " << brief_costs << " s, then "
                        << large_costs << " s";
  }
}

}  // namespace
