// The files of one mail: opened, saved, dragged out.
import { ask, askJson, tell } from "../bridge";
import { el, fileIcon, fileName, icon, sizeText, whenSeen } from "../dom";
import { hasExpired, leftText } from "../format";
import { FileKind, type Attachment, type Ids } from "./types";

enum State {
  kAbsent,
  kHere,
  kFetching,
  kFailed,
  kDeleted, // from its server
}

interface File {
  data: Attachment;
  card: HTMLElement;
  note: HTMLElement;
  bar: HTMLElement;
  state: State;
}

export class AttachmentList {
  readonly element = el("div", { className: "files", role: "list", "aria-label": "附件", hidden: true });
  private files = new Map<string, File>();
  private timer = 0;
  private unfolded = false;
  private readonly more = el("button", { className: "t small" });
  private readonly all = el("button", { className: "t small" }, icon("download", "i14"), "全部保存");

  // mayOpen asks before a file of a doubtful mail is opened or saved.
  constructor(
    private readonly ids: Ids,
    private readonly mayOpen: () => Promise<boolean>,
  ) {
    this.more.onclick = () => {
      this.unfolded = !this.unfolded;
      this.fold();
    };
    this.all.onclick = async () => {
      if (await this.mayOpen()) this.tell("saveAllAttachments");
    };
    new ResizeObserver(() => this.files.size && this.fold()).observe(this.element);
    this.element.addEventListener("dragstart", event => {
      event.preventDefault(); // native code drags the files themselves
      const dragged = [...this.files.values()].filter(file => file.card.contains(event.target as Node));
      const marked = [...this.files.values()].filter(file => file.card.classList.contains("marked"));
      const files = dragged.some(file => marked.includes(file)) ? marked : dragged;
      this.tell("attachmentMultiDrag", { attachments: files.map(({ data }) => ({ id: data.id, title: data.name })) });
      // What comes too late to go along will be here next time.
      for (const file of files)
        if (file.state === State.kAbsent && file.data.type === FileKind.kListed) this.fetch(file, "fetchAttachment");
    });
  }

  set(list: Attachment[]): void {
    if (!list.length && !this.files.size) return; // the page would be laid out anew for nothing
    const states = new Map([...this.files].map(([id, file]) => [id, file.state]));
    this.files.clear();
    for (const data of list.filter(one => one.type !== FileKind.kInText))
      this.files.set(data.id, this.makeCard(data, states.get(data.id)));
    const listed = [...this.files.values()];
    this.all.hidden = listed.filter(file => file.data.type === FileKind.kListed).length < 2;
    this.element.replaceChildren(...listed.map(file => file.card), el("div.all", null, this.more, this.all));
    this.element.hidden = !listed.length;
    this.fold();
    this.watch();
  }

  // The text comes into sight below two rows.
  private fold(): void {
    const columns = getComputedStyle(this.element).gridTemplateColumns.split(" ").length;
    const cards = [...this.files.values()].map(file => file.card);
    const room = cards.length > 2 * columns ? 2 * columns : cards.length;
    cards.forEach((card, i) => (card.hidden = i >= room && !this.unfolded));
    this.more.hidden = room === cards.length;
    this.more.textContent = this.unfolded ? "收起" : `还有${cards.length - room}个附件`;
    this.more.setAttribute("aria-expanded", String(this.unfolded));
    this.more.parentElement!.hidden = this.more.hidden && this.all.hidden;
  }

  setStates(list: { attachmentId: string | number; status: number }[]): void {
    for (const { attachmentId, status } of list) {
      const file = this.files.get(String(attachmentId));
      if (file) this.show(file, status);
    }
    this.watch();
  }

  startDownload(id: string | number): void {
    this.setStates([{ attachmentId: id, status: State.kFetching }]);
  }

  private tell(method: string, more: object = {}): void {
    tell(`storage.${method}`, { accountId: this.ids.accountId, mailId: this.ids.mailId, ...more });
  }

