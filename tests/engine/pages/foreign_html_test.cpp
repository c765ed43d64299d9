/*
 * Checks how the HTML or text of a received mail is made fit for the client's own pages.
 * MakeBodyDocument gives the whole page for reading, MakeBodyHtml the piece that goes into an
 * answer or a draft. Most tests build a mail from a string and count certain pieces in the result.
 * They cover the links to attached pictures, addresses that must not get through, very long texts,
 * a mail that ended the client before, and repairs for fonts.
 */
#include "engine/pages/foreign_html.h"
#include "entity/part_kinds.h"

#include <gtest/gtest.h>

#include "entity/mail_summary.h"
#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "entity/visible_text.h"
#include "shared/json.h"
#include "shared/scheme_url.h"
#include "tests/support/last_run.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

// Makes a mail of account 7 with three pictures. The first two have a local path; the third has
// none, as if it were still to be downloaded.
entity::Mail MakeMail(const std::string& html) {
  entity::Mail mail;
  mail.meta = std::make_shared<entity::MailMeta>();
  mail.meta->account_id = 7;
  auto content = std::make_shared<entity::IMFMailContent>();
  content->Charset = "utf-8";
  content->OrigBody = std::make_shared<std::string>(html);
  mail.contents = {content};
  int64_t id = 0;
  for (const char* name : {"a@x", "b(1)@x", "missing@x"}) {
    auto part = std::make_shared<entity::IMFMailAttachment>();
    part->LocalId = ++id;
    part->AttachmentType = 1;
    part->Name = "p.png";
    part->ContentId = name;
    part->LocalPath = id < 3 ? "here" : "";
    mail.attachments.push_back(part);
  }
  return mail;
}

// The address a picture of MakeMail must get in the page, with the same account and name.
std::string NamePart(int64_t id) {
  return MakeSchemeResourceUrl(SchemeUrlKind::kMailPart, 7, id, "p.png");
}

size_t Count(const std::string& text, const std::string& piece) {
  size_t count = 0;
  // Moves on by one character, so overlapping finds count as well.
  for (size_t at = text.find(piece); at != std::string::npos; at = text.find(piece, at + 1)) ++count;
  return count;
}

TEST(ForeignHtmlTest, LinksThePicturesThatAreHere) {
  // Mixes quoting styles, capitals and a content id written with a blank, once plain and once as
  // %20. "cid:other" belongs to no part, and the "cid:" between the tags is mere text.
  const entity::Mail mail = MakeMail(
      "<body background=CID:a@x><img src='cid:b%20(1)@x'><img src=\"cid:missing@x\"><img src=cid:other>"
      "<p style=\"background:url('cid:a@x')\">cid:</p><p style='background:url(cid:a@x)'>"
      "<a href=\"cid:b (1)@x\">a</a></body>");
  const std::string shown = MakeBodyDocument(mail), quoted = MakeBodyHtml(mail);
  const std::string a = NamePart(1), b = NamePart(2);
  // a@x stands in one background attribute and two style addresses, which makes 3. The second
  // picture is used by an image and by a link.
  EXPECT_EQ(Count(shown, a), 3u) << shown;
  EXPECT_EQ(Count(shown, b), 2u) << shown;
  EXPECT_EQ(Count(shown, "cid:missing@x"), 1u);
  std::string policy = "img-src ";  // also for the one that has yet to come
  // Cuts each address after its last slash, so the policy allows the folder of a part and not one
  // file name.
  for (const int64_t id : {1, 2, 3}) policy += NamePart(id).substr(0, NamePart(id).rfind('/') + 1) + " ";
  EXPECT_EQ(Count(shown, policy + "http: https: data:;"), 1u) << shown;
  // Only what becomes "cid:" again when the text is sent.
  EXPECT_EQ(Count(quoted, a), 3u) << quoted;
  // The link is left out here, so just the image counts.
  EXPECT_EQ(Count(quoted, b), 1u) << quoted;
  EXPECT_TRUE(quoted.starts_with("<body")) << quoted;
}

