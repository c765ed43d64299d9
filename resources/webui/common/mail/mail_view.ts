// One mail, folded to a line or open. The page that holds it says what happens when it is opened.
import { ask, askJson, tell } from "../bridge";
import { AD_TAIL } from "../config";
import { afterPaint, el, icon, portrait, setPhoto } from "../dom";
import { emptyFrame, fillWithMail, openLink } from "../foreign";
import { fullTime, setNow, whenText } from "../format";
import { Sheet, type Arrival } from "../paper";
import { AttachmentList } from "./attachments";
import { meetingCard, type Meeting } from "./meeting";
import { read, replacePicture } from "./read";
import { recipientNames, recipients, shownName, viewContact } from "./people";
import { FileKind, isFake, nameOf, type Address, type Attachment, type Ids, type Mail } from "./types";

interface Recall {
  name: string;
  email: string;
  status: number;
  detail: string;
}

const recallFailed = 7; // without a reason

function recallMark(status: number): HTMLElement {
  if (status === 2) return el("span.spin");
  if (status === 1) return icon("dash-circle", "i14");
  return status === 0 ? icon("check-circle-fill", "i14 good") : icon("x-circle-fill", "i14 bad");
}

export interface MailViewOptions {
  showSubject: boolean; // in every mail, since the set has no subject of its own
  active?: boolean; // has buttons; true unless said
  onToggle?(view: MailView): void;
}

// After midnight "today" is yesterday. The computer may have slept meanwhile, and a hidden page is woken seldom.
function followTheDay(): void {
  for (const time of document.querySelectorAll<HTMLTimeElement>(".mail time[datetime]")) {
    const text = whenText(time.dateTime);
    if (time.textContent !== text) time.textContent = text;
  }
}
setInterval(followTheDay, 20_000);
document.addEventListener("visibilitychange", followTheDay);

// Where a mail will stand. To make its frame takes the engine longer than to fill it, so that is there before.
export class Place {
  readonly body = el("div.body");
  frame? = this.body.appendChild(emptyFrame());
  readonly element = el("article", { hidden: true }, this.body);
}

export class MailView {
  readonly element: HTMLElement;
  readonly ids: Ids;
  open = false;
  isNew = false;
  private readonly head = el("div.head");
  private readonly notices = el("div.notices");
  private readonly body: HTMLElement;
  private fileList?: AttachmentList; // folded mails need none
  private attached: Attachment[] = [];
  private photo = "";
  private shown = ""; // address of the body
  private frame: HTMLIFrameElement | null = null;
  private missing = false; // what was to be shown
  private stands = false; // the frame's text
  private pictures = new Map<string, string>(); // content id to address
  private calendar: HTMLElement | null = null;
  private calendarsComing = 0;
  private recall: HTMLElement | null = null;
  private receipt = 0;
  private waiting = 0;
  private drawn = ""; // what the head says

  constructor(
    public mail: Mail,
    private readonly options: MailViewOptions,
    private readonly place?: Place,
  ) {
    this.element = place?.element ?? el("article");
    this.element.hidden = false;
    this.body = place?.body ?? el("div.body");
    this.ids = { accountId: mail.accountId, mailId: mail.mailId };
    this.receipt = mail.readReceiptStatus ?? 0;
    this.element.tabIndex = -1;
    if (mail.now) setNow(mail.now);
    this.draw();
  }

  private get files(): AttachmentList {
    return (this.fileList ??= new AttachmentList(this.ids, () => this.mayOpenFile()));
  }

  get active(): boolean {
    return this.options.active !== false;
  }

  setOpen(open: boolean, ahead = false): void {
    if (open === this.open) return;
    this.open = open;
    this.isNew = false;
    this.draw();
    this.frame = null;
    if (!open) return this.element.replaceChildren(this.head);
    if (!this.body.isConnected) this.element.append(this.body); // a frame that moves loads anew
    this.body.before(this.notices, ...(this.calendar ? [this.calendar] : []), this.files.element);
    this.drawNotices();
    const url = this.shown || this.mail.content;
    if (ahead) return;
    if (url) this.setContent(url);
    else this.showWaiting();
  }

