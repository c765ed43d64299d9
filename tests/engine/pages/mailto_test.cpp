/*
 * Checks what a mailto link may put into a new mail. ParseMailTo fills in recipients, subject and
 * body, while files named by the link are reported separately by GetLinkedFiles and never enter
 * the mail unasked.
 */
#include "engine/pages/mailto.h"

#include <gtest/gtest.h>

namespace qx {
namespace {

std::string Join(const entity::AddressList& list) {
  std::string text;
  for (const entity::MailAddress& address : list) text += (text.empty() ? "" : " ") + address.Format();
  return text;
}

// Puts the mail on one line as To|Cc|Bcc|Subject|Body, or "none" if the link is refused.
std::string Describe(std::string_view url) {
  const auto mail = ParseMailTo(url, entity::kImap);
  if (!mail) return "none";
  const std::string body = mail->contents.empty() ? "" : *mail->contents.front()->OrigBody;
  return Join(mail->meta->Tos) + "|" + Join(mail->meta->Ccs) + "|" + Join(mail->meta->Bccs) + "|" +
         mail->meta->Subject + "|" + body;
}

TEST(MailToTest, TakesOnlyWhatALinkMaySay) {
  // The comma inside the quoted name does not split the address. Line ends in a subject become
  // blanks, so no header can be added; the first subject counts, while bodies are joined by a line
  // end. A plus stays a plus, and the invalid byte %FF becomes U+FFFD.
  constexpr std::pair<const char*, const char*> kLinks[] = {
      {"mailto:a@x.org", "a@x.org||||"},
      {"MAILTO:a+b@x.org,%22Li%2C%20Wei%22%20%3Cd@x.org%3E?CC=e@x.org&bcc=f@x.org&to=g@x.org",
       "a+b@x.org d@x.org g@x.org|e@x.org|f@x.org||"},
      {"mailto:?subject=a%0D%0ABcc:%20b@x.org&subject=c&body=1%0D%0A2&BODY=3", "|||a  Bcc: b@x.org|1\r\n2\n3"},
      {"mailto:a@x.org?attach=/etc/passwd&attachment=/etc/passwd&in-reply-to=x&subject=a+b%26c", "a@x.org|||a+b&c|"},
      {"mailto:a@x.org?subject=%FF%E4%BD%A0", "a@x.org|||\xEF\xBF\xBD你|"},
      {"https://x.org/mailto:a@x.org", "none"},
      {"", "none"},
  };
  for (const auto& [link, mail] : kLinks) EXPECT_EQ(Describe(link), mail) << link;
  EXPECT_EQ(Describe("mailto:" + std::string(70'000, 'a')), "none");
}

TEST(MailToTest, TellsWhichFilesALinkWantsToAttach) {
  using Files = std::vector<std::string>;
  // Both names count in any case, but just for absolute paths, and after decoding the file URL
  // equals "/a b", which is listed once. Nothing is taken from a subject, the address part or
  // behind a "#".
  const std::pair<const char*, Files> links[] = {
      {"mailto:?attach=%2Fhome%2Fa%20b.odt&ATTACHMENT=/c%26d", {"/home/a b.odt", "/c&d"}},
      {"mailto:a@x.org?subject=attach=/a&attach=file%3A%2F%2F%2Fa%2520b&attach=/a%20b", {"/a b"}},
      {"mailto:attach=/a?attach=a&attach=#&attach=/b", {}},
  };
  for (const auto& [link, files] : links) EXPECT_EQ(GetLinkedFiles(link), files) << link;
}

TEST(MailToTest, ReachesAHundredPeopleAtMost) {
  std::string list;
  for (int i = 0; i < 90; ++i) list += "a" + std::to_string(i) + "@x.org,";
  const auto mail = ParseMailTo("mailto:" + list + "?cc=" + list, entity::kPop);
  // 90 in To and 90 in Cc make 180; the limit of 100 holds for both together.
  EXPECT_EQ(mail->meta->Tos.items().size() + mail->meta->Ccs.items().size(), 100u);
}

}  // namespace
}  // namespace qx