// A stranger's picture with an address of ours would send that attachment to him with the answer.
TEST(ForeignHtmlTest, NamesNothingOfOurs) {
  const std::string html = MakeBodyHtml(
      MakeMail("<img src='quorvane://webui/mailpart/1/55/x'><img src=' QUORVANE:/webui/mailpart/1/55/x'>"
               "<p style='background:url(quorvane://webui/mailpart/1/55/x)'>"
               "<style>p{background:url(\\71uorvane://webui/mailpart/1/55/x)}</style>"
               "<a href='javascript:x()'>a</a><form action='https://x'><input></form><script>x()</script>"));
  for (const char* piece : {"mailpart", "javascript", "action", "script"}) EXPECT_EQ(Count(html, piece), 0u) << html;
}

TEST(ForeignHtmlTest, JsonCannotLeaveItsElement) {
  // Holds an end tag, a comment opening, the line separators U+2028 and U+2029, and a harmless
  // dash. The first two could end or upset the script element around the JSON.
  const std::string text = "</script><!--\xE2\x80\xA8\xE2\x80\xA9\xE2\x80\x94";
  const std::string escaped = EscapeJsonForPage(shared::JsonWrite(shared::Json(text)));
  EXPECT_EQ(escaped.find('<'), std::string::npos);
  EXPECT_EQ(escaped.find("\xE2\x80\xA8"), std::string::npos);
  // The escapes are still JSON: reading them gives the same text back. The brackets make it an
  // array, whose first item is compared.
  EXPECT_EQ(shared::JsonRead("[" + escaped + "]").items().at(0).text(), text);
}

// What is laid out before it is read tells nobody outside.
TEST(ForeignHtmlTest, AsksNobodyAhead) {
  // The flag tells whether the whole page is held. A plain image can be held on its own and a link
  // loads nothing by itself. Addresses in styles, in a background attribute or in srcset hold the
  // page; \75 is the letter u in CSS.
  const std::pair<const char*, bool> cases[] = {
      {"<p>Boats<img src='https://x.example/a.png?me=1&b=2' width=30>", false},
      {"<p>Boats<img src='cid:a@x'><a href='https://x.example/'>more</a>", false},
      {"<style>p { background: url(https://x.example/a.png) }</style><p>Boats", true},
      {"<p style='background: \\75rl(https://x.example/a.png)'>Boats", true},
      {"<table background='https://x.example/a.png'><tr><td>Boats</table>", true},
      {"<img srcset='https://x.example/a.png 1x'>Boats", true},
  };
  for (const auto& [html, held] : cases) {
    const std::string document = MakeBodyDocument(MakeMail(html), true);
    EXPECT_EQ(document.contains(" held\">"), held) << document;
    // A held page may load nothing from outside, so its policy lacks these sources.
    EXPECT_EQ(Count(document, "http: https: data:;"), held ? 0u : 1u) << html;
    EXPECT_FALSE(!held && document.contains("src=\"https")) << document;
  }
  // The image keeps its address in data-held, with & written as &amp;amp;, so it can be loaded
  // later.
  EXPECT_EQ(
      Count(MakeBodyDocument(MakeMail(cases[0].first), true), "data-held=\"https://x.example/a.png?me=1&amp;b=2\""),
      1u);
}

