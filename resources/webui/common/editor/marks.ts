// Marks of templates (sender, date …) and mentions: one piece while the text is edited.
import { el } from "../dom";
import { purify } from "../foreign";
import type { Editor } from "./editor";
import { isEmpty, lettersOf, line } from "./lines";

const labels = {
  cursor: "光标",
  signature: "签名",
  name: "发件人姓名",
  date: "日期",
  time: "时间",
  receiver: "收件人姓名",
};
export type MarkName = keyof typeof labels;
export const markNames = Object.keys(labels) as MarkName[]; // native code names them by their place

export const makeMark = (name: MarkName) =>
  el("span", { className: "qx-macro", contentEditable: "false", data: { macro: name } }, labels[name]);

export const makeMention = (name: string, email: string) =>
  el("span", { className: "qx-at", contentEditable: "false", data: { email } }, `@${name || email}`);

export const wholeMarks = "[contenteditable=false]";

// With others in their places, and the range where it was. What reaches into one takes it in as a whole.
function exchange(range: Range, pieces: Element[], others: Element[]): void {
  const { startContainer, startOffset, endContainer, endOffset } = range;
  const [first, last] = [startContainer, endContainer].map(node => pieces.findIndex(piece => piece.contains(node)));
  const startsBehind = startOffset > 0 && startOffset === startContainer.textContent!.length;
  pieces.forEach((piece, i) => piece.replaceWith(others[i]));
  if (first < 0) range.setStart(startContainer, startOffset);
  else startsBehind ? range.setStartAfter(others[first]) : range.setStartBefore(others[first]);
  if (last < 0) range.setEnd(endContainer, endOffset);
  else endOffset ? range.setEndAfter(others[last]) : range.setEndBefore(others[last]);
}

// Neither the engine nor Squire takes a mark for one piece. So for this moment there are pictures, which both keep as
// they are. They are known by their access keys: what comes from others is cleaned of those.
export function withPicturesForMarks(root: HTMLElement, range: Range, change: (range: Range) => Range): Range {
  const marks = [...root.querySelectorAll(wholeMarks)];
  const places = marks.map((_, i) => el("img", { src: "data:,", width: 9, height: 9, accessKey: String(i) }));
  exchange(range, marks, places);
  const changed = change(range);
  const left = [...root.querySelectorAll<HTMLElement>("img[accesskey]")]; // copies of those
  exchange(
    changed,
    left,
    left.map(place => marks[Number(place.accessKey)]),
  );
  return changed;
}

// Puts an element into the place of each `word` in the user's own text.
export function replaceWord(root: Node, word: string, make: () => HTMLElement): void {
  const texts = document.createNodeIterator(root, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) found.push(texts.referenceNode as Text);
  for (const one of found) {
    const parts = one.data.split(word);
    if (parts.length === 1 || one.parentElement?.closest(".qx-original, .qx-at")) continue;
    one.replaceWith(...parts.flatMap((part, i) => (i ? [make(), part] : [part])));
  }
}

// Only those of the user: the mail that he answers may hold some of its own.
export const findOwn = (root: ParentNode, selector: string) =>
  [...root.querySelectorAll<HTMLElement>(selector)].filter(one => !one.closest(".qx-original"));

export const findMarks = (root: ParentNode, name: MarkName) => findOwn(root, `.qx-macro[data-macro="${name}"]`);

// What a reader tells apart in it.
const piecesOf = (signature: Element) =>
  signature.textContent!.replace(/[\s\u200B]/g, "") + "\uFFFC".repeat(signature.querySelectorAll("img").length);

// As it came: what the user writes into it is his own, and nobody spells the names of people and streets.
function keepInMind(signature: HTMLElement): void {
  signature.dataset.given ??= piecesOf(signature);
  signature.spellcheck = false;
}

export function makeSignature(html: string): HTMLElement | null {
  const content = purify(html);
  if (!lettersOf(content).trim() && !content.querySelector("img, hr, table")) return null;
  const signature = el("div", { className: "qx-signature", style: "margin-top:18px" }, content);
  keepInMind(signature);
  return signature;
}

// That of a draft may come from elsewhere.
export function keepSignatureInMind(root: HTMLElement): void {
  const signature = findSignature(root);
  if (signature) keepInMind(signature);
}

