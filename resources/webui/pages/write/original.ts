// The mail that is answered or forwarded, below the own text.
import { el } from "../../common/dom";
import { quote } from "../../common/foreign";
import type { Address, Mail } from "../../common/mail/types";

const labels = {
  chs: { from: "发件人：", date: "发送日期：", to: "收件人：", cc: "抄送：", subject: "主题：" },
  en: { from: "From: ", date: "Date: ", to: "To: ", cc: "Cc: ", subject: "Subject: " },
};

const people = (list: Address[] = []) => list.map(({ name, mail }) => (name ? `${name} <${mail}>` : mail)).join("; ");

// Newsletters count on a browser's own type, as the read page gives it to them.
function withType(body: HTMLElement): HTMLElement {
  const first = [...body.childNodes].find(node => node instanceof HTMLElement || node.textContent!.trim());
  if (!body.querySelector("style, table table") && !(first instanceof HTMLTableElement)) return body;
  return el("div", { className: "qx-laid-out", style: "font:medium/normal Arial,sans-serif" }, body);
}

// Styles stand in the elements, since the receiver has no style sheet of ours.
export function makeOriginal(
  html: string,
  mail: Mail | undefined,
  reply: boolean,
  language: string,
  font: string,
): HTMLElement {
  const words = language === "en" ? labels.en : labels.chs;
  const lines = mail
    ? {
        from: people(mail.from ? [mail.from] : mail.sender ? [mail.sender] : []),
        date: mail.date,
        to: people(mail.to),
        cc: people(mail.cc),
        subject: mail.subject,
      }
    : {};
  const head = el(
    "div",
    {
      className: "qx-head",
      style:
        "margin-top:20px;padding:10px 0 12px;border-top:1px solid #E1E6E6;color:#556262;font-size:13px;line-height:22px",
    },
    Object.entries(lines)
      .filter(([, text]) => text)
      .map(([name, text]) => el("div", null, el("b", null, words[name as keyof typeof words]), text)),
  );
  const body = withType(quote(html));
  const original = el(
    "div",
    { className: "qx-original" },
    head,
    reply ? el("blockquote", { style: "margin:0" }, body) : body,
  );
  if (reply) original.querySelector("blockquote")!.setAttribute("type", "cite");
  original.style.fontFamily = font;
  return original;
}

// A draft comes back in the wrapping that this page gave it: that is taken off, or each saving would add one.
export function unwrapDraft(html: string): Node[] {
  const body = quote(html);
  const outer = [...body.children].filter(child => child.tagName !== "STYLE");
  const own = outer.length === 1 && outer[0].classList.contains("qx-mail") ? outer[0] : null;
  if (!own) return [body];
  return [...[...body.children].filter(child => child !== own), ...own.childNodes];
}
