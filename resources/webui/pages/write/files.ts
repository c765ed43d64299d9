// The files of the mail being written. Huge ones go to the cloud while the user writes on.
import { askJson, HostError, tell } from "../../common/bridge";
import { el, fileIcon, fileName, icon, sizeText } from "../../common/dom";
import { expiryText, hasExpired, leftText } from "../../common/format";
import { FileKind, type Attachment } from "../../common/mail/types";

interface Upload {
  hugeLink: string;
  fileId: string;
  hugeExpiredDate: number | string;
  hugeExpiredClock?: string;
  fileSize: number | string;
}
enum Status {
  kThere = 0,
  kMissing = 2,
  kGone = 3, // from the space on the server; it can go up again
  kLost = 4, // from there, and it is not on this computer
}
interface File extends Attachment {
  card: HTMLElement;
  drawing: HTMLElement;
  note: HTMLElement;
  bar: HTMLElement;
  retry: HTMLElement;
  uploading: boolean;
  failed: boolean;
  status: Status;
}
const kNoRoom = 5; // the upload's failure when the space is full

const event = (action: string, value: object): Promise<any> => askJson<any>("ui.writeMailEvent", { [action]: value });

export class FileArea {
  private readonly files = new Map<string, File>();
  private timer = 0;
  private readonly full = el(
    "div",
    { className: "full", hidden: true },
    icon("cloud-slash"),
    el("span.grow", null, "云附件空间不足，清理后可以继续上传"),
    el("button", { className: "t small", onclick: () => void event("cleanSpace", {}).catch(() => {}) }, "清理空间"),
  );

  constructor(private readonly element: HTMLElement) {
    element.className = "files";
    element.hidden = true;
    element.before(this.full);
  }

  get ids(): string[] {
    return [...this.files.keys()];
  }

  add(list: Attachment[], upload = false): void {
    for (const data of list) {
      if (data.type === FileKind.kInText) continue;
      let file = this.files.get(String(data.id)); // a draft's, which was on its way when the client ended
      if (!file) {
        file = this.make({ ...data, id: String(data.id) });
        this.files.set(file.id, file);
        this.element.append(file.card);
      }
      if (upload && !file.hugeLink && !file.uploading) void this.upload(file);
    }
    this.element.hidden = !this.files.size;
  }

  removeHuge(): void {
    for (const file of [...this.files.values()].filter(one => one.type === FileKind.kHuge)) this.remove(file);
  }

  setStatus(list: { attach_id: string | number; status: number }[]): void {
    for (const { attach_id, status } of list) {
      const file = this.files.get(String(attach_id));
      if (!file) continue;
      file.status = status;
      this.show(file);
    }
  }

  setSpaceFull(isFull: boolean): void {
    this.full.hidden = !isFull;
  }

  locate(list: { id: string | number }[] = [...this.files.values()]): void {
    this.element.scrollIntoView({ block: "start" });
    for (const { id } of list) {
      const card = this.files.get(String(id))?.card;
      if (!card) continue;
      card.classList.remove("found");
      void card.offsetWidth; // starts the animation anew
      card.classList.add("found");
    }
  }

  // The block that tells the receivers where the huge files lie.
  makeLinks(): HTMLElement | null {
    const links = [...this.files.values()]
      .filter(file => file.type === FileKind.kHuge && file.hugeLink && file.status === Status.kThere)
      .map(file => {
        const expiry = expiryText(file.hugeExpiredDate, file.hugeExpiredClock);
        const link = el(
          "a",
          { href: file.hugeLink, style: "display:block;margin-top:6px" },
          `${file.name}（${[sizeText(file.size), expiry].filter(Boolean).join("，")}）`,
        );
        for (const [name, value] of Object.entries({
          download: file.hugeLink,
          expiretime: file.hugeExpiredDate ?? 0,
          filesize: file.size,
          filename: file.name,
        }))
          link.setAttribute(name, String(value));
        return link;
      });
    return links.length ? el("div", { id: "divBrellinBigAttach", style: "margin-top:20px" }, links) : null;
  }

