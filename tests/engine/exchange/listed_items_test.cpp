/*
 * Writes the server's answer to a Sync as WBXML, parses it with the real parser and gives the one
 * added item to ReadSyncItem, to see what mail becomes of a body that comes as bare text, HTML or
 * RTF and not as a whole message.
 */
#include "engine/exchange/listed_items.h"

#include <gtest/gtest.h>

#include "entity/part_kinds.h"
#include "platform/files/files.h"
#include "protocol/exchange/wbxml.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

// The whole message was asked for.
TEST(ListedItemsTest, ATextThatComesWithoutItsMessageIsAllThere) {
  const test::TemporaryFolder folder;
  const auto read = [&](int type, const std::string& text) {
    as::WbxmlWriter body;
    body.Add("AirSync:Sync", [&] {
      body.Add("AirSync:Collections", [&] {
        body.Add("AirSync:Collection", [&] {
          body.Add("AirSync:Commands", [&] {
            body.Add("AirSync:Add", [&] {
              body.Add("AirSync:ApplicationData", [&] {
                // The comma stands inside the quotes, so this must stay one sender.
                body.Add("Email:From", "\"李, 娜\" <li@example.org>");
                // The line break must become a space; otherwise its second half could pass for a
                // Bcc header.
                body.Add("Email:Subject", "周五\r\nBcc: x@example.org");
                body.Add("AirSyncBase:Body", [&] {
                  body.Add("AirSyncBase:Type", type);
                  body.Add("AirSyncBase:Data", text);
                });
              });
            });
          });
        });
      });
    });
    auto answer = as::SyncRequestSerializer().Parse(body.Take());
    return ReadSyncItem(&answer.value().collections.at(0).added.at(0), {1, entity::kActiveSync}, folder.path());
  };
  // Both texts start like headers and have an empty line. Reading them as a message would lose
  // what stands before it.
  const std::pair<int, std::string> texts[] = {{1, "Time: nine\r\nPlace: 三楼\r\n\r\nSee you"},
                                               {2, "<p>Time: nine</p>\r\n\r\n<p>三楼</p>"}};
  for (const auto& [type, text] : texts) {
    const auto mail = read(type, text);
    ASSERT_EQ(mail->contents.size(), 1u);
    EXPECT_EQ(*mail->contents[0]->OrigBody, text);
    EXPECT_EQ(mail->contents[0]->ContentType, type == 2 ? entity::kHtmlBody : entity::kPlainBody);
    EXPECT_EQ(mail->meta->Subject, "周五 Bcc: x@example.org");
    EXPECT_EQ(mail->meta->Froms.name, "李, 娜");
    EXPECT_TRUE(mail->meta->Bccs.items().empty());
  }
  // RTF is not shown as a text: it becomes an attachment whose file lies in the given folder.
  const auto rich = read(3, "{\\rtf1 Time: nine}");
  ASSERT_EQ(rich->attachments.size(), 1u);
  EXPECT_EQ(rich->attachments[0]->Name, "message.rtf");
  EXPECT_EQ(platform::ReadFile(rich->attachments[0]->download_path, 100), "{\\rtf1 Time: nine}");
}

}  // namespace
}  // namespace qx
