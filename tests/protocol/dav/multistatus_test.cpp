/*
 * Checks how ReadMultistatus turns a WebDAV answer into responses with their properties, and when
 * it gives no value at all. That difference matters most: an empty list says that the server has
 * nothing, while no value says that the answer cannot be relied on. Size limits and the helpers
 * for hrefs and escaping are tested as well.
 */
#include "protocol/dav/multistatus.h"

#include <gtest/gtest.h>

namespace webdav {
namespace {

// What Radicale answers to a PROPFIND: what it lacks comes as empty elements in a propstat of its own.
constexpr char kTwoCollections[] = R"(<?xml version='1.0' encoding='utf-8'?>
<multistatus xmlns="DAV:" xmlns:CR="urn:ietf:params:xml:ns:carddav">
  <response><href>/me/</href>
    <propstat><prop><resourcetype><principal /><collection /></resourcetype></prop>
      <status>HTTP/1.1 200 OK</status></propstat>
    <propstat><prop><displayname /></prop><status>HTTP/1.1 404 Not Found</status></propstat></response>
  <response><href>/me/b%40k/</href>
    <propstat><prop><displayname /></prop><status>HTTP/1.1 404 Not Found</status></propstat>
    <propstat><prop><resourcetype><CR:addressbook/><collection/></resourcetype>
      <owner><href> /me/ </href></owner><text>a<![CDATA[<b>]]>&amp;c</text></prop>
      <status>HTTP/1.1 200 OK</status></propstat></response>
  <response><href>/me/gone</href><status>HTTP/1.1 404 Not Found</status></response>
</multistatus>)";

TEST(MultistatusTest, ReadsWhatTheServerHasAndWhatItLacks) {
  const auto responses = ReadMultistatus(kTwoCollections);
  ASSERT_TRUE(responses);
  ASSERT_EQ(responses->size(), 3u);
  const auto& [me, book, gone] = std::tie((*responses)[0], (*responses)[1], (*responses)[2]);
  // Only the property from the group with status 200 is kept, so Find gives nullptr for the
  // displayname that the server lacks.
  EXPECT_EQ(me.properties.size(), 1u);
  EXPECT_EQ(me.Find("displayname"), nullptr);
  EXPECT_EQ(book.href, "/me/b%40k/");
  ASSERT_NE(book.Find("resourcetype"), nullptr);
  ASSERT_EQ(book.Find("resourcetype")->children.size(), 2u);
  // Names come without their prefix, and the children keep the order of the document.
  EXPECT_EQ(book.Find("resourcetype")->children[0].name, "addressbook");
  // The spaces around the href in the document are removed.
  EXPECT_EQ(FindHref(*book.Find("owner")), "/me/");
  // Plain text, the CDATA section and the entity are joined to one value: a, <b> and &c.
  EXPECT_EQ(book.GetText("text"), "a<b>&c");
  // The response has no status of its own, and the 404 of its first group must not be taken for
  // one. The next entry does carry its own 404.
  EXPECT_EQ(book.status, 200);
  EXPECT_EQ(gone.status, 404);
}

// Whoever took one of these for an empty list would delete all that the user has.
TEST(MultistatusTest, TakesNothingElseForAnAnswer) {
  const std::string whole = kTwoCollections;
  // A multistatus without responses is a valid answer, a list that is empty. The cases below must
  // be refused and not read as that.
  ASSERT_TRUE(ReadMultistatus("<d:multistatus xmlns:d='DAV:'/>"));
  const std::string cases[] = {
      "",
      "Welcome",
      "<html><body><multistatus/></body></html>",
      whole.substr(0, whole.size() - 5),
      whole.substr(0, whole.find("<response><href>/me/gone")),
      whole + "<more/>",
      "<!DOCTYPE m [<!ENTITY a 'b'>]><multistatus>&a;</multistatus>",
      "<multistatus><response><href>/b/1</href></response><response><href>/b/</href>"
      "<status>HTTP/1.1 507 Insufficient Storage</status></response></multistatus>",
  };
  for (const std::string& body : cases) EXPECT_FALSE(ReadMultistatus(body)) << body;
}

TEST(MultistatusTest, TakesALargePicture) {
  // 12 MiB in a single text. The group has no status here, and its property is still taken.
  const std::string picture(12 << 20, 'A');
  const auto responses = ReadMultistatus("<multistatus><response><href>/a</href><propstat><prop><address-data>" +
                                         picture + "</address-data></prop></propstat></response></multistatus>");
  ASSERT_TRUE(responses);
  EXPECT_EQ(responses->at(0).GetText("address-data").size(), picture.size());
}

TEST(MultistatusTest, TakesAsMuchAsAnyAddressBookHas) {
  const auto make = [](std::string_view property, int cards) {
    std::string text = "<multistatus>";
    for (int i = 0; i < cards; ++i) {
      text.append("<response xmlns='DAV:'><href>/b/")
          .append(std::to_string(i))
          .append("</href><propstat><prop>")
          .append(property);
      text.append("</prop><status>HTTP/1.1 200 OK</status></propstat></response>");
    }
    return text + "</multistatus>";
  };
  // Seven elements for each response, so 150'000 of them make more than a million elements that
  // must pass.
  const auto responses =
      ReadMultistatus(make("<getcontenttype>text/vcard</getcontenttype><getetag>1</getetag>", 150'000));
  ASSERT_TRUE(responses);
  EXPECT_EQ(responses->size(), 150'000u);
  // Repeated 700'000 times, the first gives 2'100'000 elements and the second 700'000 elements
  // with 1'400'000 attributes. Attributes have to count towards the limit too, or the second would
  // pass.
  for (const char* element : {"<b/><b/><b/>", "<b a='' b=''/>"}) {
    std::string many;
    for (int i = 0; i < 700'000; ++i) many += element;
    EXPECT_FALSE(ReadMultistatus(make(many, 1)));
  }
}

TEST(MultistatusTest, ComparesAddresses) {
  EXPECT_EQ(DecodeHref("https://host:1/a%40b/c%20d"), "/a@b/c d");
  // An address that is already decoded stays as it is, so both forms can be compared.
  EXPECT_EQ(DecodeHref("/a@b/c d"), "/a@b/c d");
  EXPECT_EQ(GetHrefPath("https://host"), "/");
  // The "://" stands in the query here and must not be taken for the start of a host.
  EXPECT_EQ(GetHrefPath("/redirect?to=https://host/x"), "/redirect?to=https://host/x");
  // XML 1.0 does not allow the character \x01 even in escaped form, so it is dropped, while the
  // line break stays.
  EXPECT_EQ(EscapeXml("R&D <a>\x01\n"), "R&amp;D &lt;a&gt;\n");
}

}  // namespace
}  // namespace webdav
