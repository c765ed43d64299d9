// Cleaning 2,000 mail bodies for a page and summarising them for a list, against parsing them with gumbo alone.
// Links: shared gumbo
#include <gumbo.h>

#include "bench/mail_bodies.h"
#include "bench/support.h"
#include "shared/html_parser.h"
#include "shared/html_rewriter.h"
#include "shared/html_text.h"

int main() {
  const std::vector<std::string> bodies = bench::MailBodies().Make(2'000);
  size_t bytes = 0, cleaned = 0, text = 0, nodes = 0;
  for (const std::string& body : bodies) bytes += body.size();
  // Two steps of a mail's life, days apart: on its way into the store, and when somebody opens it.
  const auto times = bench::Compare(
      7,
      [&] {
        cleaned = text = 0;
        for (const std::string& body : bodies) {
          std::string summary;
          shared::StripHtmlTags(body, &summary);
          text += summary.size();
          cleaned += shared::HTMLRewriter(shared::GumboParser(body), shared::HTMLRewriter::kForPage).html().size();
        }
      },
      [&] {
        for (const std::string& body : bodies) {
          GumboOutput* output = gumbo_parse_with_options(&kGumboDefaultOptions, body.data(), body.size());
          nodes += output->root->v.element.children.length;
          gumbo_destroy_output(&kGumboDefaultOptions, output);
        }
      });
  printf("%.1f MB of mail, %.1f MB cleaned, %.1f MB of text\n", bytes / 1e6, cleaned / 1e6, text / 1e6);
  bench::Report("html", 2.0, times, 1e3, "ms");
}
