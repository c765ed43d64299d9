// Puts a piece of text where the caret is. Squire would look for lines, of which mails of others often have none: text
// between line ends in a cell, or beside a table.
import type { Editor } from "./editor";
import { removeSelected } from "./keys";
import { copyBeside, elementAt, endOffset, isEmpty, line } from "./lines";
import { inheritType, keepTypeWithin } from "./paste";

const blocks =
  "address, article, blockquote, center, dd, div, dl, dt, h1, h2, h3, h4, h5, h6, hr, li, ol, p, pre, section, table, ul";
const holders = "td, th, blockquote, dd, [class^=qx-]"; // they stay whole

const isBlock = (node: Node | null): node is HTMLElement =>
  node instanceof HTMLElement && (node.matches(blocks) || !!node.querySelector(blocks));

// Takes the first line out, when it stands in no block.
function takeLine(from: Node): ChildNode[] {
  const found: ChildNode[] = [];
  for (let node = from.firstChild; node && !isBlock(node); node = from.firstChild) {
    node.remove();
    if (node.nodeName === "BR") break;
    found.push(node);
  }
  return found;
}

// Where one would write on behind it.
function lastLine(piece: Node): Element | null {
  let last: Element | null = null;
  for (let node = piece.lastChild; isBlock(node) && !node.matches("table, hr"); node = node.lastChild) last = node;
  return last;
}

// In a list each line is an item.
function asItems(row: Element, item: Element): Element[] {
  if (row.matches("ul, ol")) return [...row.children];
  const lines = [...row.children];
  if (row.matches("div") && lines.length && [...row.childNodes].every(isBlock)) {
    const items = lines.flatMap(line => asItems(line, item)) as HTMLElement[];
    for (const one of items) inheritType(one, row as HTMLElement);
    return items;
  }
  const own = item.cloneNode(false) as Element;
  own.append(...(row.matches("div, p") ? row.childNodes : [row]));
  return [own];
}

// Squire cleans what comes; where it goes is settled here.
export function handleInsertions(editor: Editor): void {
  const { squire } = editor;
  const clean = squire.insertHTML;
  let piece: DocumentFragment | undefined;
  squire.addEventListener("willPaste", event => {
    piece = (event as CustomEvent).detail.fragment; // none: plain text within code
    if (piece) event.preventDefault();
  });
  squire.insertHTML = (html, isPaste) => {
    removeSelected(editor);
    editor.pastes = isPaste ?? false;
    clean.call(squire, html, true);
    if (piece) {
      flattenDeepTables(piece, elementAt(squire.getSelection().startContainer));
      insertPiece(editor, piece);
    }
    piece = undefined;
    return squire;
  };
}

// What of the piece goes on with the line `here`. In an empty one its lines stay as they are.
function takeFirstLine(piece: DocumentFragment, here: Element): ChildNode[] {
  const own = takeLine(piece);
  const row = piece.firstElementChild;
  if (own.length || isEmpty(here) || !row?.matches("p, div, h1, h2, h3, h4, h5, h6") || row.querySelector(blocks))
    return own;
  keepTypeWithin(row as HTMLElement);
  const first = takeLine(row);
  if (!row.firstChild) row.remove();
  return first;
}

function linesOf(piece: Node): Element[] {
  const rows: Element[] = [];
  while (piece.firstChild) {
    if (isBlock(piece.firstChild)) rows.push(piece.removeChild(piece.firstChild));
    else rows.push(line(...takeLine(piece)));
  }
  return rows;
}

const tablesAround = (one: Element | null): number => {
  const table = one?.closest("table");
  return table ? 1 + tablesAround(table.parentElement) : 0;
};

// Whoever pastes a whole mail into a cell of its own has twice as many tables within each other than before, and soon the
// page does nothing but lay them out. Those that lie too deep become lines.
function flattenDeepTables(piece: DocumentFragment, around: Element): void {
  const most = 15;
  const outside = tablesAround(around);
  if (!outside) return;
  for (const table of [...piece.querySelectorAll("table")].reverse()) {
    if (outside + tablesAround(table) > most)
      table.replaceWith(...[...table.querySelectorAll("caption, td, th")].flatMap(linesOf));
  }
}

function putIntoLines(piece: DocumentFragment, here: Element): void {
  const rows = linesOf(piece);
  piece.append(...(here.matches("li") ? rows.flatMap(row => asItems(row, here)) : rows));
}

// Breaks the line `here` at the caret. What stood behind it goes on with the last line of the piece.
function insertLines(editor: Editor, piece: DocumentFragment, here: Element, caret: Range): void {
  const staysWhole = here.matches(holders);
  caret.setEnd(here, here.childNodes.length);
  const behind = caret.extractContents();
  const goesOn = isEmpty(behind) ? [] : takeLine(behind);
  let last = lastLine(piece);
  if (!last && goesOn.length) piece.append((last = line()));
  const place = last ?? (piece.lastChild as Element);
  if (last?.lastChild?.nodeName === "BR" && goesOn.length) last.lastChild.remove();
  const end = last ? endOffset(last) : 0;
  last?.append(...goesOn);
  if (!isEmpty(behind)) {
    const after = staysWhole ? piece : (here.cloneNode(false) as Element);
    after.append(behind);
    if (!staysWhole) piece.append(after);
  }
  if (staysWhole) here.append(piece);
  else here.after(piece);
  if (!staysWhole && isEmpty(here)) here.remove();
  editor.setCaret(place, end);
}

// The first line of the piece goes on with the one in which the caret is.
export function insertPiece(editor: Editor, piece: DocumentFragment): void {
  const { root, squire } = editor;
  editor.keepLine();
  editor.leaveMark();
  const caret = squire.getSelection();
  if (caret.startContainer === root) {
    const row = line();
    caret.insertNode(row);
    caret.setStart(row, 0);
    caret.collapse(true);
  }
  const here = elementAt(caret.startContainer).closest(`${blocks}, td, th`)!;
  const first = takeFirstLine(piece, here);
  if (first.length && isEmpty(here)) {
    // The last one only holds the empty line open in which the caret is.
    const ends = [...here.querySelectorAll("br")];
    if (ends.length === 1 || copyBeside(here, caret, false).querySelectorAll("br").length === 1) ends.at(-1)?.remove();
  }
  for (const node of first) {
    caret.insertNode(node);
    caret.collapse(false);
  }
  if (!piece.firstChild) return void squire.setSelection(caret);
  putIntoLines(piece, here);
  insertLines(editor, piece, here, caret);
}
