// A mail as it is printed, for the preview and for paper: who has sent it to whom, and all of its text.
import { el } from "./dom";
import { guardLinks, openLink, quote } from "./foreign";
import { fullTime } from "./format";
import { replacePicture } from "./mail/read";
import type { Address, Mail } from "./mail/types";

export type Arrival = "coming" | "missing" | "there";

// Native code asks again until nothing is coming.
export interface Paper {
  text: Arrival;
  pictures: Arrival;
}

const isMissing = (picture: HTMLImageElement) =>
  !picture.naturalWidth &&
  (/^cid:/i.test(picture.getAttribute("src")!) || (picture.offsetWidth > 2 && picture.offsetHeight > 2)); // one that shows nothing counts who reads

export function arrivalOfPictures(sheets: Sheet[]): Arrival {
  const pictures = sheets.flatMap(sheet => [...sheet.text.querySelectorAll<HTMLImageElement>("img[src]")]);
  for (const picture of pictures) picture.loading = "eager"; // paper is not scrolled
  if (pictures.some(picture => !picture.complete)) return "coming";
  return pictures.some(isMissing) ? "missing" : "there";
}

// What mail.css says of the text, as far as paper needs it. A fixed element stays within. The texts of offices name the
// kind of their pages, and would begin a new one below the head.
const paperStyle =
  ":host { transform: translate(0) } * { page: auto !important } " +
  "img { max-width: 100% } pre { white-space: pre-wrap } .QXHugeAttached { display: none !important }";
const laidOut = 'font: medium/normal Arial, "Noto Sans CJK SC", sans-serif';
const plain = 'font: 14px/1.75 "Noto Sans CJK SC", sans-serif; overflow-wrap: break-word';
const links = ":where(a) { color: #$accent }";
const ownDirections = ":host > div:not([dir]), :host > div > div:not([dir]) { unicode-bidi: plaintext }";
// As browsers have it in a text without a document type.
const oldTables =
  ":where(table) { font-size: medium; font-weight: normal; font-style: normal; " +
  "line-height: normal; white-space: normal; text-align: start }";

const usualWidth = 718; // between the margins of the usual sheet
// Native code says how much room the chosen sheet has.
const roomOnSheet = () => Number(document.documentElement.dataset.sheet) || usualWidth;

// Who "我" is, a sheet does not know.
const people = (list: Address[] = []) =>
  list.map(({ name, mail }) => (name && name !== "我" ? `${name} <${mail}>` : mail)).join("、");

// Paper shows what the screen does, so that nobody reads a text that cannot be printed.
function printAsShown(text: HTMLElement): void {
  const change = (media: string) => media.replace(/\bprint\b/gi, "tty").replace(/\bscreen\b/gi, "all");
  for (const style of text.querySelectorAll("style")) {
    style.media = change(style.media);
    style.textContent = style.textContent!.replace(/@media [^{]*/g, change);
  }
}

export class Sheet {
  readonly element = el("section", { className: "sheet" });
  readonly text: ShadowRoot;
  private readonly head = el("div.head");
  private readonly meeting = el("div");
  private readonly place = el("div.text");
  private frame = 0;

  constructor(mail: Mail, files: string[] = []) {
    this.text = this.place.attachShadow({ mode: "open" });
    guardLinks(this.text, openLink);
    this.text.addEventListener("load", () => this.fitSoon(), true); // pictures
    this.element.append(this.head, this.meeting, this.place);
    this.setHead(mail, files);
  }

  setHead(mail: Mail, files: string[]): void {
    const lines = [
      ["发件人", people(mail.from ? [mail.from] : mail.sender ? [mail.sender] : [])],
      ["时间", fullTime(mail.date)],
      ["收件人", people(mail.to)],
      ["抄送", people(mail.cc)],
      ["密送", people(mail.bcc)],
      ["附件", files.join("、")],
    ];
    this.head.replaceChildren(
      ...lines
        .filter(([, value]) => value)
        .map(([label, value]) => el("div", null, el("span", null, label), el("p", null, value))),
    );
  }

  setMeeting(card: Node): void {
    this.meeting.replaceChildren(card);
  }

  // Of a whole document.
  setText(html: string): void {
    const source = new DOMParser().parseFromString(html, "text/html");
    const byOldRules = source.compatMode === "BackCompat";
    const { classList } = source.documentElement;
    const type = classList.contains("laid-out")
      ? `:host { ${laidOut} }`
      : `:host { ${plain} } ${links} ${classList.contains("one-way") ? "" : ownDirections}`;
    const style = el("style", null, `${type} ${byOldRules ? oldTables : ""} ${paperStyle}`);
    source.querySelector("style[data-own]")?.remove(); // mail.css
    const text = quote(source.documentElement.outerHTML, byOldRules);
    printAsShown(text);
    this.text.replaceChildren(style, text);
  }

  // In place of a text.
  setNote(note: string): void {
    this.text.replaceChildren(note ? el("p", null, note) : "");
  }

  setPicture(id: string, url: string): void {
    replacePicture(this.text, id, url);
  }

  private fitSoon(): void {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      this.fit();
    });
  }

  // What is wider than the sheet is made smaller: a table alone, where that is enough.
  fit(): void {
    const room = roomOnSheet();
    this.element.style.width = `${room}px`;
    const text = this.text.lastElementChild as HTMLElement | null;
    if (!text) return;
    const tables = [...text.querySelectorAll("table")].filter(table => !table.parentElement!.closest("table"));
    for (const { style } of [text, ...tables]) style.removeProperty("zoom");
    const shrink = ({ style }: HTMLElement, width: number) => {
      if (width > room + 1) style.setProperty("zoom", String((0.97 * room) / width)); // lines are thicker on paper
    };
    const widths = tables.map(table => table.offsetWidth);
    tables.forEach((table, i) => shrink(table, widths[i]));
    shrink(text, text.scrollWidth);
  }
}
