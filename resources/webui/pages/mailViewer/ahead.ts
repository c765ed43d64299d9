// The mails that are probably read next. Their texts are laid out behind the one that is read, so that turning to them
// shows them at once. A frame that moves in the page loads anew, so they stand where they will be shown.
import { afterPaint } from "../../common/dom";
import { tellLayOut } from "../../common/mail/mail_calls";
import { MailView } from "../../common/mail/mail_view";
import { keyOf, type Mail } from "../../common/mail/types";

const restMs = 30; // the text that is read comes first

export class Ahead {
  private readonly views = new Map<string, MailView>();
  private wanted: Mail[] = [];
  private timer = 0;
  private isUsed = false;
  private isPrinting = false;
  private readonly painted = new WeakSet<MailView>();

  constructor(
    private readonly list: HTMLElement,
    private readonly makeView: (mail: Mail) => MailView,
    private readonly getShown: () => MailView[], // those that are open
  ) {
    addEventListener("beforeprint", () => this.leavePaper());
    addEventListener("afterprint", () => {
      this.isPrinting = false;
      if (this.isUsed) this.goOn();
    });
  }

  prepare(mails: Mail[]): void {
    this.isUsed = true;
    const shown = this.getShown();
    const isShown = (mail: Mail) => shown.some(view => keyOf(view.ids) === keyOf(mail));
    this.wanted = mails.filter(mail => mail.content && !mail.asText && !isShown(mail));
    const keys = new Set(this.wanted.map(keyOf));
    for (const [key, view] of this.views) {
      if (keys.has(key)) continue;
      view.element.remove();
      this.views.delete(key);
    }
    this.goOn();
  }

  // Null: it is not ready.
  take(mail: Mail): MailView | null {
    clearTimeout(this.timer);
    this.isPrinting = false;
    this.wanted = [];
    const key = keyOf(mail);
    const view = this.views.get(key);
    if (!view) return null;
    this.views.delete(key);
    if (view.arrival !== "there") {
      view.element.remove(); // the page has no time for the same text twice
      return null;
    }
    delete view.element.dataset.ahead;
    view.setHead(mail);
    view.show();
    return view;
  }

  // A text that is to be read comes alone: should it never end, no other is blamed.
  giveWay(): void {
    for (const [key, view] of this.views) {
      if (view.arrival !== "coming") continue;
      view.element.remove();
      this.views.delete(key);
    }
    if (this.wanted.length) this.goOn();
  }

  // What was just read is near, too, where mails are read in a row.
  keep(view: MailView): void {
    if (!this.isUsed) return;
    view.element.dataset.ahead = "";
    this.views.set(keyOf(view.ids), view);
  }

  // Printing lays out every text of the page, a moment after it has said so, and one of these may never end on paper.
  private leavePaper(): void {
    for (const view of this.views.values()) view.element.remove();
    this.views.clear();
    this.isPrinting = true;
  }

  // One after the other, once the mails that are read have been painted with their pictures.
  private goOn(): void {
    clearTimeout(this.timer);
    if (this.isPrinting) return;
    this.timer = setTimeout(() => {
      const coming = [...this.views.values()].find(view => view.arrival === "coming");
      const next = this.wanted.find(mail => !this.views.has(keyOf(mail)));
      const shown = this.getShown();
      if (coming || shown.some(view => !view.isWhole)) return this.goOn();
      if (shown.some(view => !this.painted.has(view))) {
        return afterPaint(() => {
          for (const view of shown) this.painted.add(view);
          this.goOn();
        });
      }
      if (!next) return shown[0] && tellLayOut(shown[0].ids);
      tellLayOut(next);
      const view = this.makeView(next);
      this.views.set(keyOf(next), view);
      view.element.dataset.ahead = "";
      this.list.append(view.element);
      view.prepare();
      this.goOn();
    }, restMs);
  }
}