  private make(data: Attachment): File {
    const drawing = data.type === FileKind.kHuge ? icon("cloud", "cloud") : fileIcon(data.name);
    const note = el("span.note");
    const bar = el("span", { className: "bar", hidden: true });
    const open = el(
      "button",
      { className: "open", title: data.name },
      drawing,
      el("span", { className: "grow" }, fileName(data.name), note),
    );
    const retry = el(
      "button",
      { className: "t small square", title: "重试", "aria-label": `重新上传${data.name}`, hidden: true },
      icon("arrow-clockwise", "i14"),
    );
    const close = el(
      "button",
      { className: "t small square", title: "移除", "aria-label": `移除${data.name}` },
      icon("x-lg", "i12 x"),
    );
    const file: File = {
      ...data,
      card: el("div", { className: "file" }, open, retry, close, bar),
      drawing,
      note,
      bar,
      retry,
      uploading: false,
      failed: false,
      status: Status.kThere,
    };
    open.onclick = () => tell("ui.writer.previewAttachment", { attachmentId: Number(file.id) });
    retry.onclick = () => void this.upload(file);
    close.onclick = () => {
      const next = file.card.nextElementSibling ?? file.card.previousElementSibling;
      this.remove(file);
      next?.querySelector("button")?.focus();
    };
    this.show(file);
    return file;
  }

  private remove(file: File): void {
    if (file.uploading) void event("stopUploadHugeAttachment", { attach_id: file.id }).catch(() => {});
    file.uploading = false;
    this.files.delete(file.id);
    file.card.remove();
    this.element.hidden = !this.files.size;
    if (![...this.files.values()].some(one => one.failed)) this.setSpaceFull(false);
    tell("ui.removeAttachment", { ids: [file.id] });
  }

  private async upload(file: File): Promise<void> {
    file.uploading = true;
    file.failed = false;
    file.status = Status.kThere;
    file.hugeLink = "";
    this.show(file);
    this.watch();
    const answer: Partial<Upload> = await event("uploadHugeAttachment", { attach_id: file.id }).catch(error => {
      if (file.uploading && error instanceof HostError && error.code === kNoRoom) this.setSpaceFull(true);
      return {};
    });
    if (!file.uploading) return; // removed meanwhile
    file.uploading = false;
    file.failed = !answer.hugeLink;
    if (answer.hugeLink) {
      file.hugeLink = answer.hugeLink;
      file.hugeExpiredDate = answer.hugeExpiredDate;
      file.hugeExpiredClock = answer.hugeExpiredClock;
      file.size = answer.fileSize || file.size;
    }
    this.show(file);
  }

  private watch(): void {
    this.timer ||= setTimeout(async () => {
      const attachIds = [...this.files.values()].filter(file => file.uploading).map(file => file.id);
      if (attachIds.length) {
        const { attachsProgress = [] } = await event("getUploadAttachsProgress", { attachIds }).catch(() => ({}));
        for (const { attachmentId, transformSize, fileSize } of attachsProgress) {
          const file = this.files.get(String(attachmentId));
          if (file?.uploading) this.show(file, Number(transformSize), Number(fileSize));
        }
      }
      this.timer = 0;
      if (attachIds.length) this.watch();
    }, 1000);
  }

  private show(file: File, done = 0, all = Number(file.size)): void {
    const huge = file.type === FileKind.kHuge;
    const expired = huge && !!file.hugeLink && hasExpired(file.hugeExpiredDate);
    const gone = file.status > Status.kMissing;
    const bad = gone
      ? "已从空间删除"
      : expired
        ? "已过期，请重新添加"
        : file.status === Status.kMissing
          ? "找不到这个文件"
          : file.failed
            ? "上传失败"
            : "";
    const size = !file.uploading ? sizeText(file.size) : done ? `${sizeText(done)} / ${sizeText(all)}` : "等待上传";
    const left = huge && file.hugeLink ? leftText(file.hugeExpiredDate) : "";
    file.note.textContent =
      bad || [huge && !file.hugeLink && !done ? "云附件" : "", size, left && `${left}内有效`].filter(Boolean).join("　");
    if (huge) {
      const state = bad ? "cloud-slash" : file.hugeLink ? "cloud-check" : done ? "cloud-arrow-up" : "cloud";
      file.drawing.dataset.i = state;
    }
    file.card.classList.toggle("bad", bad !== "");
    file.card.classList.toggle("gone", gone || expired);
    file.card.classList.toggle("waiting", file.uploading && !done);
    file.retry.hidden = !file.failed && file.status !== Status.kGone;
    file.bar.hidden = !file.uploading;
    file.bar.style.width = `${all ? Math.min(100, (done / all) * 100) : 0}%`;
  }
}
