// The read page: one mail, or several with the newest first, of which some are open.
import { askJson, expose, ready, tell } from "../../common/bridge";
import { afterPaint, byId, el, fill, icon } from "../../common/dom";
import { mailCalls, tellLayOut } from "../../common/mail/mail_calls";
import { MailView, markFlag, Place } from "../../common/mail/mail_view";
import { keyOf, type Ids, type Mail, type MailSet } from "../../common/mail/types";
import { Finder, type Count } from "../../common/finder";
import type { Paper } from "../../common/paper";
import { Ahead } from "./ahead";
import { Sheets } from "./sheets";

declare global {
  interface Window {
    collectGarbage?(options: { execution: "async" }): void; // the engine's own
  }
}

const foldedHeight = 53;
const patience = 3000; // until the next mail is reported although the last has not come

const page = byId("page");
const title = el("h1");
const marks = el("div.marks");
const list = el("div.mails");
// A subject of many lines shows three, and all of them after a click.
title.addEventListener("click", () => {
  if (!getSelection()?.toString()) title.classList.toggle("long");
});
const end = el("div", { className: "end", "aria-live": "polite" });

let set: MailSet = { sessionType: 0, title: "", user: "", mails: [] };
let views: MailView[] = [];
let mayLoadMore = false,
  loadingMore = false;

// Native code fetches a mail when the page reports it, and better one after the other.
let queue: MailView[] = [];
let coming = "",
  timer = 0;

function report(view: MailView): void {
  ahead.giveWay();
  queue = [view, ...queue.filter(one => one !== view)];
  if (!coming) reportNext();
  else tellLayOut(view.ids); // its text may be there before that of the other
}

function reportNext(): void {
  clearTimeout(timer);
  coming = "";
  const next = queue.shift();
  if (!next) return;
  coming = keyOf(next.ids);
  timer = setTimeout(reportNext, patience);
  ready(next.ids);
}

const find = (ids: { accountId: string | number; mailId: string | number }) => {
  const key = keyOf(ids);
  return views.find(view => keyOf(view.ids) === key);
};

// None: the tools are for all of them. So they are while the open mail is not the user's own choice.
let byUser = false;
function select(view?: MailView): void {
  tell("ui.readMailEvent", { selectMail: { ...(view?.ids ?? { accountId: "0", mailId: "0" }), byUser } });
}

// The engine clears away what mails have left behind only when it needs room, which is after dozens of them, and then
// keeps much of that room. It takes a moment, in which nobody reads on; who reads on and on has it between two mails.
const restMs = 5000,
  many = 20;
let rest = 0,
  opened = 0;
function clearAwayLater(): void {
  clearTimeout(rest);
  const collect = () => window.collectGarbage?.({ execution: "async" });
  if (++opened % many === 0) afterPaint(collect);
  rest = setTimeout(() => {
    collect();
    rest = setTimeout(collect, 1000); // what the first time has only let go
  }, restMs);
}

function open(view: MailView, chosen = false): void {
  byUser = chosen;
  clearAwayLater();
  view.setOpen(true);
  report(view);
  select(view);
  // Those that hide their menu are drafts, or not in any folder.
  if (view.mail.unread && !view.mail.forceHideMenu) void markFlag(view.ids, { unread: false }).catch(() => {});
}

function toggle(view: MailView): void {
  if (views.length < 2 || !views.includes(view)) return;
  if (view.open) {
    view.setOpen(false);
    if (!views.some(one => one.open)) select();
    return view.element.querySelector<HTMLElement>("button")?.focus({ preventScroll: true });
  }
  open(view, true);
  view.element.focus({ preventScroll: true });
  view.element.scrollIntoView({ block: "nearest" });
}

function compare(a: Mail, b: Mail): number {
  const [x, y] = [a, b].map(mail => String(mail.order ?? mail.date));
  if (/^\d+$/.test(x) && /^\d+$/.test(y) && x.length !== y.length) return y.length - x.length;
  return x < y ? 1 : x > y ? -1 : 0;
}

// Known mails stay as they are, so that a text being read never jumps.
function add(mails: Mail[], isNew = false): void {
  turnPage?.();
  const scrolled = views.length > 0 && page.scrollTop > 0; // a new set does not wait for its layout
  const edge = scrolled ? page.getBoundingClientRect().top : 0;
  const anchor = scrolled && views.find(view => view.element.getBoundingClientRect().bottom > edge)?.element;
  const place = anchor ? anchor.getBoundingClientRect().top : 0;
  insert(mails, isNew);
  if (anchor) page.scrollTop += anchor.getBoundingClientRect().top - place;
  drawMarks();
}

