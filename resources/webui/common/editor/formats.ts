// A format that is chosen without a selection holds for what is typed next, and goes on with the lines that follow.
import { el } from "../dom";
import type { Editor } from "./editor";
import { copyBeside, elementAt, isEmpty, isInLine, lettersOf, lineAt } from "./lines";
import { withPicturesForMarks } from "./marks";
import { separateQuote } from "./quotes";

export const formats = "b, strong, i, em, u, ins, s, strike, del, font, span:not([contenteditable])";

// Of an empty line the end stands in the format that was. It would come again with the next line.
function freeLineEnd({ root, squire }: Editor): void {
  const { collapsed, startContainer } = squire.getSelection();
  let node: Node = startContainer;
  while (!node.nextSibling && node !== root && isInLine(node)) node = node.parentNode!;
  const next = node.nextSibling;
  if (!collapsed || !(next instanceof Element) || !next.matches(formats) || !isEmpty(next)) return;
  const ends = next.querySelectorAll("br");
  if (ends.length) next.replaceWith(...ends);
}

// A format in which nothing is written yet moves to the next line as a whole: half of it would hold the old one open.
export function leaveEmptyFormat(editor: Editor): (() => void) | null {
  const { startContainer: text } = editor.squire.getSelection();
  if (!(text instanceof Text) || !text.length || lettersOf(text)) return null;
  let format: Node = text;
  while (format.parentElement!.matches(formats) && !lettersOf(format.parentElement!)) format = format.parentElement!;
  const before = document.createRange();
  before.setStartBefore(format);
  editor.squire.setSelection(before);
  return () => {
    if (text.isConnected) editor.setCaret(text, text.length);
  };
}

// Where lines stand between line ends, the engine leaves the format behind with the line. Nor does it find a place there
// that is before a mention.
export function takeFormatAlong(editor: Editor): void {
  const { startContainer: place, startOffset } = editor.squire.getSelection();
  let format: Element | undefined;
  let inner: Element | undefined;
  let last = place.childNodes[startOffset - 1];
  for (; last instanceof Element && last.matches(formats); last = last.lastChild!) {
    const copy = last.cloneNode(false) as Element;
    format ??= copy;
    inner?.append(copy);
    inner = copy;
  }
  const next = place.childNodes[startOffset] ?? null;
  const isBeforeMark = next instanceof Element && next.matches("[contenteditable=false]");
  if (last?.nodeName !== "BR" || !(format || isBeforeMark)) return;
  const text = document.createTextNode("\u200B");
  editor.squire._mayHaveZWS = true;
  inner?.append(text);
  place.insertBefore(format ?? text, next);
  editor.setCaret(text, 1);
}

// What the next letter will look like, from the outside in.
export function formatsAt({ squire }: Editor): Element[] {
  const { startContainer, startOffset } = squire.getSelection();
  let place = startContainer;
  if (place instanceof Element) place = place.childNodes[startOffset] ?? place;
  while (place.firstChild) place = place.firstChild;
  const found: Element[] = [];
  for (let one = elementAt(place); one.matches(formats); one = one.parentElement!) found.unshift(one);
  return found;
}

// Before the letters of another format the engine would write in that.
export function goOnIn(editor: Editor, written: Element[]): void {
  const { startContainer: text, startOffset } = editor.squire.getSelection();
  if (!(text instanceof Text) || startOffset || !lettersOf(text)) return;
  const describe = (list: Element[]) => list.map(one => (one.cloneNode(false) as Element).outerHTML).join("");
  if (describe(formatsAt(editor)) === describe(written)) return;
  const mark = document.createTextNode("\u200B");
  const format = written.reduceRight<Node>((inner, one) => {
    const copy = one.cloneNode(false);
    copy.appendChild(inner);
    return copy;
  }, mark);
  let next: ChildNode = text;
  while (!next.previousSibling && next.parentElement!.matches(formats)) next = next.parentElement!;
  next.before(format);
  editor.squire._mayHaveZWS = true;
  editor.setCaret(mark, 1);
}

// With a sign for each end of a line and each picture.
function signsOf(piece: DocumentFragment): string {
  for (const one of piece.querySelectorAll("br, img, hr, table")) one.replaceWith(one.matches("br") ? "\n" : "\uFFFC");
  return lettersOf(piece);
}

// A line in which there is only the mark of a format would be none without it.
export function holdLinesOpen(root: HTMLElement): void {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode;
    if (!text.nodeValue || lettersOf(text)) continue;
    const row = lineAt(root, text);
    const mark = document.createRange();
    mark.selectNode(text);
    const isLine = !signsOf(copyBeside(row, mark, false)) && /(?:^|\n)$/.test(signsOf(copyBeside(row, mark, true)));
    if (row !== root && isLine) row.append(el("br"));
  }
}

// Squire takes the styles of an answered mail for letters of it.
function mendStyles(root: HTMLElement): void {
  for (const style of root.querySelectorAll("style")) if (style.firstElementChild) style.textContent = style.textContent;
}

export function keepFormats(editor: Editor): void {
  const { root, squire } = editor;
  const { changeFormat, _removeZWS: removeMarks } = squire;
  squire._removeZWS = () => {
    if (squire._mayHaveZWS) editor.quietly(() => holdLinesOpen(root));
    removeMarks.call(squire);
  };
  squire.removeEventListener("blur", removeMarks); // who opens a tool's menu goes on with the formats that he has chosen
  // Around a mark the format holds for what will stand in its place.
  const { _addFormat: add, _removeFormat: remove } = squire;
  squire._addFormat = (tag, attributes, at) =>
    withPicturesForMarks(root, at, range => add.call(squire, tag, attributes, range));
  squire._removeFormat = (tag, attributes, at, partial) =>
    withPicturesForMarks(root, at, range => remove.call(squire, tag, attributes, range, partial));
  squire.changeFormat = (...change) => {
    changeFormat.apply(squire, change);
    editor.quietly(() => mendStyles(root));
    editor.quietly(() => freeLineEnd(editor));
    if (squire.getSelection().collapsed) editor.keepLine(); // beside a table there is none
    separateQuote(editor);
    return squire;
  };
}
