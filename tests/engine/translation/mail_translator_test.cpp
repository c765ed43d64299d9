/*
 * Sends mails through a MailTranslator to test servers and checks the pages or the errors that
 * come back. The first test goes through the registry, which finds the translator by the mail's
 * key, and compares the tags of the translated page with those of the original one. The second
 * calls the translator directly and lets a server give a different answer in each case. Both put
 * the service's address into the process-wide settings before they translate.
 */
#include "engine/translation/mail_translator.h"

#include <gmock/gmock.h>

#include "engine/pages/foreign_html.h"
#include "shared/html_tokens.h"
#include "shared/service_settings.h"
#include "shared/version.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/channel_services.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

using testing::HasSubstr;
using testing::Not;

// Keeps one entry for each finished translation, a null one if it went well, so the tests can wait
// on the size of errors.
class Translator final : public MailTranslator {
 public:
  std::vector<shared::ErrorPtr> errors;

 private:
  void OnTranslated(const shared::ErrorPtr& error, const Results&) override { errors.push_back(error); }
};

class MailTranslatorTest : public testing::Test {
 protected:
  MailTranslatorTest() {
    shared::SetAppVersionGetter([] { return "1.2.3.4"; });
  }
  static void NameService(const std::string& url) {
    shared::Json settings;
    settings.Set("web_services", shared::Json::Object{{"translation", url}});
    shared::SetServiceSettings(settings);
  }
  static entity::Mail MakeMail(const std::string& html) {
    // The subject has a bare ampersand, so that a test can see that it comes back as plain text
    // and not as an entity.
    entity::Mail mail = *test::MakeIMAPMail(7, "Ham & eggs");
    mail.meta->LocalId = 8;
    mail.contents[0]->OrigBody = std::make_shared<std::string>(html);
    return mail;
  }

  // The folder stands before the client, which needs its path and is destroyed first.
  const test::TemporaryFolder profile_;
  const test::Client client_{profile_.path()};
  const std::shared_ptr<Translator> translator_ = std::make_shared<Translator>();
  MailTranslatorRegistry* const registry_ = MailTranslatorRegistry::GetInstance();
};

// Every tag with what stands in it.
std::vector<std::string> ListTags(const std::string& html) {
  std::vector<std::string> tags;
  shared::HtmlTokenReader reader(html);
  for (shared::HtmlToken token; reader.Next(&token);) {
    // The tag is copied byte for byte from the source, so a changed attribute, quote or letter
    // case counts as a difference. Text between the tags is left out, because translation changes
    // it.
    if (token.kind != shared::HtmlToken::kText) tags.push_back(html.substr(token.begin, token.end - token.begin));
  }
  return tags;
}

TEST_F(MailTranslatorTest, ANewsletterKeepsAllOfItsElements) {
  test::ChannelServices maker;
  maker.StartWeb(false);
  shared::SetServiceSettings(shared::JsonRead(maker.settings()));
  // Much of this is easily altered when a page is taken apart and put together again: cells and
  // list items without end tags, a table opened inside a conditional comment, a ">" in the style
  // sheet, and entities within addresses.
  const entity::Mail mail = MakeMail(
      "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Transitional//EN\" \"http://www.w3.org/TR/xhtml1/DTD/"
      "xhtml1-transitional.dtd\"><html><head><meta charset=gb2312><title>News</title><style>.a>b{color:red}@media "
      "screen{td{width:50%}}</style></head><body bgcolor=white><!--[if mso]><table><tr><td><![endif]--><center><table "
      "width=600><tr><td class=a><img src='https://news.example/a.png?x=1&amp;y=2' alt='The garden' "
      "width=200><td>Water "
      "the <b>roses</b> &amp; wait&nbsp;&#8212; <a href='https://news.example/more?a=1&amp;b=%20'>read more</a>"
      "</table><ul><li>one<li>two</ul></center><p style=\"background:url('https://news.example/b.png')\">Größe</p>");
  MailTranslator::Results results;
  const auto keep = [&](const shared::ErrorPtr& error, const MailTranslator::Results& all) {
    EXPECT_FALSE(error);
    results = all;
  };
  EXPECT_FALSE(registry_->Translate(mail, keep));  // nobody has asked for it
  registry_->Register(mail.meta->key(), translator_);
  // The next request for the same mail takes the place of this one while it is pending, so this
  // callback must not run.
  EXPECT_TRUE(registry_->Translate(mail, [](const auto&, const auto&) { ADD_FAILURE() << "It was dropped"; }));
  EXPECT_TRUE(registry_->Translate(mail, keep));
  ASSERT_TRUE(test::Becomes([&] { return translator_->errors.size(); }, 1));
  // The first result is the subject and the second is the body.
  ASSERT_EQ(results.size(), 2u);
  EXPECT_THAT(*results[0], AllOf(HasSubstr(" & "), Not(HasSubstr("eggs"))));
  const std::string original = MakeBodyDocument(mail), translated = MakeTranslatedDocument(mail, *results[1]);
  EXPECT_EQ(ListTags(translated), ListTags(original));
  EXPECT_THAT(original, HasSubstr("roses"));
  // The addresses stand in single quotes in the mail, so the double quote shows that the tags were
  // written anew. Both documents are written this way, which is why the translated one is compared
  // with MakeBodyDocument and not with the mail's own source.
  EXPECT_THAT(translated, AllOf(Not(HasSubstr("roses")), Not(HasSubstr("read more")), HasSubstr("\"https://news")));
}

