// Finding in mails: new words from the top of the page, and step by step down from there. The engine's own finding goes
// through frames in the order in which they were made, and knows nothing of folded mails. How often the words stand in
// those native code has counted; such a mail opens when its turn comes.
import { tell } from "./bridge";
import { findBelow, Marks, placeOf } from "./find_marks";
import { FoundText, makePattern, type Hit } from "./find_text";
import type { MailView } from "./mail/mail_view";
import { keyOf, type Mail } from "./mail/types";

export interface Count {
  text: number;
  files: number; // in the names of its attachments
}

// Seen: its text stands, or does not come. Else it has to be counted again when it has got another summary.
type Known = Count & { isSeen?: boolean; summary?: string };

export interface FindPage {
  getScroller(): HTMLElement;
  getTitle?(): HTMLElement;
  getMails(): MailView[];
  // Where some may be folded:
  loadAll?(): Promise<void>; // those that the page has not got yet
  count?(words: string): Promise<Map<string, Count>>; // in each mail, by its key
  open?(view: MailView): void;
}

// The subject, or the head or the text of a mail.
interface Part {
  id: string;
  element: HTMLElement;
  view?: MailView;
  count?: number; // none: not known yet
  hits?: Hit[]; // none: it is not in sight yet
}
interface Target {
  part: Part;
  index: number;
}

const typedMs = 200; // until the user has stopped typing
const patienceMs = 5000; // for a text or the names of files to come
const heldMs = 3000; // until pictures above a hit have come
// What is around the texts of a mail's head.
const tools = ".p, .b, .tools, .more, .files > .all, .label, .note, .answered, [aria-hidden]";

const wait = (time: number) => new Promise(resolve => setTimeout(resolve, time));

export class Finder {
  private words = "";
  private pattern: RegExp | null = null;
  private search = 0; // each new text begins one
  private busy = 0; // with this one
  private steps = 0; // that are still to go
  private parts: Part[] = [];
  private active: { id: string; index: number } | null = null;

  private counts: Map<string, Known> | null = null;
  private texts = new WeakMap<Document | Mail, FoundText>(); // a folded mail has its head only
  private isNew = false; // the words, and nobody has gone on from the top of the page
  private readonly passed = new Set<MailView>(); // opened by this, and left open only if the user stays

  private scroller = document.body;
  private readonly marks = new Marks();
  private watching = new AbortController();
  private held: { top: number; until: number } | null = null;
  private hasScrolled = false; // this, not the user
  private change = 0;
  private drawing = 0;
  private readonly changes = new MutationObserver(records => {
    if (records.some(one => one.target !== this.marks.layer)) this.changeSoon();
  });
  private readonly sizes = new ResizeObserver(() => this.keepPlace());

  constructor(private readonly page: FindPage) {}

  // New words, or so many steps on with the same.
  find({ words, step }: { words: string; step: number }): void {
    if (!words) return this.end();
    if (words !== this.words) return void this.begin(words);
    this.steps += step;
    void this.walk();
  }

  private async begin(words: string): Promise<void> {
    if (!this.words) this.watch();
    for (const inside of [document, ...this.page.getMails().map(view => view.frames()[0]?.contentDocument)]) {
      inside?.getSelection()?.removeAllRanges(); // looks like a hit
    }
    this.isNew = true;
    const search = ++this.search;
    this.busy = search;
    [this.words, this.pattern, this.steps, this.active, this.counts] = [words, makePattern(words), 0, null, null];
    this.look();
    const near = this.findFirst();
    if (near?.part.hits) this.show(near.part, near.index);
    else this.draw();
    await this.page.loadAll?.();
    if (search !== this.search) return;
    this.look();
    if (this.page.count && this.parts.some(part => part.count === undefined)) {
      for (const end = Date.now() + typedMs; !this.steps && Date.now() < end; ) await wait(20);
      if (search === this.search && !(await this.countFolded())) return;
    }
    if (search !== this.search) return;
    if (!this.active) await this.go(this.findFirst(), 1);
    // Nothing is said to be missing that may still come.
    for (const end = Date.now() + patienceMs; !this.total && this.isComing() && Date.now() < end; this.look()) {
      await wait(50);
      if (search !== this.search) return;
    }
    if (!this.active && this.total) await this.go(this.findFirst(), 1);
    if (search !== this.search) return;
    this.busy = 0;
    await this.walk();
  }

  private async walk(): Promise<void> {
    const { search } = this;
    if (this.busy === search) return;
    this.busy = search;
    while (this.steps) {
      const steps = this.steps;
      this.steps = 0;
      this.isNew = false;
      this.passed.clear();
      await this.go(this.findTarget(steps), steps);
      if (search !== this.search) return;
      this.passed.clear();
    }
    this.busy = 0;
    this.report();
  }

  // The page stays where it is.
  end(): void {
    if (!this.words) return;
    ++this.search;
    [this.words, this.pattern, this.parts, this.active, this.held] = ["", null, [], null, null];
    this.texts = new WeakMap();
    this.passed.clear();
    this.marks.end();
    this.changes.disconnect();
    this.sizes.disconnect();
    this.watching.abort();
  }