// A text that is all line ends took the client 200 times its size.
TEST(ForeignHtmlTest, OfALongTextTheBeginningIsShown) {
  // Five million characters in one attribute. The mail must still count as whole, so that "the
  // end" is not cut off.
  const std::string picture = "<img src='data:image/png;base64," + std::string(5'000'000, 'A') + "'>";
  std::string table = "<table>";
  while (table.size() < 20'000'000) table += "<tr><td>1<td>2";
  const struct {
    std::string text;
    bool is_plain, is_whole;
  } cases[] = {
      {std::string(20'000'000, '\n'), true, false},
      {std::string(20'000'000, 'w'), true, false},
      {"<b>&amp; a line\n" + std::string(1'000'000, 'w'), true, true},
      {table, false, false},
      {std::string(20'000'000, 'w'), false, false},
      {"<p>Boats</p>" + picture + "the end", false, true},
  };
  // A mail shown in part carries one link to its full content, made of account 7 and mail 12. Its
  // page stays below 12,000,000 characters although the text has 20,000,000. A whole one may grow
  // by 100,000 at most.
  for (const auto& [text, is_plain, is_whole] : cases) {
    entity::Mail mail = MakeMail(text);
    mail.meta->LocalId = 12;
    mail.contents[0]->ContentType = is_plain ? entity::kPlainBody : entity::kHtmlBody;
    const std::string document = MakeBodyDocument(mail);
    const std::string start = text.substr(0, 20);
    EXPECT_EQ(Count(document, "quorvane://webui/mailcontent/7/12/"), is_whole ? 0u : 1u) << start;
    EXPECT_LT(document.size(), is_whole ? text.size() + 100'000 : 12'000'000) << start;
    // In plain text markup is shown as written: "<b>" becomes "&lt;b&gt;", "&amp;" becomes
    // "&amp;amp;" and the line end a "<br>".
    EXPECT_EQ(document.contains("&lt;b&gt;&amp;amp; a line<br>"), is_plain && is_whole) << start;
  }
}

TEST(ForeignHtmlTest, AMailThatEndedTheClientIsLeftAloneAndOpensAsText) {
  const test::TemporaryFolder folder;
  const std::string html = "<p>Boats<img src='https://x.example/a.png'>";
  entity::Mail mail = MakeMail(html), other = MakeMail(html + "others");
  // Plays a start after a crash that happened while this very body was being read. The number
  // comes from the contents, so the other mail is not affected.
  test::BeginAfterCrash(folder / "reading", entity::GetReadingNumber(mail.contents));
  shared::ExamineMailBodies(&mail);
  EXPECT_EQ(*mail.meta->Summary, " ");
  EXPECT_EQ(MakeBodyDocument(mail, true), "") << "nobody has opened it";
  // When the user opens it, its words are shown without markup, so the picture is gone.
  for (const std::string& text : {MakeBodyDocument(mail), MakeBodyHtml(mail)}) {
    EXPECT_TRUE(text.contains("Boats") && !text.contains("a.png")) << text;
  }
  EXPECT_EQ(Count(MakeBodyDocument(mail), " as-text\""), 1u) << "the page does not offer it as it was sent";
  shared::ExamineMailBodies(&other);
  EXPECT_EQ(*other.meta->Summary, "Boatsothers");
  EXPECT_EQ(Count(MakeBodyDocument(other), "a.png"), 1u);
  // Now the crash came while the words were being taken out. The source is then returned as it is,
  // with a line end added.
  test::BeginAfterCrash(folder / "words", entity::GetNumberOfWords(mail.contents));
  EXPECT_EQ(entity::GetVisibleText(mail.contents), html + "\n") << "even its words have ended the client";
}

// The font that stands for all without serifs lacks some letters; by its name it has them.
TEST(ForeignHtmlTest, PolishTextsNameTheFontThatHasTheirLetters) {
  const std::string styles = "<style>p { font-family: Arial, sans-serif }</style><p style=\"font: 12px sans-serif\">",
                    polish = MakeBodyHtml(MakeMail(styles + "Za\u017C\u00F3\u0142\u0107, sans-serif"));
  // Two places change, the style element and the style attribute. The "sans-serif" in the text
  // itself stays, or there would be three.
  EXPECT_EQ(Count(polish, " Noto Sans CJK SC,sans-serif"), 2u) << polish;
  EXPECT_EQ(MakeBodyHtml(MakeMail(polish)), polish) << "a draft comes back often";
  // German and Chinese letters do not ask for the change.
  EXPECT_EQ(Count(MakeBodyHtml(MakeMail(styles + "Gr\u00FC\u00DFe, \u4E2D\u6587")), "CJK"), 0u);
}

// The font of the marks does not see the letters behind an opening one when they are bold.
TEST(ForeignHtmlTest, QuotesBeforeBoldWesternWordsStandAlone) {
  const std::string english = MakeBodyHtml(MakeMail("He said “<b>fine</b>” and “<span><i>good</i></span>”."));
  // Both opening marks stand right before an element and get a span of their own.
  EXPECT_EQ(Count(english, ">“</span><"), 2u) << english;
  EXPECT_EQ(MakeBodyHtml(MakeMail(english)), english) << "a draft comes back often";
  // No change when the text holds Chinese, when a block element follows the mark, or when the mark
  // stands directly before letters.
  for (const char* other : {"Excel “<b>数据</b>”, it’s", "He said “<div>fine</div>”", "“fine”, he <b>said</b>"}) {
    EXPECT_EQ(Count(MakeBodyHtml(MakeMail(other)), "“</span>"), 0u) << other;
  }
}

}  // namespace
}  // namespace qx