  private makeCard(data: Attachment, known?: State): File {
    const note = el("span.note");
    const bar = el("span", { className: "bar", hidden: true });
    const drawing = data.type === FileKind.kHuge ? icon("cloud-arrow-down", "cloud") : fileIcon(data.name);
    const host = data.hugeLink && el("a", { href: data.hugeLink }).host; // any sender can link to any place
    const open = el(
      "button",
      { className: "open", title: host ? `${data.name}\n${host}` : data.name },
      drawing,
      el("span", { className: "grow" }, fileName(data.name || "未命名"), note),
    );
    const save = el(
      "button",
      { className: "t small square save", title: "另存为", "aria-label": `保存${data.name}` },
      icon("download", "i14"),
    );
    const card = el("div", { className: "file", draggable: true, role: "listitem" }, open, save, bar);
    if (
      data.type === FileKind.kListed &&
      data.transferred &&
      data.url &&
      /^image\/(png|jpe?g|gif|webp|bmp)$/i.test(data.contentType ?? "")
    ) {
      const picture = el("img", { alt: "", draggable: false });
      picture.onload = () => drawing.replaceWith(picture);
      const address = `${data.url.split("?")[0]}?size=64`;
      whenSeen(card, () => (picture.src = address)); // a mail may have hundreds, each with millions of points
    }
    const file: File = { data, card, note, bar, state: known ?? (data.transferred ? State.kHere : State.kAbsent) };
    open.onclick = async event => {
      if (event.ctrlKey || event.shiftKey) return void card.classList.toggle("marked");
      if (await this.mayOpen()) this.fetch(file, "openAttachment");
    };
    save.onclick = async () => {
      if (file.state === State.kFetching) return this.tell("cancelAttachment", { attachmentId: data.id });
      if (await this.mayOpen())
        this.fetch(file, data.type === FileKind.kHuge ? "downloadHugeAttachment" : "saveAttachment");
    };
    card.addEventListener("contextmenu", async event => {
      event.preventDefault();
      const buttons = { open, save, all: this.all };
      const items = [
        { menu_name: "open", menu_id: "open", text: "打开" },
        { menu_name: "save", menu_id: "save", text: save.title },
        ...(this.all.hidden ? [] : [{ menu_name: "all", menu_id: "all", text: "全部保存" }]),
      ];
      const chosen = await ask("ui.showMenu", { items }).catch(() => "");
      if (chosen) buttons[chosen as keyof typeof buttons].click();
    });
    this.show(file, file.state);
    return file;
  }

  private fetch(file: File, method: string): void {
    this.tell(method, { attachmentId: file.data.id });
    // The state comes by call, but a slow server should not look like a dead button.
    if (file.state !== State.kHere && method !== "downloadHugeAttachment" && file.data.type === FileKind.kListed)
      this.watch(true);
  }

  private describe(state: State, size: number, huge: boolean, done: number, left: string): string {
    const progress = `${sizeText(done)} / ${sizeText(size)}`;
    if (state === State.kDeleted) return "已被删除";
    if (state === State.kFailed) return "下载失败，点击重试";
    if (state === State.kFetching) return !size ? "正在下载" : huge ? `正在下载　${progress}` : progress;
    if (state === State.kHere && huge) return "已保存";
    return [size && sizeText(size), left && `还剩${left}`].filter(Boolean).join("　");
  }

  private show(file: File, state: State, done = 0): void {
    file.state = state;
    const size = Number(file.data.size);
    const huge = file.data.type === FileKind.kHuge;
    const expired = huge && state !== State.kHere && hasExpired(file.data.hugeExpiredDate);
    const left = huge ? leftText(file.data.hugeExpiredDate) : "";
    const gone = expired || state === State.kDeleted;
    file.note.textContent = expired ? "已过期" : this.describe(state, size, huge, done, left);
    file.card.classList.toggle("failed", state === State.kFailed && !expired);
    file.card.classList.toggle("gone", gone);
    file.card.classList.toggle("soon", left.endsWith("小时") && state === State.kAbsent);
    for (const button of file.card.querySelectorAll("button")) button.disabled = gone;
    if (huge) {
      const drawing = file.card.querySelector<HTMLElement>(".open > i")!;
      drawing.dataset.i = gone ? "cloud-slash" : state === State.kHere ? "cloud-check" : "cloud-arrow-down";
    }
    file.bar.hidden = state !== State.kFetching;
    file.bar.style.width = size ? `${Math.min(100, (done / size) * 100)}%` : "0";
    const save = file.card.querySelector<HTMLElement>(".save")!;
    save.title = state === State.kFetching ? "取消" : "另存为";
    save.firstElementChild!.setAttribute("data-i", state === State.kFetching ? "x-lg" : "download");
  }

  // Asks for the progress while a file is on its way.
  private watch(expected = false): void {
    const running = () => [...this.files.values()].filter(file => file.state === State.kFetching);
    if (this.timer || (!expected && !running().length)) return;
    const step = async () => {
      const ids = [...this.files.values()].filter(file => file.state !== State.kHere).map(file => file.data.id);
      const { progress = [] } = await askJson<{
        progress: { attachmentId: string; transferredSize: number; size: number }[];
      }>("storage.getAttachmentProgress", {
        accountId: this.ids.accountId,
        mailId: this.ids.mailId,
        attachmentIds: ids,
      }).catch(() => ({ progress: [] }));
      for (const one of progress) {
        const file = this.files.get(String(one.attachmentId));
        if (file) this.show(file, State.kFetching, Number(one.transferredSize));
      }
      this.timer = this.element.isConnected && running().length ? setTimeout(step, 500) : 0;
    };
    this.timer = setTimeout(step, 300);
  }
}
