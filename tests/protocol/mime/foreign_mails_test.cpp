/*
 * Reads a table of stored mails with the message parser and compares what a reader would see with
 * what the table expects. Each row gives the name of a mail, the first and last words of its
 * visible text, and its attachments joined into one string. The single test takes each row through
 * the same steps: load, parse, examine the bodies, extract and normalise the text, collect the
 * file names. All mails share one temporary folder for their attachments.
 */
#include <gtest/gtest.h>

#include "entity/mail_summary.h"
#include "entity/part_kinds.h"
#include "entity/visible_text.h"
#include "protocol/mime/message_parser.h"
#include "shared/text.h"
#include "tests/support/test_support.h"

namespace mime {
namespace {

// An empty begin has a meaning of its own: the mail must then have no visible text at all.
struct ForeignMail {
  const char* name;   // in data/mails
  const char* begin;  // of what a reader sees
  const char* files;  // in the order of the message; a picture that stands in the text is "<name>"
  // Every text ends with the empty string, so a row without this value checks only the beginning.
  const char* end = "";
};

// Texts are written as they look after whitespace has been normalised, so a line break in the mail
// is a single blank here. A name such as attachment-2.txt is one that the parser makes up for a
// part that brings no name.
constexpr ForeignMail kMails[] = {
    {"alternative_without_parts", "Foo AAA", ""},
    {"badly_folded_header", "A text section", "7DDA4_foo_9E5D72.zip"},
    {"boundary_within_boundary", "Please see attachment for report", "Daily_Stats-2022-05-12-0700.pdf"},
    {"byte_order_mark", "Invoice details as follows.", "NO_B_548_KUFN530642878_09_15_2018.doc"},
    {"charset_named_twice", "Test of HTML section", "<favicon.png>"},
    {"delivery_failed", "This report relates to a message", "attachment-2.txt, [scr] yeah for Ians!!.eml",
     "Reason: recipient reached disk quota"},
    {"digest_of_a_list", "Send Ppp mailing list submissions to",
     "[Ppp] testing #1.eml, attachment-3.2.eml, [Ppp] testing #3.eml, [Ppp] testing #4.eml, [Ppp] testing #5.eml",
     "hello hello hello hello hello _______________________________________________ Ppp mailing list Ppp@zzz.org "
     "http://www.zzz.org/mailman/listinfo/ppp"},
    {"double_semicolon", "The worse part", ""},
    {"euro_charset", "Hallo, das ist eine Testnachricht mit 8 Bit Sönderzäichen", ""},
    {"euro_sign", "7bit content with euro € symbol", ""},
    {"external_body", "Blah blah blah", "attachment-2.1, draft-ietf-mboned-mix-00.txt"},
    {"file_name_in_koi8", "", "Список.doc"},
    {"forwarded_as_a_whole", "Testing email forwarding with", "ForwardingTest.eml"},
    {"forwarded_twice", "This is the original message.", "Fwd- hello world.eml"},
    {"headers_of_what_came_back", "This is the mail system at host", "attachment-2.txt, attachment-3.txt",
     "limit 10485760 of server cluster.thor.test.co[82.197.78.148]"},
    {"name_in_brackets", "Thank you for booking with easyHotel.", "Invoice_(302232133150612).pdf"},
    {"name_in_raw_gbk", "Text part", "管理.doc"},
    {"name_in_raw_latin1", "Attachment Test", "attachment.äöü"},
    {"named_text_behind", "Simple text.", "test.pdf, test.txt", "Simple text."},
    {"named_texts", "a simple kind of mirror", "msg.txt", "to reflect upon our own"},
    {"only_a_table", "", "test.csv"},
    {"part_without_type", "An HTML section", ""},
    {"picture_id_without_brackets", "Hey there! Having a wonderful time... take a look!", "<bluedot.jpg>"},
    {"pictures_between_texts", "Text text text. Text text text.", "wibble.JPG, wibble2.JPG"},
    {"pictures_nobody_names", "HTML text.", "image001.png, image002.png"},
    {"related_twice", "html1 html2", ""},
    {"signed_inside", "Section one Section two", "signature.asc"},
    {"similar_boundaries", "Section one An HTML section", ""},
    {"transfer_encodings",
     "This is a 7bit encoded message. ¡This is a Quoted Printable encoded message! This is a Base64 encoded message.",
     "", "This has no Content-Transfer-Encoding: header."},
    {"type_without_subtype", "Dear, We received your payroll", "payroll_report_429047_10092013.zip"},
    {"utf8_named_ascii", "Using Unicode/UTF-8, you can write in emails", "", "Yen [jɛn], Yoga [ˈjoːgɑ]"},
};

// Mails of other projects' test suites: what is text, what is a picture within, what is a file, and in which charset.
TEST(ForeignMails, AreShownAsTheirSendersMeantThem) {
  const test::TemporaryFolder folder;
  for (const ForeignMail& expected : kMails) {
    const std::string path = test::DataFile("mails/" + std::string(expected.name) + ".eml");
    const auto raw = std::make_shared<std::string>(test::ReadText(path));
    // An empty text would still parse into a mail without an error, so it is caught here, where
    // the message can show the path.
    ASSERT_FALSE(raw->empty()) << path;
    const auto mail = MessageParser::Create(raw, {7, entity::kPop}, folder.path())->ParseNow();
    ASSERT_TRUE(mail) << path;
    shared::ExamineMailBodies(mail.get());
    std::string text = entity::GetVisibleText(mail->contents), files;
    shared::NormalizeWhitespace(&text);
    EXPECT_TRUE(text.starts_with(expected.begin) && text.ends_with(expected.end)) << expected.name << ": " << text;
    // starts_with and ends_with accept any text when the expected string is empty. For
    // "only_a_table" a stray word would pass the line above and fail only here.
    EXPECT_EQ(text.empty(), std::string_view(expected.begin).empty()) << expected.name << ": " << text;
    for (const auto& attachment : mail->attachments) {
      const bool is_within = attachment->AttachmentType == entity::kInlineFile;
      // One string checks names, number, order and kind at once: a picture in the text gives
      // "<bluedot.jpg>", two separate files give "wibble.JPG, wibble2.JPG".
      files += (files.empty() ? "" : ", ") + (is_within ? "<" + attachment->Name + ">" : attachment->Name);
    }
    EXPECT_EQ(files, expected.files) << expected.name;
  }
}

}  // namespace
}  // namespace mime
