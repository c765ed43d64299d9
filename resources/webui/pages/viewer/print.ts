// One mail as it is printed: all of it unfolded, and its body in the page itself, since a frame would be cut.
import { expose, ready } from "../../common/bridge";
import { byId, el } from "../../common/dom";
import { meetingCard, type Meeting } from "../../common/mail/meeting";
import { read } from "../../common/mail/read";
import { keyOf, type Ids, type Mail, type MailSet } from "../../common/mail/types";
import { arrivalOfPictures, Sheet, type Paper } from "../../common/paper";

type AnyIds = { accountId: string | number; mailId: string | number };

const title = el("h1"),
  waiting = el("div", { className: "waiting", hidden: true }, el("span.spin"), "正在收取");
let mail: Mail | null = null,
  sheet: Sheet | null = null;
let reading = 0, // how much is on its way into the page
  bodies = 0,
  answered = false, // native code knows no newer text
  hasText = false,
  failed = false;
const pictures = new Map<string, string>();
const isShown = (ids: AnyIds) => mail !== null && keyOf(ids) === keyOf(mail);

async function during(work: Promise<void>): Promise<void> {
  ++reading;
  await work.catch(() => {});
  --reading;
}

async function setBody(url: string): Promise<void> {
  const own = ++bodies;
  const html = await read(url).catch(() => "");
  if (own !== bodies || !sheet) return; // a newer text is on its way
  if (!html) return fail();
  waiting.hidden = hasText = true;
  failed = false;
  sheet.setText(html);
  for (const [id, picture] of pictures) sheet.setPicture(id, picture);
  sheet.fit();
}

function fail(): void {
  waiting.hidden = failed = true;
  sheet?.setNote("这封邮件没有收取下来");
}

function getPaper(): Paper {
  const text = !sheet || !answered || reading ? "coming" : failed ? "missing" : "there";
  return { text, pictures: text === "there" ? arrivalOfPictures([sheet!]) : "coming" };
}

async function setMeeting(url: string, ids: Ids): Promise<void> {
  const card = await read(url);
  if (card) sheet?.setMeeting(meetingCard(ids, JSON.parse(card) as Meeting, false));
}

const setTitle = (value: string) => {
  title.textContent = value;
  document.title = value; // names what is printed
};

const setHead = (value: Partial<Mail>) => {
  mail = { ...mail!, ...value, accountId: mail!.accountId, mailId: mail!.mailId };
  sheet!.setHead(mail, mail.files ?? []);
};

expose({
  webui: {
    showMail: (set: MailSet) => {
      [mail] = set.mails;
      if (!mail) return;
      pictures.clear();
      answered = failed = hasText = false;
      ++bodies; // the text of another mail comes too late
      sheet = new Sheet(mail, mail.files);
      sheet.fit();
      waiting.hidden = !!mail.content;
      setTitle(set.title || mail.subject || "（无主题）");
      byId("page").replaceChildren(title, sheet.element, waiting);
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
      sheet?.setPicture(id, url);
    },
    setLoadFailed: (accountId: number, mailId: number) => {
      if (!isShown({ accountId, mailId })) return;
      answered = true;
      if (!hasText) fail();
    },
    resetTitle: setTitle,
    endPaper: () => {},
  },
  webApp: { getPaper },
});
byId("page").className = "sheets";
addEventListener("beforeprint", () => sheet?.fit());
ready();