  setHead(mail: Partial<Mail>): void {
    this.mail = { ...this.mail, ...mail, ...this.ids };
    if (mail.now) setNow(mail.now);
    if (mail.readReceiptStatus) this.receipt = mail.readReceiptStatus;
    if (this.describe() === this.drawn) return;
    this.draw();
    if (this.open) this.drawNotices();
  }

  private describe(): string {
    return JSON.stringify([{ ...this.mail, now: "" }, this.open, this.isNew, this.receipt]);
  }

  setPhoto(url: string): void {
    this.photo = url;
    const disc = this.head.querySelector<HTMLElement>(".p");
    if (disc) setPhoto(disc, url);
  }

  setAttachments(list: Attachment[]): void {
    this.attached = list;
    this.listFiles();
  }

  // The meeting on the card is in a file, too, which tells nobody more.
  private listFiles(): void {
    const meetings = this.attached.filter(one => one.type !== FileKind.kInText && /\.ics$/i.test(one.name));
    const hidden = this.calendar && meetings.length === 1 ? meetings[0] : null;
    this.files.set(this.attached.filter(one => one !== hidden));
  }

  setAttachmentStates(list: { attachmentId: string; status: number }[]): void {
    this.files.setStates(list);
  }

  startDownload(id: string): void {
    this.files.startDownload(id);
  }

  // Its text is laid out before anybody reads it, so nobody outside may learn of that.
  prepare(): void {
    this.setOpen(true, true);
    if (this.mail.content) this.setContent(`${this.mail.content}?ahead=1`);
  }

  // Now it is read. What was left out comes.
  show(): void {
    const inside = this.frame?.contentDocument;
    const url = this.mail.content;
    if (!url || this.shown !== `${url}?ahead=1`) return;
    if (!this.stands || !inside || inside.documentElement.classList.contains("held")) return this.setContent(url);
    this.shown = url;
    afterPaint(() => this.loadPictures()); // to ask for many takes longer than to show the text
  }

  private loadPictures(): void {
    for (const picture of this.frame?.contentDocument?.querySelectorAll<HTMLImageElement>("img[data-held]") ?? []) {
      picture.src = picture.dataset.held!;
      picture.removeAttribute("data-held");
    }
  }

  // It is there, or on its way.
  showsContent(url: string): boolean {
    return !!this.frame && !this.missing && this.shown === url;
  }

  setContent(url: string): void {
    clearTimeout(this.waiting);
    this.shown = url;
    this.missing = this.stands = false;
    const frame = this.place?.frame ?? emptyFrame();
    delete this.place?.frame;
    frame.title = "正文";
    frame.addEventListener("missing", () => {
      if (frame === this.frame) this.missing = true;
    });
    frame.addEventListener("ready", () => {
      const inside = frame.contentDocument;
      if (!inside?.body) return;
      if (frame === this.frame) this.stands = true;
      // Whether a mail has ended the client is judged by its text, which comes after the head.
      if (inside.documentElement.classList.contains("as-text")) this.setHead({ asText: true });
      if (AD_TAIL && this.mail.removeWebmailADs) for (const tail of inside.querySelectorAll(AD_TAIL)) tail.remove();
      for (const [id, picture] of this.pictures) replacePicture(inside, id, picture);
    });
    // The old text stays until the new one is there.
    const old = this.frame;
    this.frame = frame;
    for (const child of [...this.body.children]) if (child !== old && child !== frame) child.remove();
    if (old) {
      frame.classList.add("coming");
      frame.addEventListener(
        "ready",
        () => {
          old.remove();
          frame.classList.remove("coming");
        },
        { once: true },
      );
    }
    if (!frame.isConnected) this.body.append(frame);
    fillWithMail(frame, url, (link, text) => this.openLink(link, text));
  }

  setPicture(id: string, url: string): void {
    this.pictures.set(id, url);
    const inside = this.frame?.contentDocument;
    if (inside?.body) replacePicture(inside, id, url);
  }

