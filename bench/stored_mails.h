/*
 * Makes mails from nothing but a number: the number seeds the random generator, and the draws that
 * follow choose the language, subject, people, body and attachment. Words and people come from
 * fixed functions of a rank, so a benchmark can ask for a word by its rank and know how common it
 * is. The static functions need no state; Make uses the generator and the language of the current
 * mail, so one object serves one thread at a time.
 */
#pragma once

#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail.h"

namespace bench {

// The mails of a mailbox that has been used for years, as an IMAP account stores them: 2 KB of visible text on average,
// half of them Chinese, with words as often as languages use them. The same number gives the same mail.
class StoredMails {
 public:
  static constexpr int kWords = 30'000, kChineseWords = 8'000, kPeople = 3'000;

  // The one of rank 1 is the most frequent.
  static std::string GetWord(int rank) {
    static constexpr std::string_view kConsonants = "tnsrhldcmpfgbvkwyzj", kVowels = "eaiou";
    std::string word;
    // Spreads the ranks, so that neighbours do not begin alike.
    for (unsigned rest = rank * 7919u % 857'357u, i = 0; i < (rank < 300 ? 2u : 3u); ++i, rest /= 95) {
      // 19 consonants and 5 vowels give 95 syllables, and `rest` is read as a number in base 95,
      // lowest digit first. Rank 1 gives 7919 = 83 * 95 + 34: digit 34 is "du", digit 83 is "yo",
      // so the word is "duyo". The modulus lies just below 95^3 = 857,375, so three digits hold
      // all of it.
      word += kConsonants[rest % 95 / 5];
      word += kVowels[rest % 5];
    }
    return word;
  }
  static std::string GetChineseWord(int rank) { return MakeIdeograph(rank * 31) + MakeIdeograph(rank * 7 + 5); }
  static entity::MailAddress GetPerson(int number) {
    const std::string first = GetWord(number % 400 + 1), last = GetWord(number / 4 + 500);
    const bool chinese = number % 2 == 0;
    return {chinese ? GetChineseWord(number % 700 + 1) : first + " " + last,
            first + "." + last + "@" + GetWord(number % 90 + 1000) + ".example.com"};
  }

  std::shared_ptr<entity::Mail> Make(int number) {
    // Seeding anew for every mail makes it independent of the mails made before. One more draw
    // anywhere changes all that is drawn after it.
    random_.seed(number + 1);
    chinese_ = Pick(2) == 0;
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    entity::MailMeta& meta = *mail->meta;
    meta.Subject = (Pick(3) == 0 ? "Re: " : "") + MakeText(3 + Pick(6));
    meta.Froms = meta.Sender = GetPerson(PickRank(kPeople));
    std::vector<entity::MailAddress> receivers = {{"Li Wei", "li.wei@example.com"}};
    while (Pick(3) == 0) receivers.push_back(GetPerson(PickRank(kPeople)));
    meta.Tos = receivers;
    if (Pick(5) == 0) meta.Ccs = std::vector{GetPerson(PickRank(kPeople))};
    // One mail an hour, in milliseconds. The LL is needed: from number 597 on the product does not
    // fit into 32 bits.
    meta.OrigDate = meta.ReceivedDate = 1'400'000'000'000 + number * 3'600'000LL;
    meta.MessageId = std::to_string(number) + "." + std::to_string(random_()) + "@example.com";
    meta.Unread = Pick(10) == 0;
    AddBody(mail.get());
    if (Pick(5) == 0) AddAttachment(mail.get());
    // Reads the body, so AddBody has to come first.
    meta.Size = static_cast<int64_t>(mail->contents.front()->OrigBody->size()) + 1000;
    return mail;
  }

 private:
  static std::string MakeIdeograph(int number) {
    // Every third character from U+4E00 up to U+6B49, all of which take three bytes in UTF-8.
    // Number 31 gives U+4E5D, the bytes E4 B9 9D.
    const char32_t character = 0x4E00 + number % 2500 * 3;
    return {static_cast<char>(0xE0 | character >> 12), static_cast<char>(0x80 | (character >> 6 & 0x3F)),
            static_cast<char>(0x80 | (character & 0x3F))};
  }

  int Pick(int below) { return static_cast<int>(random_() % below); }
  // The n-th word of a language is used 1/n times as often as the first.
  int PickRank(int count) {
    // An even draw between 0 and ln(count), raised and cut off, gives rank n with a chance of
    // ln((n + 1) / n) / ln(count), which is close to 1/n. For 40, the middle draw 1.84 gives 6.3
    // and so 6: about half of the results are 6 or less.
    return static_cast<int>(std::exp(std::uniform_real_distribution<>(0, std::log(count))(random_)));
  }

  std::string MakeText(int words) {
    std::string text;
    for (int i = 1; i <= words; ++i) {
      text += chinese_ ? GetChineseWord(PickRank(kChineseWords)) : GetWord(PickRank(kWords));
      // Leaves before the separator, so that no text ends with a blank or a comma.
      if (i == words) break;
      if (chinese_) {
        if (i % 7 == 0) text += "，";
      } else {
        text += i % 12 == 0 ? ". " : " ";
      }
    }
    return text;
  }

  void AddBody(entity::Mail* mail) {
    std::string html = "<html><body style=\"font-family:sans-serif\">";
    for (int paragraph = 1 + PickRank(40); paragraph > 0; --paragraph) {
      html += "<p style=\"margin:0 0 10px 0\">" + MakeText(10 + Pick(60)) + "</p>\r\n";
    }
    const auto content = std::make_shared<entity::IMFMailContent>();
    content->Charset = "utf-8";
    content->RemoteId = "1";
    content->OrigBody = std::make_shared<std::string>(html + "</body></html>");
    mail->contents.push_back(content);
  }

  void AddAttachment(entity::Mail* mail) {
    const auto attachment = std::make_shared<entity::IMFMailAttachment>();
    attachment->Name = MakeText(2) + ".pdf";
    attachment->ContentType = "application/pdf";
    attachment->RemoteId = "2";
    attachment->Size = 10'000 + Pick(1'000'000);
    mail->attachments.push_back(attachment);
    mail->meta->HasAttachments = true;
  }

  // Its state is a single number, which makes the seeding for every mail cheap.
  std::minstd_rand random_;
  bool chinese_ = false;
};

}  // namespace bench