TEST_F(MailTranslatorTest, AFailureIsNoTranslation) {
  using protocol::TranslateErrorCode;
  constexpr char kEnd[] = "</member></struct></value></fault></methodResponse>";
  test::HttpAnswer answer;
  std::atomic<int> asked = 0;
  test::HttpServer server([&](const test::HttpRequest&) {
    ++asked;
    return answer;
  });
  NameService(server.Url(""));
  const std::string value = "<methodResponse><params><param><value>";
  // Each case has the HTTP status, the answer's body, the length of the mail's text, and the
  // expected code and description. A status of 500 is a link error even though the body would be a
  // good answer. A fault passes its faultString on as the description.
  const std::tuple<int, std::string, size_t, TranslateErrorCode, std::string> cases[] = {
      {500, value + "x</value></param></params></methodResponse>", 9, protocol::kNoTranslateLink, "Error net link."},
      {200, "", 9, protocol::kNotTranslated, "Error translate."},
      {200, "<html>login", 9, protocol::kNotTranslated, "Error translate."},
      {200, value + " </value></param></params></methodResponse>", 9, protocol::kNotTranslated,
       "The text came back empty"},
      {200,
       value + "<array><data><value>x</value><value>y</value></data></array></value></param></params></methodResponse>",
       9, protocol::kNotTranslated, "Error translate."},
      {200,
       "<methodResponse><fault><value><struct><member><name>faultCode</name><value><i4>3</i4></value></member><member>"
       "<name>faultString</name><value>No such language</value>" +
           std::string(kEnd),
       9, protocol::kNotTranslated, "No such language"},
      {200, value + "x</value></param></params></methodResponse>", 400'001, protocol::kTextTooLong,
       "Content is too long."},
  };
  for (const auto& [code, body, size, expected, description] : cases) {
    answer = {.code = code, .body = body};
    asked = 0;
    // The wait below ends as soon as there is an entry, so one left from the case before would end
    // it too early.
    translator_->errors.clear();
    translator_->Translate(MakeMail(std::string(size, 'x')), nullptr);
    ASSERT_TRUE(test::RunUntil([&] { return !translator_->errors.empty(); }));
    const shared::ErrorPtr error = translator_->errors[0];
    ASSERT_TRUE(error) << body;
    EXPECT_EQ(error->code, expected) << body;
    EXPECT_EQ(error->domain + error->description, protocol::kTranslateErrorDomain + description);
    // A text of 9 characters takes two requests, one for the subject and one for the body. With
    // 400,001 characters the body is refused without a request, so just one is counted.
    EXPECT_EQ(asked, size > 9 ? 1 : 2);  // the subject goes in any case
  }
}

}  // namespace
}  // namespace qx
