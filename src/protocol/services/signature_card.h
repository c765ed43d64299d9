#pragma once

#include <functional>
#include <string>
#include <vector>

namespace xqp {

struct SignatureCardParams {
  std::string uid, name, template_id, icon_url, company, position;
  std::vector<std::string> items;  // further lines
};
struct SignatureCard {
  std::string template_id, icon_url, html;
};

// Has the maker's service write a signature from one of its templates. Any thread with a runner, which hears the answer
// once.
void CreateSignatureCard(const SignatureCardParams& params,
                         std::function<void(bool success, const SignatureCard& card)> callback);

}  // namespace xqp
