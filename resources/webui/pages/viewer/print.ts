// One mail as it is printed: all of it unfolded, and its body in the page itself, since a frame would be cut.
import { expose, ready } from "../../common/bridge";
import { byId, el } from "../../common/dom";
import { quote } from "../../common/foreign";
import { fullTime } from "../../common/format";
import { meetingCard, type Meeting } from "../../common/mail/meeting";
import { read, replacePicture } from "../../common/mail/read";
import { keyOf, type Address, type Ids, type Mail, type MailSet } from "../../common/mail/types";
import { arrivalOfPictures, type Paper } from "../../common/paper";

type AnyIds = { accountId: string | number; mailId: string | number };

const title = el("h1"),
  head = el("div.head"),
  meeting = el("div"),
  waiting = el("div", { className: "waiting", hidden: true }, el("span.spin"), "正在收取"),
  text = el("div.text"),
  style = el("link", { rel: "stylesheet", href: "/common/mail.css" });
const body = text.attachShadow({ mode: "open" });
body.append(style);
let mail: Mail | null = null;
let reading = 1, // how much is on its way into the page: first the style of texts
  bodies = 0,
  answered = false, // native code knows no newer text
  failed = false;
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

async function during(work: Promise<void>): Promise<void> {
  ++reading;
  await work.catch(() => {});
  --reading;
}

async function setBody(url: string): Promise<void> {
  const own = ++bodies;
  const html = await read(url).catch(() => "");
  if (own !== bodies) return; // a newer text is on its way
  if (html) showBody(quote(html));
  else fail();
}

function clearBody(): void {
  while (style.nextSibling) style.nextSibling.remove();
}

function showBody(content: HTMLElement): void {
  waiting.hidden = true;
  failed = false;
  clearBody();
  body.append(content);
  for (const [id, picture] of pictures) replacePicture(body, id, picture);
}

function fail(): void {
  showBody(el("p", null, "这封邮件没有收取下来"));
  failed = true;
}

function getPaper(): Paper {
  const text = !mail || !answered || reading ? "coming" : failed ? "missing" : "there";
  return { text, pictures: text === "there" ? arrivalOfPictures([body]) : "coming" };
}

async function setMeeting(url: string, ids: Ids): Promise<void> {
  const card = await read(url);
  if (card) meeting.replaceChildren(meetingCard(ids, JSON.parse(card) as Meeting, false));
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
      answered = failed = false;
      ++bodies; // the text of another mail comes too late
      clearBody();
      waiting.hidden = !!mail.content;
      setTitle(set.title || mail.subject || "(无主题)");
      draw();
      if (mail.content) void during(setBody(mail.content));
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
      if (!isShown({ accountId, mailId })) return;
      answered = true;
      void during(setBody(url));
    },
    resetCalendarSrc: (url: string, accountId: string, mailId: string) => {
      if (isShown({ accountId, mailId })) void during(setMeeting(url, { accountId, mailId }));
    },
    resetInlineAttachment: (id: string, url: string, accountId: string, mailId: string) => {
      if (!isShown({ accountId, mailId })) return;
      pictures.set(id, url);
      replacePicture(body, id, url);
    },
    setLoadFailed: (accountId: number, mailId: number) => {
      if (!isShown({ accountId, mailId })) return;
      answered = true;
      if (body.lastChild === style) fail();
    },
    resetTitle: setTitle,
    endPaper: () => {},
  },
  webApp: { getPaper },
});
style.onload = style.onerror = () => --reading;
byId("page").append(title, head, meeting, waiting, text);
ready();