  async setCalendar(url: string): Promise<void> {
    ++this.calendarsComing;
    const text = await read(url).catch(() => "");
    --this.calendarsComing;
    const meeting = text ? (JSON.parse(text) as Meeting) : null;
    // A file may be meant for somebody else.
    const isGuest = meeting && !meeting.isOrganizer && meeting.status !== 0;
    const mayAnswer = this.active && (!this.mail.forceHideMenu || (this.mail.isFile && isGuest));
    this.calendar?.remove();
    this.calendar = meeting ? meetingCard(this.ids, meeting, !!mayAnswer) : null;
    if (this.calendar) this.notices.after(this.calendar);
    this.listFiles();
  }

  setFailed(reason: number): void {
    clearTimeout(this.waiting);
    if (this.frame) return; // what is there stays
    this.missing = true;
    this.body.replaceChildren(
      el(
        "div",
        { className: "failed", role: "alert" },
        el("span", null, reason === 1 ? "没有网络，这封邮件还没有收取下来" : "这封邮件没有收取下来"),
        this.active
          ? el(
              "button",
              {
                className: "b small",
                onclick: () => {
                  this.showWaiting();
                  tell("ui.reloadMail", this.ids);
                },
              },
              icon("arrow-clockwise", "i14"),
              "重试",
            )
          : null,
      ),
    );
  }

  setReceipt(status: number): void {
    this.receipt = status;
    this.mail.requestReadReceipt = true;
    this.drawNotices();
  }

  setFakeClosed(closed: boolean): void {
    this.mail.closeSysFake = closed;
    this.drawNotices();
  }

  setRecall(list: Recall[], expand: boolean): void {
    const done = list.filter(one => one.status === 0).length;
    const word = list.some(one => one.status === 2)
      ? "正在撤回"
      : done === list.length
        ? "已全部撤回"
        : done
          ? `${list.length}人中${done}人已撤回`
          : "没有撤回";
    const again = () => tell("ui.readMailEvent", { recallMail: this.ids });
    const recall = el(
      "details",
      { className: "notice recall", open: expand || (this.recall as HTMLDetailsElement | null)?.open },
      el(
        "summary",
        null,
        icon("arrow-counterclockwise", "i14"),
        el("b", null, "撤回"),
        el("span", { className: "grow" }, word),
        this.active && list.some(one => one.status === recallFailed)
          ? el("button", { className: "link", onclick: again }, "重试")
          : null,
        icon("chevron-down", "i14"),
      ),
      el(
        "div.list",
        null,
        list.map(one =>
          el(
            "div.row",
            null,
            el("span.one", null, nameOf({ mail: one.email, name: one.name })),
            el("span.grow.one.address", null, one.email),
            recallMark(one.status),
            el("span", { className: one.status === 0 ? "good" : one.status > 2 ? "bad" : "" }, one.detail),
          ),
        ),
      ),
    );
    this.recall = recall;
    this.drawNotices();
  }

  get arrival(): Arrival {
    return this.missing ? "missing" : this.stands && !this.calendarsComing ? "there" : "coming";
  }

  // With the pictures of its text.
  get isWhole(): boolean {
    const pictures = [...(this.frame?.contentDocument?.images ?? [])];
    return (
      this.arrival !== "coming" && pictures.every(one => !one.dataset.held && (one.complete || one.loading === "lazy"))
    );
  }

  frames(): HTMLIFrameElement[] {
    return this.frame && this.open ? [this.frame] : [];
  }

  get hasFiles(): boolean {
    return this.attached.length > 0; // they are listed after it has opened
  }

  // What it says besides its text; of a folded one what its head will say, without all that makes a head.
  getFacts(): Element[] {
    if (this.open) return [this.head, ...(this.calendar ? [this.calendar] : []), this.files.element];
    const { mail, name, by } = this;
    const address = (mail.from ?? mail.sender)?.mail;
    const subject = this.options.showSubject ? mail.subject : "";
    const facts = [subject, name, address && `<${address}>`, by, ...recipientNames(mail), whenText(mail.date)];
    return [el("pre", null, facts.filter(one => one).join("\n"))];
  }

  // Somebody else has sent it.
  private get by(): string {
    const { from, sender } = this.mail;
    return sender && from && sender.mail.toLowerCase() !== from.mail.toLowerCase() ? `由 ${sender.mail} 代发` : "";
  }

