/*
 * Checks how the HTML of a mail is read and rewritten: summaries, the sorting of attachments,
 * links to huge attachments, and picture addresses that become cid: references. MakeMail and
 * MakeAttachment build small mails in memory; the code under test then fills the mail, edits an
 * HTML string in place or returns what it found. Results are mostly joined into one string, so a
 * comparison covers order as well as content. Three tests share kMakerBlock and depend on exactly
 * which of its links count.
 */
#include <gtest/gtest.h>

#include <ctime>

#include "entity/attachment_scanners.h"
#include "entity/huge_attachment_blocks.h"
#include "entity/mail.h"
#include "entity/mail_summary.h"
#include "entity/page_html.h"
#include "entity/part_kinds.h"
#include "shared/scheme_url.h"

namespace shared {
namespace {

constexpr std::string_view kMakerBlock =
    "<div id=\"divBrellinBigAttach\"><a href=\"https://h/1?a=1&amp;amp;b=2\" download expiretime=\"1700000000\" "
    "filesize=\"5\" filename=\"报告.zip\">x</a><a download=https://h/2 expiretime=1700000000000 filesize=6 "
    "filename=b></a>"
    "<a download=https://h/2 expiretime=1700000000 filesize=6 filename=b></a><a href=https://h/3 expiretime=0 "
    "filesize=6></a><a download=javascript:x expiretime=1 filesize=1></a></div>";

entity::MailAttachmentPtr MakeAttachment(int64_t id, std::string content_id, int type) {
  auto attachment = std::make_shared<entity::IMFMailAttachment>();
  attachment->LocalId = id;
  attachment->account_id = 1;
  attachment->ContentId = std::move(content_id);
  attachment->AttachmentType = type;
  return attachment;
}

// Contents keep the order of the list, which decides whose text becomes the summary. They are made
// for IMAP because a test below casts one to IMFMailContent by reference, which throws for another
// class. LocalId 9 returns as MailId of the huge attachments.
std::shared_ptr<entity::Mail> MakeMail(std::initializer_list<std::pair<uint8_t, std::string>> bodies) {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->LocalId = 9;
  for (const auto& [type, body] : bodies) {
    auto content = entity::CreateMailContentForAccountType(entity::kImap);
    content->ContentType = type;
    content->OrigBody = std::make_shared<std::string>(body);
    mail->contents.push_back(std::move(content));
  }
  return mail;
}

std::string Describe(const HtmlAttachmentScanner::HugeAttachments& attachments) {
  std::string text;
  for (const auto& a : attachments) {
    text += a->Name + ' ' + a->HudgeAttachUrl + ' ' + std::to_string(a->Size) + ' ' +
            std::to_string(a->HudgeAttachExpiredDate) + ' ' + std::to_string(a->huge_type) + '\n';
  }
  return text;
}

TEST(MailSummaryTest, ComesFromTheBody) {
  const std::pair<std::string, std::string> cases[] = {
      {"<p>Dear&nbsp;all,</p>\r\n<p>  see\tyou </p>", "Dear all, see you"},
      {"<p>" + std::string(150, 'x') + "</p>", std::string(100, 'x')},
      {" \r\n ", "plain"},  // which nothing hides
      {"it&#146;s &copy5 &eacute &#x80;&#32;&notit; &hearts; a&b&unknown; &", "it’s ©5 é € ¬it; ♥ a&b&unknown; &"},
  };
  // Both kinds of body are present, so the result shows which was used: HTML wins unless it is
  // blank. 150 letters are cut to 100. In the last case &#146; and &#x80; are read as Windows-1252
  // and give ’ and €, &copy5 works without its semicolon, &notit; matches by its prefix &not, and
  // &unknown; stays as written.
  for (const auto& [html, summary] : cases) {
    const auto mail = MakeMail({{0, "plain"}, {1, html}});
    BuildMailSummary(mail);
    EXPECT_EQ(*mail->meta->Summary, summary);
  }
  const auto plain = MakeMail({{0, "\xBB\xE1\xD2\xE9\r\n<10:00>"}});
  // The bytes are GB2312, so Charset must be set before the summary is built. Plain text is not
  // parsed as markup, which is why <10:00> survives; the line break turns into a space in Summary
  // but stays in plain_text.
  dynamic_cast<entity::IMFMailContent&>(*plain->contents[0]).Charset = "gb2312";
  BuildMailSummary(plain);
  EXPECT_EQ(*plain->meta->Summary, "会议 <10:00>");
  EXPECT_EQ(*plain->plain_text, "会议\r\n<10:00>");
  const auto empty = MakeMail({});
  BuildMailSummary(empty);
  EXPECT_EQ(*empty->meta->Summary, "");
  BuildMailSummary(nullptr);
}

TEST(MailSummaryTest, BodiesTellOfAttachments) {
  const auto mail = MakeMail({{1, "a<img src=\"CID:image10\"><td background=cid:x%20y@h>"},
                              {1, "b<img src=\"cid:second\">mention of image1 " + std::string(kMakerBlock)}});
  for (const auto& [id, type] : {std::pair{"image1", 1}, {"image10", 2}, {"second", 2}, {"x y@h", 1}, {"", 1}}) {
    mail->attachments.push_back(MakeAttachment(1, id, type));
  }
  ExamineMailBodies(mail.get());
  std::string types;
  for (const auto& attachment : mail->attachments) types += std::to_string(attachment->AttachmentType);
  // One digit per attachment: 1 if a body shows it, 2 if not. image1 drops to 2, since neither the
  // longer id image10 nor a mention in the text is a reference to it. image10 matches in spite of
  // the capital CID:, x%20y@h is decoded first, and an empty ContentId becomes 2.
  EXPECT_EQ(types, "21112");
  EXPECT_EQ(*mail->meta->Summary, "a");
  ASSERT_EQ(mail->huge_attachments.size(), 2u);
  EXPECT_EQ(mail->huge_attachments[0]->MailId, 9);
  EXPECT_TRUE(mail->meta->HugeAttachmentChecked && mail->meta->HasAttachments);
  // A second pass over the same mail must not append the links again.
  ExamineMailBodies(mail.get());
  EXPECT_EQ(mail->huge_attachments.size(), 2u);
}

TEST(HtmlAttachmentScannerTest, ReadsBlocksOfWebmailServices) {
  const std::pair<std::string, std::string> cases[] = {
      {std::string(kMakerBlock), "报告.zip https://h/1?a=1&b=2 5 1700000000 1\nb https://h/2 6 1700000000 1\n"},
      {"<div id=QQMailBigAttach><span downloadlink='https://q/1?fsize=1.5M&x' expiretime=4294967295><a href=#>a &amp; "
       "b</a>"
       "</span><span downloadlink='https://q/2?fsize=9' expiretime=1700000000><a href=#>c</a><b><span>(2K, "
       "soon)</span></b>"
       "</span><span downloadlink='https://q/3' expiretime=-5><a href=#>d</a></span></div>",
       "a & b https://q/1?fsize=1.5M&x 1572864 -1 2\nc https://q/2?fsize=9 2048 1700000000 2\n"},
      {"<div "
       "id=divEditorAttachLink><xmp>{\"type\":\"bigattach\",\"size\":7,\"time\":1700000000000,\"url\":\"https://e/1\","
       "\"name\":\"e\"}</xmp><xmp>{\"type\":\"other\",\"size\":7,\"time\":1,\"url\":\"https://e/2\"}</xmp><xmp>{</"
       "xmp><div id=divBrellinBigAttach><a download=https://h/1 expiretime=1700000000 filesize=8 filename=f></a></div>"
       "</div>",
       "e https://e/1 7 1700000000 3\nf https://h/1 8 1700000000 1\n"},
  };
  // In the QQMailBigAttach case fsize=1.5M gives 1.5 * 1048576 = 1572864, while fsize=9 has no
  // unit and the text (2K, soon) supplies 2048. The time 4294967295 becomes -1. In the
  // divEditorAttachLink case 1700000000000 milliseconds become 1700000000 seconds, an xmp of
  // another type or with broken JSON is passed over, and the block nested inside still yields its
  // link.
  for (const auto& [html, expected] : cases) {
    HtmlAttachmentScanner scanner;
    scanner.Scan(html);
    EXPECT_EQ(Describe(scanner.huge_attachments()), expected);
  }
  uint64_t size = 0;
  // Refused in turn: no text, no unit, a negative size, no number, a size beyond 64 bits, not a
  // number, and an unknown unit.
  for (const char* text : {"", "5", "-1M", "M", "1e300G", "nanM", "5X"}) EXPECT_FALSE(ParseSizeWithUnit(text, &size));
}

// The page nests 1,000 unclosed blocks before 250,000 tags. Reading the remainder anew for each
// block would take 250,000,000 steps against some 251,000 for a single pass, which is the
// difference the time limit detects.
TEST(HtmlAttachmentScannerTest, BlocksWithinOthersAreReadOnce) {
  for (const std::string start : {"<div id=divEditorAttachLink>", "<span downloadlink=x expiretime=1>"}) {
    std::string html = start.starts_with("<span") ? "<div id=QQMailBigAttach>" : "<xmp></xmp>";
    for (int i = 0; i < 1'000; ++i) html += start;
    for (int i = 0; i < 250'000; ++i) html += "<br>";
    const std::clock_t begin = std::clock();
    HtmlAttachmentScanner().Scan(html);
    EXPECT_LT(std::clock() - begin, 3 * CLOCKS_PER_SEC) << start;  // a plain build takes a tenth of it
  }
}

// Pages that were saved as mails name their pictures as they did in the web.
TEST(HtmlAttachmentScannerTest, PicturesAreAlsoNamedByTheirAddress) {
  std::string html = "<img src='http://e.com/a.png?x&amp;y'><img src=b.png><img src=c.png><img src=cid:d%25@h>";
  const auto mail = MakeMail({{1, html}});
  for (const char* id : {"http://e.com/a.png?x&y", "b.png", "d%@h", "other.png"}) {
    mail->attachments.push_back(MakeAttachment(1, id, 2));
  }
  ExamineMailBodies(mail.get());
  std::string types;
  for (const auto& attachment : mail->attachments) types += std::to_string(attachment->AttachmentType);
  EXPECT_EQ(types, "1112");
  // The mail holds its own copy of the body, so html is still unchanged here. An address that
  // names an attachment is rewritten as cid: with its & escaped again; c.png has no attachment and
  // keeps its form, as does the address that already is a cid:.
  LocationLinker(&html, mail->attachments);
  EXPECT_EQ(html,
            "<img src=\"cid:http://e.com/a.png?x&amp;y\"><img src=\"cid:b.png\"><img src=c.png><img src=cid:d%25@h>");
}

TEST(HtmlAttachmentScannerTest, PicturesOfOursBecomeParts) {
  const auto name_part = [](int64_t id) {
    return qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailPart, 1, id, "a b.png", 300);
  };
  std::string html = "<img src='" + name_part(55) +
                     "'><table background=quorvane://webui/mailvpart/0/-3/part.do><tr><td><img src=\"" + name_part(56) +
                     "\"><img src=\"https://e.com/x\"></table>";
  const std::vector<entity::MailAttachmentPtr> attachments = {MakeAttachment(55, "known@h", 1),
                                                              MakeAttachment(56, "\"onerror=x", 1)};
  InlineImageCidScanner scanner(&html, attachments);
  ASSERT_EQ(scanner.content_ids().size(), 3u);
  // The key is the account and part number from the address. Part -3 has no attachment to lend a
  // ContentId, so one is made up, and the HTML must carry the same id for the picture to be found.
  const std::string made = scanner.content_ids().at({0, -3});
  EXPECT_TRUE(made.ends_with("@quorvane"));
  // The quote inside the second ContentId has to come out as &quot;, or it would end the src
  // attribute and turn onerror into an attribute of its own.
  EXPECT_EQ(html, "<img src=\"cid:known@h\"><table background=\"cid:" + made +
                      "\"><tr><td><img src=\"cid:&quot;onerror=x\"><img src=\"https://e.com/x\"></table>");
}

TEST(HtmlAttachmentScannerTest, BackgroundsOfOursBecomePartsToo) {
  const std::string url = qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailPart, 1, 55, "a.png");
  // The address stands in a style element, in a style attribute and as visible text. The first two
  // are rewritten with their kind of quotes kept; the visible text is no reference and stays. Part
  // 56 is not among the attachments, so its address stays as well.
  std::string html = "<style>p { background: url(\"" + url + "\") }</style><p style=\"color:red;background:url(&quot;" +
                     url + "&quot;)\">" + url + "</p><p style='background:url(quorvane://webui/mailpart/1/56/a.png)'>";
  InlineImageCidScanner scanner(&html, {MakeAttachment(55, "known@h", 1)});
  EXPECT_EQ(scanner.content_ids().size(), 1u);
  EXPECT_EQ(html,
            "<style>p { background: url(\"cid:known@h\") }</style><p style=\"color:red;background:url(&quot;"
            "cid:known@h&quot;)\">" +
                url + "</p><p style='background:url(quorvane://webui/mailpart/1/56/a.png)'>");
}

TEST(PageHtmlTest, HugeAttachmentBlocks) {
  const std::string block(kMakerBlock);
  std::string html = "\xEF\xBB\xBF<p>a</p>" + block + "<p>b</p><div id=\"divBrellinBigAttach\">nothing</div>";
  std::string removed = html;
  RemoveHugeAttachmentBlock(&removed);
  // The last div has the id of a block but no links, so it is kept. The byte order mark at the
  // start is dropped.
  EXPECT_EQ(removed, "<p>a</p><p>b</p><div id=\"divBrellinBigAttach\">nothing</div>");
  MarkHugeAttachmentBlocks(&html);
  EXPECT_TRUE(html.starts_with("<p>a</p><div class=\"QXHugeAttached\" id=\"divBrellinBigAttach\">"));
  const std::string once = html;
  MarkHugeAttachmentBlocks(&html);
  EXPECT_EQ(html, once);
  EXPECT_EQ(EscapeJsonString("a\"b\n"), "a\\\"b\\n");
}

TEST(MailHtmlTest, AnEmptyHtmlTextHidesNoOther) {
  const std::pair<const char*, bool> cases[] = {
      {"<html><head><title>Boats</title><style>p {}</style></head><body><p>&nbsp;</p></body></html>", true},
      {"<p><img src='cid:a'></p>", false},
      {"<p>HTML</p>", false},
  };
  // Title, style and &nbsp; show nothing, so the plain text takes over; a picture alone is enough
  // to keep the HTML.
  for (const auto& [html, shows_plain] : cases) {
    const auto mail = MakeMail({{entity::kPlainBody, "plain text"}, {entity::kHtmlBody, html}});
    EXPECT_EQ(mail->GetBodyAsHtml().contains("plain text"), shows_plain) << html;
  }
}

TEST(MailHtmlTest, PicturesOfStylesBelongToTheText) {
  const std::vector<entity::MailAttachmentPtr> files = {MakeAttachment(1, "a@x", 2), MakeAttachment(2, "b@x", 2),
                                                        MakeAttachment(3, "c@x", 2),
                                                        MakeAttachment(4, "theother@x", 2)};
  InlineAttachmentScanner scanner(files);
  scanner.Scan(
      "<style>p { background: url('CID:a@x') }</style><p style=\"background: url(cid:b%40x)\">cid:c@x"
      "<img src=\"cid:the other@x\">");
  // One flag per file, in the order of files. b%40x decodes to b@x, c@x occurs only as text and
  // stays false, and "the other@x" matches theother@x once its space is dropped.
  EXPECT_EQ(scanner.Finish(), (std::vector<bool>{true, true, false, true}));
}

}  // namespace
}  // namespace shared
