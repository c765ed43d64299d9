// One mail as it is printed: all of it unfolded, and its body in the page itself, since a frame would be cut.
import { expose, ready } from "../../common/bridge";
import { byId, el } from "../../common/dom";
import { quote } from "../../common/foreign";
import { fullTime } from "../../common/format";
import { meetingCard, type Meeting } from "../../common/mail/meeting";
import { read, replacePicture } from "../../common/mail/read";
import { keyOf, type Address, type Ids, type Mail, type MailSet } from "../../common/mail/types";

type AnyIds = { accountId: string | number; mailId: string | number };

const title = el("h1"),
  head = el("div.head"),
  meeting = el("div"),
  text = el("div.text");
const body = text.attachShadow({ mode: "open" });
let mail: Mail | null = null;
const pictures = new Map<string, string>();
const isShown = (ids: AnyIds) => mail !== null && keyOf(ids) === keyOf(mail);

const people = (list: Address[] = []) => list.map(({ name, mail }) => (name ? `${name} <${mail}>` : mail)).join("、");

function draw(): void {
  if (!mail) return;
  const lines: [string, string][] = [
    ["发件人", people(mail.from ? [mail.from] : mail.sender ? [mail.sender] : [])],
    ["时间", fullTime(mail.date)],
    ["收件人", people(mail.to)],
    ["抄送", people(mail.cc)],
    ["密送", people(mail.bcc)],
    ["附件", (mail.files ?? []).join("、")],
  ];
  head.replaceChildren(
    ...lines
      .filter(([, value]) => value)
      .map(([label, value]) => el("div", null, el("span", null, label), el("p", null, value))),
  );
}

async function setBody(url: string): Promise<void> {
  const html = await read(url).catch(() => "");
  const style = el("link", { rel: "stylesheet", href: "/common/mail.css" });
  body.replaceChildren(style, html ? quote(html) : el("p", null, "这封邮件没有收取下来"));
  for (const [id, picture] of pictures) replacePicture(body, id, picture);
}

const setTitle = (value: string) => {
  title.textContent = value;
  document.title = value; // names what is printed
};

const setHead = (value: Partial<Mail>) => {
  mail = { ...mail!, ...value, accountId: mail!.accountId, mailId: mail!.mailId };
  draw();
};

expose({
  webui: {
    showMail: (set: MailSet) => {
      [mail] = set.mails;
      if (!mail) return;
      pictures.clear();
      setTitle(set.title || mail.subject || "(无主题)");
      draw();
      if (mail.content) void setBody(mail.content);
      ready({ accountId: mail.accountId, mailId: mail.mailId });
    },
    resetAvatarUrl: () => {}, // no portraits on paper
  },
  window: {
    resetMailInfo: ({ mailHead, ...ids }: Ids & { mailHead?: Mail }) => {
      if (isShown(ids)) setHead(mailHead ?? {});
    },
    resetHeader: (value: Mail, accountId: string, mailId: string) => {
      if (isShown({ accountId, mailId })) setHead(value);
    },
    resetContentSrc: (url: string, accountId: string, mailId: string) => {
      if (isShown({ accountId, mailId })) void setBody(url);
    },
    resetCalendarSrc: async (url: string, accountId: string, mailId: string) => {
      const card = isShown({ accountId, mailId }) && (await read(url).catch(() => ""));
      if (card) meeting.replaceChildren(meetingCard({ accountId, mailId }, JSON.parse(card) as Meeting, false));
    },
    resetInlineAttachment: (id: string, url: string, accountId: string, mailId: string) => {
      if (!isShown({ accountId, mailId })) return;
      pictures.set(id, url);
      replacePicture(body, id, url);
    },
    setLoadFailed: (accountId: number, mailId: number) => {
      if (isShown({ accountId, mailId }) && !body.childNodes.length) body.append(el("p", null, "这封邮件没有收取下来"));
    },
    resetTitle: setTitle,
  },
});
byId("page").append(title, head, meeting, text);
ready();