// Has the user written into it? What he has only taken away leaves nothing of his.
function holdsOwnText(signature: HTMLElement): boolean {
  const { given } = signature.dataset;
  const pieces = [...piecesOf(signature)];
  let known = 0;
  for (const piece of given ?? "") if (piece === pieces[known]) ++known;
  return given !== undefined && known < pieces.length;
}

// Where the answered or forwarded mail begins; own text stands before it.
export const findOriginal = (root: HTMLElement) => root.querySelector<HTMLElement>(".qx-original");

export const partsOf = (piece: ParentNode) => piece.querySelectorAll<HTMLElement>(".qx-signature, .qx-original");

export const findSignature = (root: HTMLElement) => findOwn(root, ".qx-signature")[0];

// It is the user's text from now on, and stays when he chooses another one.
function makeText(signature: HTMLElement): void {
  for (const name of ["class", "spellcheck", "data-given"]) signature.removeAttribute(name);
}

// What was copied or dragged out of a signature or an answered mail passes for neither: the next signature or template
// would take its place, or stand above it. But the user may cut out his own signature and put it elsewhere in a mail.
export function makeCopiedText({ root, isMail }: Editor, copied: Iterable<HTMLElement>): void {
  for (const part of copied) {
    if (part.matches(".qx-original")) part.removeAttribute("class");
    const isOther = (one: HTMLElement) => one !== part && !isEmpty(one);
    const isOwn = isMail && part.dataset.given !== undefined && !findOwn(root, ".qx-signature").some(isOther);
    if (part.matches(".qx-signature") && !isOwn) makeText(part);
  }
}

// Puts `content` in the place of everything before the original.
export function replaceOwnText(root: HTMLElement, content: Node): void {
  const original = findOriginal(root);
  if (!original) return root.replaceChildren(content);
  let top: Element = original;
  for (;;) {
    while (top.previousSibling) top.previousSibling.remove();
    if (top.parentElement === root) break;
    top = top.parentElement!;
  }
  root.prepend(content);
}

export function putSignature(root: HTMLElement, html: string): void {
  const signature = makeSignature(html);
  const [mark] = findMarks(root, "signature");
  let old: HTMLElement | undefined = findSignature(root);
  if (old && holdsOwnText(old)) {
    makeText(old);
    if (signature && !mark) return old.after(signature);
    old = undefined;
  }
  if (mark && signature) {
    old?.remove();
    // A block cannot stand within a line.
    const row = mark.closest("div, p, li, td") ?? mark;
    const alone =
      row !== root && row.tagName !== "TD" && row.textContent === mark.textContent && !row.querySelector("img");
    if (alone) row.replaceWith(signature);
    else {
      if (row === root || row.tagName === "TD") mark.after(signature);
      else row.after(signature);
      mark.remove();
    }
  } else if (old) {
    if (signature) old.replaceWith(signature);
    else if (old.parentElement === root && old.previousElementSibling) old.remove();
    else old.replaceWith(line()); // there is always something to write on
  } else if (signature) {
    const original = findOriginal(root);
    if (original) original.before(signature);
    else root.append(signature);
  }
}

export interface TemplateValues {
  sender?: string;
  receiver?: string;
  date?: string;
  time?: string;
  signature?: string;
}

export function fillMarks(root: HTMLElement, values: TemplateValues): void {
  const texts = { name: values.sender, receiver: values.receiver, date: values.date, time: values.time };
  for (const [name, text] of Object.entries(texts)) {
    if (text !== undefined) for (const mark of findMarks(root, name as MarkName)) mark.textContent = text;
  }
  if (values.signature !== undefined) putSignature(root, values.signature);
}

// The caret goes to the template's mark, which has done its work then; without one to the start.
export function focusCursorMark(editor: Editor): void {
  const [mark] = findMarks(editor.root, "cursor");
  editor.squire.focus();
  if (!mark) return void editor.squire.moveCursorToStart();
  const text = document.createTextNode("");
  const row = mark.parentElement!;
  editor.quietly(() => {
    mark.replaceWith(text);
    if (!row.childNodes.length || (row.childNodes.length === 1 && !row.textContent)) row.replaceChildren(el("br"));
  });
  editor.setCaret(text.isConnected ? text : row);
}