const makeView = (mail: Mail, at?: Place) =>
  new MailView(mail, { showSubject: set.sessionType === 2 || set.sessionType === 3, onToggle: toggle }, at);
const ahead = new Ahead(list, makeView, () => views.filter(view => view.open));

let free: Place | undefined; // for whatever is read next
function makeRoom(): void {
  if (!free) list.append((free = new Place()).element);
}

function insertFirst(mail: Mail): void {
  if (!free) return insert([mail]);
  views.push(makeView(mail, free));
  free = undefined;
}

function insert(mails: Mail[], isNew = false): void {
  const known = new Map(views.map(view => [keyOf(view.ids), view]));
  for (const mail of mails) {
    const old = known.get(keyOf(mail));
    if (old) {
      old.setHead(mail);
      continue;
    }
    const view = makeView(mail);
    known.set(keyOf(mail), view);
    view.isNew = isNew;
    if (isNew) view.setHead({});
    let next = views.length; // most are older than all others
    while (next > 0 && compare(mail, views[next - 1].mail) < 0) --next;
    if (next > 0) views[next - 1].element.after(view.element);
    else list.prepend(view.element);
    views.splice(next, 0, view);
  }
}

// What was read stays in sight until the next text stands, so that a click draws the page once and not in pieces.
const longestStay = 100;
let turnPage: (() => void) | null = null;

// last: the one mail that was read, which stays near.
function turnPageSoon(old: HTMLElement[], last: MailView | null): void {
  for (const { element } of views) element.dataset.coming = "";
  const turn = () => {
    if (turnPage !== turn) return;
    turnPage = null;
    // To take a text away takes the engine longer than to hide it.
    for (const element of old) element.dataset.ahead = "";
    if (last) ahead.keep(last);
    afterPaint(() => {
      for (const element of old) if (element !== last?.element) element.remove();
    });
    const shown = views;
    const uncover = (some: MailView[]) => {
      for (const { element } of some) delete element.dataset.coming;
    };
    // Below a text that fills the page nobody sees the others yet: it need not wait until they have their places. To ask
    // the engine for its height would lay out the page once more.
    const isFull = shown[0]?.frames().some(frame => parseFloat(frame.style.height) > innerHeight);
    uncover(isFull ? shown.slice(0, 1) : shown);
    drawMarks();
    page.scrollTop = 0;
    if (!isFull) return void loadMoreIfNear();
    afterPaint(() => {
      uncover(shown);
      if (shown === views) void loadMoreIfNear();
    });
  };
  turnPage = turn;
  setTimeout(turn, longestStay);
}

function showFromTop(): void {
  drawMarks();
  page.scrollTop = 0;
  void loadMoreIfNear();
}

function drawMarks(): void {
  if (turnPage) return;
  const first = views[0]?.mail;
  if (title.textContent !== set.title) title.className = "long";
  title.textContent = set.title || "（无主题）";
  document.title = title.textContent;  // names what is printed
  if (!first) return marks.replaceChildren();
  const single = set.sessionType < 2;
  const starred = views.some(view => view.mail.starred);
  const star = el(
    "button",
    {
      className: `mark${starred ? " star" : ""}`,
      "aria-pressed": starred,
      onclick: () => {
        const changed = starred ? views.filter(view => view.mail.starred) : views.slice(0, 1);
        for (const view of changed) {
          void markFlag(view.ids, { starred: !starred }).catch(() => {});
          view.setHead({ starred: !starred });
        }
        drawMarks();
        marks.querySelector<HTMLElement>(".mark")?.focus({ preventScroll: true });
      },
    },
    icon(starred ? "star-fill" : "star"),
    starred ? "已加星标" : "加星标",
  );
  const count = () =>
    el("span", null, icon("chat-left-text"), `往来${Math.max(views.length, set.total ?? 0)}封`);
  fill(
    marks,
    single && !first.forceHideMenu ? star : null,
    single && views.length > 1 ? count() : null,
    single && views.some(view => view.mail.atMe) ? el("span.at", null, icon("at"), "提到了我") : null,
  );
}

