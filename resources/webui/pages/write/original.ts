// The mail that is answered or forwarded, below the own text.
import { el } from "../../common/dom";
import { lineHeight } from "../../common/editor/editor";
import { quote } from "../../common/foreign";
import type { Address, Mail } from "../../common/mail/types";

const labels = {
  chs: { from: "发件人：", date: "发送日期：", to: "收件人：", cc: "抄送：", subject: "主题：" },
  en: { from: "From: ", date: "Date: ", to: "To: ", cc: "Cc: ", subject: "Subject: " },
};

// Of a text that no page could lay out only the beginning is here. Who forwards it sends the whole as a file.
const notes = {
  chs: { reply: "原邮件很长，这里只引用了开头部分。", forward: "原邮件很长，这里只有开头部分，全文见附件“正文.txt”。" },
  en: {
    reply: "The original is long, and only its beginning is quoted.",
    forward: "The original is long. Here is its beginning; the attachment “正文.txt” has all of it.",
  },
};

const people = (list: Address[] = []) => list.map(({ name, mail }) => (name ? `${name} <${mail}>` : mail)).join("; ");

// As native code has found it: how the read page shows the text.
export enum Layout {
  ours,
  senders,
  sendersByOldRules,
}

// Newsletters count on a browser's own type. Whether a table takes the letters from around it is different in each place
// where the mail will be read, so the text says it itself, before its sender's styles.
function withType(text: HTMLElement, byOldRules: boolean): HTMLElement {
  const [size, other, side] = byOldRules ? ["medium", "normal", "start"] : ["inherit", "inherit", "inherit"];
  const tables =
    `font-size: ${size}; font-weight: ${other}; font-style: ${other}; line-height: ${other}; ` +
    `white-space: ${other}; text-align: ${side}`;
  text.prepend(el("style", null, `.${text.classList[0]} table { ${tables} }`));
  const font = 'font:medium/normal Arial,"Noto Sans CJK SC",sans-serif';
  return el("div", { className: "qx-laid-out", style: font }, text);
}

// In the type that the text has in the read page, whatever the user writes in. Styles stand in the elements, since the
// receiver has no style sheet of ours.
export function makeOriginal(
  html: string,
  mail: Mail | undefined,
  layout: Layout,
  reply: boolean,
  language: string,
  font: string,
  isCut = false,
): HTMLElement {
  const words = language === "en" ? labels.en : labels.chs;
  const note = (language === "en" ? notes.en : notes.chs)[reply ? "reply" : "forward"];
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
  const byOldRules = layout === Layout.sendersByOldRules;
  const text = quote(html, byOldRules);
  const body = layout === Layout.ours ? text : withType(text, byOldRules);
  const original = el(
    "div",
    { className: "qx-original" },
    head,
    isCut ? el("p", { style: "color:#556262;font-size:13px" }, note) : null,
    reply ? el("blockquote", { style: "margin:0" }, body) : body,
  );
  if (reply) original.querySelector("blockquote")!.setAttribute("type", "cite");
  Object.assign(original.style, { fontFamily: font, fontSize: "14px", lineHeight });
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
