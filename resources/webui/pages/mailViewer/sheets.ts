// What the read page shows, on paper: whole mails, since a frame would be cut where a sheet ends, and a line for each
// that is folded. Pictures are loaded anew, for which printing does not wait, so all this is made when somebody asks.
import { el } from "../../common/dom";
import { fullTime } from "../../common/format";
import type { MailView } from "../../common/mail/mail_view";
import { arrivalOfPictures, type Arrival, type Sheet } from "../../common/paper";

export class Sheets {
  private readonly page = el("div", { className: "sheets", "aria-hidden": "true" });
  private readonly sheets = new Map<HTMLIFrameElement, Sheet>();
  private isPrinting = false; // the engine takes them a moment after it has said so

  constructor(private readonly getMails: () => { title: string; views: MailView[] }) {
    addEventListener("beforeprint", () => {
      this.prepare();
      for (const sheet of this.sheets.values()) sheet.fit();
      this.isPrinting = true;
    });
    addEventListener("afterprint", () => {
      this.isPrinting = false;
      this.end();
    });
  }

  getPictures(): Arrival {
    this.prepare();
    return arrivalOfPictures([...this.sheets.values()]);
  }

  // One that has come since the sheet was made.
  setPicture(view: MailView, id: string, url: string): void {
    for (const frame of view.frames()) this.sheets.get(frame)?.setPicture(id, url);
  }

  end(): void {
    if (this.isPrinting) return;
    this.page.remove();
    this.sheets.clear();
  }

  private prepare(): void {
    const { title, views } = this.getMails();
    const parts = views.map(view => this.findSheet(view) ?? drawLine(view));
    this.page.replaceChildren(el("h1", null, title), ...parts);
    if (!this.page.isConnected) document.body.append(this.page);
  }

  private findSheet(view: MailView): HTMLElement | undefined {
    const [frame] = view.frames();
    if (!frame) return undefined;
    const sheet = this.sheets.get(frame) ?? view.makeSheet();
    if (sheet) this.sheets.set(frame, sheet);
    return sheet?.element;
  }
}

function drawLine({ name, mail }: MailView): HTMLElement {
  return el(
    "div.line",
    null,
    el("b", { className: "one name" }, name),
    el("span", { className: "one grow" }, mail.summary ?? ""),
    el("time.num", null, fullTime(mail.date)),
  );
}