function show(document: MailSet): void {
  clearTimeout(timer);
  if (turnPage) for (const { element } of views) element.remove(); // nobody has seen them
  turnPage = null;
  paper.end();
  if (!document.mails.some(find)) finder.end();
  const before = set.sessionType === document.sessionType && views.length === 1 ? views[0] : null;
  [queue, coming, views] = [[], "", []];
  set = document;
  mayLoadMore = set.mails.length > 0;
  loadingMore = false;
  const mails = [...set.mails].sort(compare);
  if (before?.open && before.arrival === "there") ahead.keep(before);
  const ready = mails[0] && ahead.take(mails[0]);
  if (ready) views.push(ready);
  const mayStay = !ready && !!mails[0]?.content;
  const last = mayStay && before ? ahead.take(before.mail) : null;
  const old = ([...list.children] as HTMLElement[]).filter(
    child => child !== ready?.element && child !== free?.element && child.dataset.ahead === undefined,
  );
  const isComing = mayStay && old.length > 0;
  end.replaceChildren();
  if (!list.isConnected) fill(page, el("header", null, title, marks), list, end);
  // First the newest: its text is on its way while the others are made and the page finds its layout.
  if (!ready && mails[0]) insertFirst(mails[0]);
  if (views[0]) open(views[0]);
  if (!isComing) for (const child of old) child.remove();
  insert(mails.slice(1));
  if (isComing) turnPageSoon(old, last);
  else showFromTop();
}

async function loadMoreIfNear(): Promise<void> {
  if (!mayLoadMore || loadingMore || page.scrollHeight - page.scrollTop - page.clientHeight > 400) return;
  if (await loadMore()) void loadMoreIfNear();
}

// False: there are none, or they are on their way.
async function loadMore(many = false): Promise<boolean> {
  if (!mayLoadMore || loadingMore) return false;
  const shown = set;
  loadingMore = true;
  const spinner = setTimeout(() => fill(end, el("span.spin")), 300);
  const more: Partial<MailSet> = await askJson<MailSet>("ui.readMailEvent", { loadMore: { many } }).catch(() => ({}));
  clearTimeout(spinner);
  if (shown !== set) return false;
  end.replaceChildren();
  loadingMore = false;
  mayLoadMore = !!more.mails?.length;
  if (more.mails) add(more.mails);
  else drawMarks();
  return true;
}

function remove(ids: Ids[]): void {
  turnPage?.();
  const gone = new Set(ids.map(keyOf));
  const wasOpen = views.some(view => view.open && gone.has(keyOf(view.ids)));
  for (const view of views) if (gone.has(keyOf(view.ids))) view.element.remove();
  if (set.total) set.total -= ids.length;
  views = views.filter(view => !gone.has(keyOf(view.ids)));
  queue = queue.filter(view => !gone.has(keyOf(view.ids)));
  drawMarks();
  if (wasOpen && views[0] && !views.some(view => view.open)) open(views[0]);
  void loadMoreIfNear();
}

function unfold(view: MailView): void {
  view.setOpen(true);
  report(view);
}

const finder = new Finder({
  getScroller: () => page,
  getTitle: () => title,
  getMails: () => views,
  loadAll: async () => {
    for (const shown = set; shown === set && mayLoadMore; ) {
      if (!(await loadMore(true))) await new Promise(resolve => setTimeout(resolve, 20));
    }
  },
  count: async words => {
    type Found = { found: (Ids & Count)[] };
    const { found = [] } = await askJson<Found>("ui.readMailEvent", { countWords: { words } });
    return new Map(found.map(one => [keyOf(one), one]));
  },
  // Nobody has chosen to read it.
  open: unfold,
});

// Up and down go from mail to mail while a mail, not its text, has the focus.
function moveFocus(event: KeyboardEvent): void {
  const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
  const at = views.findIndex(view => view.element.contains(document.activeElement) && !view.open);
  if (!step || at < 0 || !views[at + step]) return;
  event.preventDefault();
  views[at + step].element.querySelector<HTMLElement>("button")!.focus();
}

// The keys scroll the text unless they are for something else. Only who has come by them sees a mark of it.
function takeKeys(): void {
  if (!document.hasFocus() || document.activeElement !== document.body) return;
  page.dataset.unmarked = "";
  page.focus({ preventScroll: true });
}
addEventListener("focus", takeKeys);
page.addEventListener("blur", () => {
  if (document.activeElement !== page) delete page.dataset.unmarked; // else only the window has lost the keys
});
takeKeys();

