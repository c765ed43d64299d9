/*
 * Builds random HTML bodies in four shapes for benchmarks. Make draws a shape for each body and
 * calls its builder, which fills fixed markup with words and links from the shared helpers. Every
 * draw comes from one generator with a fixed seed that lives as long as the object, so a fresh
 * object of the same build gives the same bodies for the same calls. One draw more or less shifts
 * what comes after it.
 */
#pragma once

#include <random>
#include <string>
#include <vector>

namespace bench {

// HTML as mail programs write it: newsletters of nested tables, office documents, quoted conversations, short notices.
class MailBodies {
 public:
  std::vector<std::string> Make(int count) {
    std::vector<std::string> bodies;
    for (int i = 0; i < count; ++i) {
      const int kind = Pick(100);
      // The draw lies between 0 and 99, and the first threshold above it decides: 0 to 34
      // newsletter, 35 to 59 office, 60 to 84 conversation, the rest notice. That is 35, 25, 25
      // and 15 percent on average; a 60 fails the first two tests and gives a conversation.
      bodies.push_back(kind < 35 ? Newsletter() : kind < 60 ? Office() : kind < 85 ? Conversation() : Notice());
    }
    return bodies;
  }

 private:
  // Both ends of the distribution count, so Pick(100) gives 0 to 99, and `below` must be at least
  // 1.
  int Pick(int below) { return std::uniform_int_distribution<int>(0, below - 1)(random_); }

  std::string Words(int count) {
    static const char* const kWords[] = {"the",      "report",  "attached", "meeting", "请查收", "附件",
                                         "order",    "from",    "Monday",   "thanks",  "will",   "your",
                                         "客户",     "会议",    "and",      "price",   "of",     "in",
                                         "delivery", "project", "谢谢",     "please",  "to",     "review"};
    std::string text;
    // The blank goes before each word but the first, so none stands at either end. Words are drawn
    // anew each time and may repeat; a count of 0 gives an empty text.
    for (int i = 0; i < count; ++i) text.append(i ? " " : "").append(kWords[Pick(std::size(kWords))]);
    return text;
  }
  // The ampersand is written as an entity because the result goes straight into an href attribute.
  std::string Link() { return "https://click.example.com/t/" + std::to_string(random_()) + "?u=1&amp;c=" + Words(1); }

  std::string Newsletter() {
    std::string html =
        "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Transitional//EN\"><html><head><meta "
        "http-equiv=\"Content-Type\" "
        "content=\"text/html; charset=utf-8\"><title>News</title><style type=\"text/css\">";
    for (int i = 0; i < 40; ++i) {
      html += "@media only screen and (max-width:600px){.c" + std::to_string(i) + "{width:100%!important;padding:0}}\n";
    }
    html +=
        "</style></head><body style=\"margin:0;padding:0;background-color:#f4f4f4\"><table width=\"100%\" border=\"0\" "
        "cellspacing=\"0\" cellpadding=\"0\"><tr><td align=\"center\"><!--[if mso]><table "
        "width=\"600\"><tr><td><![endif]-->";
    // Makes 10 to 49 blocks and counts down: with a draw of 5, the classes run from c15 to c1.
    for (int i = 10 + Pick(40); i > 0; --i) {
      html += "<table class=\"c" + std::to_string(i) +
              "\" width=\"600\" border=\"0\" cellspacing=\"0\" cellpadding=\"0\" "
              "style=\"border-collapse:collapse\">\n<tr>\n"
              "<td valign=\"top\" style=\"padding:10px 20px;font-family:Arial,Helvetica,sans-serif;font-size:14px;"
              "line-height:20px;color:#333333\"><a href=\"" +
              Link() +
              "\" target=\"_blank\" style=\"color:#1a73e8;"
              "text-decoration:none\"><img src=\"https://img.example.com/" +
              std::to_string(i) +
              ".png\" width=\"560\" height=\"200\" alt=\"\" border=\"0\" style=\"display:block\"></a>\n<h2 "
              "style=\"margin:0\">" +
              Words(6) + "</h2>\n<p style=\"margin:0 0 10px 0\">" + Words(40) + "&nbsp;<a href=\"" + Link() +
              "\"><strong>" + Words(2) + "</strong></a></p></td>\n</tr>\n</table>\n";
    }
    // Closes the outer tables opened before the loop, innermost first.
    return html + "<!--[if mso]></td></tr></table><![endif]--></td></tr></table></body></html>";
  }

  std::string Office() {
    std::string html = "<html xmlns:o=\"urn:schemas-microsoft-com:office:office\"><head><style><!--\n";
    // The rule is the same each time, so the repeats add length to parse but do not change the
    // look.
    for (int i = 0; i < 20; ++i)
      html += "p.MsoNormal, li.MsoNormal\n\t{margin:0cm;font-size:11.0pt;font-family:\"Calibri\",sans-serif;}\n";
    html += "--></style></head><body lang=EN-US link=\"#0563C1\" vlink=\"#954F72\"><div class=WordSection1>";
    for (int i = 5 + Pick(60); i > 0; --i) {
      html += "<p class=MsoNormal><span lang=EN-US style='font-size:10.5pt;font-family:\"Arial\",sans-serif'>" +
              Words(15) + "<o:p></o:p></span></p>\r\n<p class=MsoNormal><o:p>&nbsp;</o:p></p>\r\n";
    }
    return html + "</div></body></html>";
  }

  std::string Conversation() {
    std::string html, end;
    // Each of the 1 to 12 rounds opens a quotation inside the one before. Its closing tags are
    // gathered in `end`, as they may follow only after the innermost text: a draw of 2 leaves
    // three quotations open and three closings to append.
    for (int i = 1 + Pick(12); i > 0; --i) {
      html += "<div dir=\"ltr\">";
      for (int line = 1 + Pick(8); line > 0; --line) html += "<div>" + Words(12) + "</div><div><br></div>\n";
      html +=
          "</div><br><div class=\"gmail_quote\"><div dir=\"ltr\">On Mon, Li &lt;<a href=\"mailto:li@example.com\">"
          "li@example.com</a>&gt; wrote:<br></div><blockquote class=\"quote\" style=\"margin:0 0 0 "
          ".8ex;border-left:1px "
          "#ccc solid;padding-left:1ex\">";
      end += "</blockquote></div>";
    }
    return html + end;
  }

  std::string Notice() { return "<p>" + Words(30) + "</p><p><a href=\"" + Link() + "\">" + Words(3) + "</a></p>"; }

  std::mt19937 random_{1};
};

}  // namespace bench