  private watch(): void {
    const scroller = this.page.getScroller();
    this.scroller = scroller;
    scroller.prepend(this.marks.layer);
    this.watching = new AbortController();
    const { signal } = this.watching;
    scroller.addEventListener("ready", this.changeSoon, { signal });
    scroller.addEventListener("pointerdown", this.leaveToUser, { capture: true, signal });
    this.followScrolling(scroller);
    this.changes.observe(scroller, { childList: true, characterData: true, subtree: true });
    for (const child of [scroller, ...scroller.children]) this.sizes.observe(child);
  }

  // Also in a box of a mail.
  private followScrolling(inside: HTMLElement | Document): void {
    inside.addEventListener("scroll", this.onScroll, { capture: true, passive: true, signal: this.watching.signal });
  }

  // What there is.

  private look(): void {
    const { pattern } = this;
    this.parts = [];
    if (!pattern) return;
    const title = this.page.getTitle?.();
    const add = (id: string, element: HTMLElement, hits?: Hit[], count = hits?.length, view?: MailView) =>
      this.parts.push({ id, element, view, count, hits });
    if (title) add("title", title, new FoundText([title]).find(pattern));
    for (const view of this.page.getMails()) {
      const key = keyOf(view.ids);
      const [frame] = view.frames();
      const head = view.open
        ? new FoundText(view.getFacts(), tools)
        : this.getText(view.mail, () => new FoundText(view.getFacts(), tools));
      const inHead = head.find(pattern);
      const known = this.counts?.get(key);
      if (view.open) add(`${key} head`, view.element, inHead, inHead.length, view);
      else add(`${key} head`, view.element, undefined, inHead.length + (known?.files ?? 0), view);
      const inside = frame?.contentDocument;
      if (view.open && view.arrival !== "coming") {
        const isThere = inside?.body && view.arrival === "there";
        if (isThere) this.followScrolling(inside);
        const inText = isThere ? this.getText(inside, () => new FoundText([inside.body])).find(pattern) : [];
        add(`${key} text`, frame ?? view.element, inText, inText.length, view);
        const inFiles = inHead.filter(hit => hit.text.getRange(hit).startContainer.parentElement!.closest(".files"));
        this.counts?.set(key, { text: inText.length, files: inFiles.length, isSeen: true }); // should it fold again
      } else {
        add(`${key} text`, view.element, undefined, this.page.count ? known?.text : 0, view);
      }
    }
  }

  private getText(of: Document | Mail, make: () => FoundText): FoundText {
    let text = this.texts.get(of);
    if (!text) this.texts.set(of, (text = make()));
    return text;
  }

  // False: it counts no more.
  private async countFolded(): Promise<boolean> {
    const { search } = this;
    const asked = this.page.getMails().map(({ ids, mail }) => ({ key: keyOf(ids), summary: mail.summary }));
    const counts = await this.page.count!(this.words).catch(() => new Map<string, Count>());
    if (search !== this.search) return false;
    const seen = [...(this.counts ?? [])].filter(([, { isSeen }]) => isSeen);
    const counted = asked.map(({ key, summary }): [string, Known] => [
      key,
      { text: 0, files: 0, ...counts.get(key), summary },
    ]);
    this.counts = new Map([...counted, ...seen]);
    this.look();
    return true;
  }

  private get total(): number {
    return this.parts.reduce((sum, part) => sum + (part.count ?? 0), 0);
  }

  private isComing(): boolean {
    return this.page.getMails().some(view => view.open && view.arrival === "coming");
  }

  // Mails come, go, open and fold meanwhile.
  private readonly changeSoon = (): void => {
    clearTimeout(this.change);
    this.change = setTimeout(() => void this.follow(), 50);
  };

  private async follow(): Promise<void> {
    if (!this.pattern) return;
    const { search } = this;
    if (this.busy === search) return this.changeSoon();
    this.busy = search;
    const had = this.total;
    this.look();
    const isNew = ({ ids, mail, open }: MailView) => {
      const known = this.counts?.get(keyOf(ids));
      return !open && (!known || (!known.isSeen && known.summary !== mail.summary));
    };
    if (this.page.count && this.page.getMails().some(isNew) && !(await this.countFolded())) return;
    const part = this.parts.find(({ id }) => id === this.active?.id);
    if (!part?.count) this.active = null;
    else this.active!.index = Math.min(this.active!.index, part.count - 1);
    const first = this.active || !this.total ? null : this.findFirst();
    if (first && !had) await this.go(first, 1);
    else if (first) this.active = { id: first.part.id, index: first.index };
    if (search !== this.search) return;
    this.draw();
    this.busy = 0;
    await this.walk();
  }

  // Where to go.

  // From the hit at which the user is, else from what is in sight.
  private findStart(): number {
    const area = this.scroller.getBoundingClientRect();
    const hit = this.getActiveHit();
    const place = hit && placeOf(hit);
    return place && place.top >= area.top && place.bottom <= area.bottom ? place.top : area.top;
  }