  get name(): string {
    return shownName(this.mail.from ?? this.mail.sender, this.mail);
  }

  // For paper. Null: its text is not here, or it is folded.
  makeSheet(): Sheet | null {
    const inside = this.frame?.contentDocument;
    if (!this.open || !inside?.body) return null;
    this.loadPictures();
    const sheet = new Sheet(
      this.mail,
      this.attached.filter(one => one.type !== FileKind.kInText).map(one => one.name),
    );
    if (this.calendar) sheet.setMeeting(this.calendar.cloneNode(true));
    sheet.setText((inside.compatMode === "BackCompat" ? "" : "<!doctype html>") + inside.documentElement.outerHTML);
    return sheet;
  }

  // A spinner only when it takes long enough to be noticed.
  private showWaiting(): void {
    clearTimeout(this.waiting);
    this.missing = this.stands = false;
    this.body.replaceChildren();
    this.waiting = setTimeout(
      () =>
        this.body.replaceChildren(
          el("div.waiting", null, el("span", { className: "spin", role: "progressbar", "aria-label": "正在收取" })),
        ),
      300,
    );
  }

  private draw(): void {
    const { mail, open } = this;
    this.drawn = this.describe();
    this.element.className = `mail ${open ? "open" : "folded"}${mail.unread ? " unread" : ""}${this.isNew ? " new" : ""}`;
    const from = mail.from ?? mail.sender;
    const name = this.name;
    const time = el("time", { className: "num", title: fullTime(mail.date), dateTime: mail.date }, whenText(mail.date));
    const disc = portrait(name, this.photo, open ? 40 : 28);
    if (!from && !mail.date)
      this.head.replaceChildren(); // the head has not come yet
    else if (open) this.head.replaceChildren(...this.openHead(from, name, disc, time));
    else {
      const line = el(
        "button",
        { className: "line", "aria-expanded": false },
        disc,
        el("b", { className: "one name" }, name),
        this.isNew ? el("span.newmark", null, "新") : null,
        mail.atMe ? el("span.at", null, "@我") : null,
        el(
          "span",
          { className: "one grow" },
          this.options.showSubject ? el("span.subject", null, mail.subject || "（无主题）") : null,
          mail.summary ?? "",
        ),
        mail.hasAttachment ? icon("paperclip", "i14") : null,
        mail.starred ? icon("star-fill", "i14 star") : null,
        time,
      );
      line.onclick = () => this.options.onToggle?.(this);
      this.head.replaceChildren(line);
    }
    if (!this.head.isConnected || this.element.firstChild !== this.head) this.element.prepend(this.head);
  }

  private openHead(from: Address | undefined, name: string, disc: HTMLElement, time: HTMLElement): HTMLElement[] {
    const { mail } = this;
    const parts: HTMLElement[] = [];
    if (this.options.showSubject) parts.push(el("h2", null, mail.subject || "（无主题）"));
    const sender = el("button", { className: "sender" }, name);
    if (from?.mail) {
      sender.onclick = () => viewContact(mail, from, false);
      sender.ondblclick = () => viewContact(mail, from, true);
    }
    const address = from?.mail
      ? el(
          "button",
          {
            className: "address",
            title: "写信",
            onclick: () =>
              tell("ui.writeMail", {
                accountId: mail.accountId,
                receivers: [{ name: from.name ?? "", email: from.mail }],
                attachments: [],
              }),
          },
          `<${from.mail}>`,
        )
      : null;
    const by = this.by ? el("span.hint", null, this.by) : null;
    const who = el(
      "div.who",
      null,
      disc,
      el("div", { className: "grow" }, el("div.from", null, sender, address, by), recipients(mail)),
      el("div.side", null, el("span", null, answered(mail), time), this.active ? this.tools() : null),
    );
    if (this.options.onToggle) {
      who.addEventListener("click", event => {
        if (!(event.target as Element).closest("button") && !getSelection()?.toString()) this.options.onToggle!(this);
      });
    }
    parts.push(who);
    return parts;
  }

