// Several selected mails: their number, and a pile whose top one can be read. Nothing here is clicked.
import { expose, ready } from "../../common/bridge";
import { byId, el } from "../../common/dom";
import { Finder } from "../../common/finder";
import { mailCalls } from "../../common/mail/mail_calls";
import { MailView } from "../../common/mail/mail_view";
import { keyOf, type Ids, type Mail } from "../../common/mail/types";

const pile = byId("pile"),
  count = byId("count");
const sheets = [el("div.sheet.third"), el("div.sheet.second")];
let pages: Ids[] = [];
let top: MailView | null = null;

const find = (ids: { accountId: string | number; mailId: string | number }) =>
  top && keyOf(ids) === keyOf(top.ids) ? top : undefined;

// Native code has begun to fetch the mail; the report opens its calls.
function showTop(ids: Ids | undefined): void {
  sheets.forEach((sheet, i) => {
    sheet.hidden = pages.length < 3 - i;
  });
  if (!ids || !find(ids)) finder.end();
  if (!ids) {
    top?.element.parentElement?.remove();
    top = null;
  } else if (!find(ids)) {
    const old = top?.element.parentElement;
    top = new MailView({ ...ids, date: "", subject: "" }, { showSubject: true, active: false });
    top.setOpen(true);
    const sheet = el("div", { className: "sheet top coming" }, top.element);
    pile.append(sheet);
    void sheet.offsetWidth; // begins the motion
    sheet.classList.remove("coming");
    if (old) setTimeout(() => old.remove(), 200);
    ready(ids);
  }
}

const text = (ids: { accountId: string | number; mailId: string | number }): Ids => ({
  accountId: String(ids.accountId),
  mailId: String(ids.mailId),
});

const finder = new Finder({
  getScroller: () => top?.element.parentElement ?? pile,
  getMails: () => (top ? [top] : []),
});

const calls = mailCalls(find);
expose({
  webui: {
    ...calls.webui,
    insertViewEmail: ({ accountId, mailId, email }: Ids & { email: string }) =>
      find({ accountId, mailId })?.setHead({ accountEmail: email }),
    find: (request: { words: string; step: number }) => finder.find(request),
  },
  window: {
    ...calls.window,
    resetTitle: (subject: string) => top?.setHead({ subject } as Partial<Mail>),
    changeTotalMailsNum: (number: number) => {
      count.textContent = number ? `已选中${number}封邮件` : "已选中全部邮件";
    },
    multiViewAddPages: (added: Ids[]) => {
      const known = new Set(added.map(keyOf));
      pages = [...pages.filter(page => !known.has(keyOf(page))), ...added];
      showTop(pages.at(-1));
    },
    // When pages to add follow, they bring the new top.
    multiViewRemovePages: (removed: Ids[], next: { accountId: number; mailId: number }, last: number) => {
      const gone = new Set(removed.map(keyOf));
      pages = pages.filter(page => !gone.has(keyOf(page)));
      if (last) showTop(pages.find(page => keyOf(page) === keyOf(next)) ?? text(next));
    },
  },
});
pile.append(...sheets);
showTop(undefined);
ready();