  // Null: there is none, or nobody knows yet.
  private findFirst(): Target | null {
    const top = this.isNew ? -Infinity : this.findStart();
    let above: Target | null = null,
      isKnown = true;
    for (const part of this.parts) {
      const isBelow = part.element.getBoundingClientRect().bottom > top;
      if (part.count === undefined && isBelow) return null;
      if (part.count === undefined) isKnown = false;
      if (!part.count) continue;
      const index = !isBelow ? part.count : part.hits ? findBelow(part.hits, top + 1) : 0;
      if (index < part.count) return { part, index };
      if (isKnown) above ??= { part, index: 0 };
    }
    return isKnown ? above : null;
  }

  private findTarget(steps: number): Target | null {
    const { total } = this;
    if (!total) return null;
    const first = this.active ? null : this.findFirst();
    let number = this.getNumber(first ? { id: first.part.id, index: first.index } : this.active) - 1 + steps;
    if (first && steps > 0) --number;
    number = ((number % total) + total) % total;
    for (const part of this.parts) {
      const count = part.count ?? 0;
      if (number < count) return { part, index: number };
      number -= count;
    }
    return null;
  }

  // The first is 1; 0: none.
  private getNumber(of = this.active): number {
    if (!of) return 0;
    let number = of.index + 1;
    for (const part of this.parts) {
      if (part.id === of.id) return number;
      number += part.count ?? 0;
    }
    return 0;
  }

  private getActiveHit(): Hit | undefined {
    return this.parts.find(({ id }) => id === this.active?.id)?.hits?.[this.active!.index];
  }

  // A text that does not come, or shows less than was counted, is passed over.
  private async go(target: Target | null, steps: number): Promise<void> {
    const { search } = this;
    for (let tries = this.parts.length; target && tries > 0; --tries) {
      const { id, count = 0 } = target.part;
      const part = target.part.hits ? target.part : await this.open(target.part, target.index);
      if (search !== this.search) return;
      if (part?.hits?.length) {
        const last = part.hits.length - 1;
        const index = steps > 0 ? target.index : last - (count - 1 - target.index); // of the last ones from the end
        return this.show(part, Math.max(0, Math.min(index, last)));
      }
      const place = this.parts.findIndex(one => one.id === id);
      const others = [...this.parts.slice(place + 1), ...this.parts.slice(0, Math.max(place, 0))];
      if (steps < 0) others.reverse();
      const next = others.find(one => one.count);
      target = next ? { part: next, index: steps > 0 ? 0 : next.count! - 1 } : null;
    }
    this.active = null;
    this.draw();
  }

  private async open({ id, view }: Part, index: number): Promise<Part | undefined> {
    const { search } = this;
    if (!view!.open) {
      this.passed.add(view!);
      this.page.open?.(view!);
    }
    const find = () => {
      this.look();
      return this.parts.find(part => part.id === id);
    };
    for (const end = Date.now() + patienceMs; view!.open && Date.now() < end; await wait(10)) {
      if (search !== this.search) return undefined;
      const part = id.endsWith(" head") ? find() : undefined;
      if (part ? part.hits!.length > index || view!.hasFiles : view!.arrival !== "coming") return part ?? find();
    }
    this.counts?.set(keyOf(view!.ids), { text: 0, files: 0, isSeen: true });
    return find();
  }

  // What is in sight.

  private show(part: Part, index: number): void {
    for (const view of this.passed) {
      if (view === part.view) continue;
      view.setOpen(false);
      this.passed.delete(view);
    }
    this.active = { id: part.id, index };
    if (this.marks.bringIntoSight(part.hits![index], this.scroller)) this.hasScrolled = true;
    this.held = { top: placeOf(part.hits![index]).top, until: Date.now() + heldMs };
    this.draw();
  }

  private readonly leaveToUser = (): void => {
    this.held = null;
    this.isNew = false;
    this.passed.clear();
  };

  private readonly onScroll = ({ target }: Event): void => {
    if (target === this.scroller) {
      if (!this.hasScrolled) this.leaveToUser();
      this.hasScrolled = false;
    }
    this.drawSoon();
  };

  private keepPlace(): void {
    const hit = this.getActiveHit();
    if (hit && this.held && Date.now() < this.held.until) {
      const before = this.scroller.scrollTop;
      this.scroller.scrollTop += placeOf(hit).top - this.held.top;
      if (this.scroller.scrollTop !== before) this.hasScrolled = true;
    }
    this.drawSoon();
  }

  private drawSoon(): void {
    cancelAnimationFrame(this.drawing);
    this.drawing = requestAnimationFrame(() => this.draw());
  }

  private draw(): void {
    if (this.words) this.marks.draw(this.scroller, this.parts, this.getActiveHit());
  }

  private report(): void {
    tell("ui.readMailEvent", { found: { words: this.words, active: this.getNumber(), count: this.total } });
  }
}