  private tools(): HTMLElement | null {
    const { mail } = this;
    if (mail.forceHideMenu) return null;
    const action = (more: object) => tell("ui.readMailEvent", { menuAction: { ...this.ids, ...more } });
    const button = (name: string, text: string, run: (event: MouseEvent) => void) =>
      el("button", { className: "t small square", title: text, "aria-label": text, onclick: run }, icon(name, "i14"));
    return el(
      "div",
      { className: "tools" },
      button("reply", "回复", () => action({ reply: true })),
      mail.showReplyAll ? button("reply-all", "回复全部", () => action({ reply: false })) : null,
      button("forward", "转发", () => action({ forward: true })),
      button("three-dots", "更多", event => {
        const place = (event.currentTarget as Element).getBoundingClientRect();
        action({ menu: { x: Math.round(place.left), y: Math.round(place.bottom) } });
      }),
    );
  }

  private drawNotices(): void {
    const { mail } = this;
    const list: (HTMLElement | null)[] = [];
    if (isFake(mail)) {
      list.push(
        el(
          "div",
          { className: "notice warn", role: "alert" },
          icon("exclamation-triangle", "i14"),
          el("span", { className: "grow" }, "这封邮件可能不是发件人本人发出的，小心其中的链接和附件"),
          this.active
            ? el("button", { className: "link", onclick: () => tell("storage.closeSysFake", this.ids) }, "不再提醒")
            : null,
        ),
      );
    }
    if (mail.asText) {
      list.push(
        el(
          "div",
          { className: "notice", role: "status" },
          icon("exclamation-triangle", "i14"),
          el("span", { className: "grow" }, "这封邮件的排版曾使程序失去响应，所以只显示文字"),
          this.active
            ? el(
                "button",
                { className: "link", onclick: () => tell("ui.readMailEvent", { showAsSent: this.ids }) },
                "按原样显示",
              )
            : null,
        ),
      );
    }
    if (mail.timedMail)
      list.push(el("div.notice", null, icon("clock", "i14"), `定时邮件，将在${whenText(mail.date)}发出`));
    if (mail.requestReadReceipt) list.push(this.receiptNotice());
    list.push(this.recall);
    this.notices.replaceChildren(...list.filter(one => one !== null));
  }

  private receiptNotice(): HTMLElement | null {
    const send = (more: object) => tell("ui.readMailEvent", { sendReadReceipt: { ...this.ids, ...more } });
    const button = (text: string, more = {}) => el("button", { className: "link", onclick: () => send(more) }, text);
    const [text, ...tools] =
      this.receipt === 1
        ? ["已发送已读回执"]
        : this.receipt === 3
          ? ["没有发送已读回执"]
          : this.receipt === 5
            ? ["正在发送已读回执"]
            : this.receipt === 2
              ? ["已读回执没有发出", button("重试"), button("不发送", { noSend: true })]
              : ["发件人想知道你已读到这封邮件", button("发送回执"), button("不发送", { noSend: true })];
    return el(
      "div",
      { className: "notice", role: "status" },
      icon("envelope-check", "i14"),
      el("span", { className: "grow" }, text),
      this.active ? tools : null,
    );
  }

  private openLink(url: string, text: string): void {
    if (isFake(this.mail)) tell("ui.readMailEvent", { openFakeMailURL: { url, text } });
    else openLink(url, text);
  }

  private async mayOpenFile(): Promise<boolean> {
    if (!isFake(this.mail)) return true;
    const answer = await askJson<{ continue: boolean }>("ui.readMailEvent", { reconfirmOpenFakeMailAttach: {} }).catch(
      () => null,
    );
    return answer?.continue === true;
  }
}

// What the user has done with it.
function answered({ replied, forwarded }: Mail): HTMLElement | null {
  const text = replied && forwarded ? "已回复并转发" : replied ? "已回复" : forwarded ? "已转发" : "";
  return text ? el("span.answered", null, icon(replied ? "reply" : "forward", "i12"), text) : null;
}

export const markFlag = (ids: Ids, flag: object) => ask("ui.readMailEvent", { markFlag: { ...ids, ...flag } });