const scrollByPage = (direction: number) => page.scrollBy(0, direction * (page.clientHeight - 40));

// The engine keeps the space bar within the frame of a text, where nothing scrolls.
function turnBySpace(event: KeyboardEvent): void {
  const isForOther = event.ctrlKey || event.altKey || event.metaKey;
  const control = (event.target as Element).closest?.("summary, button, input, select, textarea");
  if (event.key !== " " || isForOther || control) return;
  event.preventDefault();
  scrollByPage(event.shiftKey ? -1 : 1);
}

const paper = new Sheets(() => ({ title: title.textContent!, views }));

// Folded mails are printed as they are shown.
function getPaper(): Paper {
  const arrivals = views.filter(view => view.open).map(view => view.arrival);
  const isComing = !views.length || coming || queue.length || arrivals.includes("coming");
  const text = isComing ? "coming" : arrivals.includes("missing") ? "missing" : "there";
  return { text, pictures: text === "there" ? paper.getPictures() : "coming" };
}

const calls = mailCalls(find, ids => {
  if (keyOf(ids) !== coming) return;
  reportNext();
  if (coming) tellLayOut(ids); // the next one is only fetched
});

expose({
  webui: {
    ...calls.webui,
    showMail: show,
    addMails: (document: MailSet) => {
      Object.assign(set, { title: document.title || set.title, total: document.total });
      add(document.mails);
    },
    appendNewMail: (document: MailSet & { appendType: number }) => {
      set.total = document.total;
      add(document.mails, document.appendType === 0);
    },
    unfoldMail: ([mail]: Ids[]) => {
      const view = find(mail);
      if (view && !view.open) unfold(view);
    },
    notifyMailRemoved: ({ mailIds }: { mailIds: Ids[] }) => remove(mailIds),
    prepareMails: ({ mails }: MailSet) => ahead.prepare(mails),
    find: (request: { words: string; step: number }) => finder.find(request),
    turnPage: scrollByPage,
    enterText: () => {
      page.focus({ preventScroll: true });
      delete page.dataset.unmarked;
    },
    reselectSelMail: () => select(views.find(one => one.open)),
    resetLoadMoreStatus: () => {
      mayLoadMore = true;
      void loadMoreIfNear();
    },
    notifyFullScreen: ({ isFullScreen }: { isFullScreen: boolean }) => page.classList.toggle("full", isFullScreen),
  },
  window: {
    ...calls.window,
    resetInlineAttachment: (id: string, url: string, accountId: string, mailId: string) => {
      calls.window.resetInlineAttachment(id, url, accountId, mailId);
      const view = find({ accountId, mailId });
      if (view) paper.setPicture(view, id, url);
    },
    updateMailStatus: (list: (Ids & Partial<Mail>)[]) => {
      calls.window.updateMailStatus(list);
      drawMarks();
    },
    resetTitle: (text: string) => {
      set.title = text;
      drawMarks();
    },
    endPaper: () => paper.end(),
  },
  webApp: {
    getPaper,
    getReadReceiptContent: ({ language, accountId, mailId }: Ids & { language: string }) => {
      const mail = find({ accountId, mailId })?.mail;
      if (!mail) throw new Error("This mail is not shown");
      const [read, subject, sent] =
        language === "en"
          ? ["This mail has been read.", "Subject: ", "Sent: "]
          : ["这封邮件已经被阅读。", "主题：", "发送时间："];
      return {
        content: el("div", null, el("p", null, read), el("p", null, subject, mail.subject, el("br"), sent, mail.date))
          .outerHTML,
      };
    },
  },
});

// After an error of its own the page may show anything: the next set gets a new one.
addEventListener("error", event => {
  if (event.error) tell("ui.readMailEvent", { reloadViewerNextTime: {} });
});
list.addEventListener("ready", event => {
  (event.target as HTMLIFrameElement).contentDocument?.addEventListener("keydown", turnBySpace);
  turnPage?.();
  requestIdleCallback(makeRoom);
});
page.addEventListener("scroll", () => void loadMoreIfNear(), { passive: true });
page.addEventListener("keydown", moveFocus);
new ResizeObserver(() => void loadMoreIfNear()).observe(page);
ready({ itemHeight: foldedHeight });
