// Lists, indents and alignments are the lines' that the selection touches. Squire gives them to whole blocks: in mails of
// others many lines stand in one, between line ends, or in none. And to make lists it takes the text apart up to its root
// and joins what looks alike then: of a table two would be left, or one without a row. So within a cell this is the root.
import { el } from "../dom";
import type { Editor } from "./editor";
import { edgeOfLine, isEmpty, isInLine, line } from "./lines";
import { withPicturesForMarks } from "./marks";
import { cellOf, contentsOf, selectedCells } from "./table";

const rows = "div:not([class^=qx-]), p, center, address, h1, h2, h3, h4, h5, h6";

const hasLetters = (text: string) => /[^ \t\r\n]/.test(text); // or blanks that stay

const isSeen = (node: Node) =>
  node instanceof Text
    ? hasLetters(node.data) && node.parentNode!.nodeName !== "STYLE"
    : (node as Element).matches("img, br");

// The last of what the selection shows. Null: blanks of its first line.
function lastSeen(root: HTMLElement, { endContainer: place, endOffset }: Range): Node | null {
  const leaves = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  if (place instanceof Text && hasLetters(place.data.slice(0, endOffset))) return place;
  let last: Node | null = place.childNodes[endOffset - 1] ?? null;
  while (last?.lastChild) last = last.lastChild;
  leaves.currentNode = last ?? place;
  if (last && isSeen(last)) return last;
  while (leaves.previousNode()) if (isSeen(leaves.currentNode)) return leaves.currentNode;
  return null;
}

// Is there an edge of a block between one place and another that stands outside of it?
function leavesBlock(from: Node, other: Node): boolean {
  for (let one = from; !one.contains(other); one = one.parentNode!) if (!isInLine(one)) return true;
  return false;
}

// Who selects a line as a whole also selects its end, and stands at the start of the next one then.
function leaveNextLine(root: HTMLElement, range: Range): void {
  const last = lastSeen(root, range);
  if (range.collapsed || !last || !range.intersectsNode(last)) return;
  if (last.nodeName === "BR") range.setEndBefore(last);
  else if (!leavesBlock(last, range.endContainer) && !leavesBlock(range.endContainer, last)) return;
  else if (last instanceof Text) range.setEnd(last, last.length);
  else range.setEndAfter(last);
}

// The block of the line in which `node` stands. It gets one where there is none, and joins the known ones.
function giveBlock(root: HTMLElement, node: Node, known: Set<HTMLElement>): void {
  let top = node;
  while (top.parentElement !== root && isInLine(top.parentElement!)) top = top.parentElement!;
  const around = top.parentElement!;
  if (known.has(around) || around.matches("li, pre, tr, tbody, table")) return;
  const [first, last] = [edgeOfLine(top, "previousSibling"), edgeOfLine(top, "nextSibling")];
  if (around !== root && around.matches(rows) && !first.previousSibling && !last.nextSibling) return void known.add(around);
  const row = line();
  first.before(row);
  const piece = document.createRange();
  piece.setStartBefore(first);
  piece.setEndAfter(last);
  row.replaceChildren(piece.extractContents());
  known.add(row);
}

// What stands behind `end` gets a block like this one. `start`: the end of the line above.
function cutBehind(row: HTMLElement, end: Element, piece: Range, start?: Element): void {
  piece.selectNodeContents(row);
  piece.setStartAfter(end);
  const below = row.cloneNode(false) as HTMLElement;
  below.append(piece.extractContents());
  if (isEmpty(below) && !below.querySelector("br")) return row.append(...below.childNodes); // it was the last one
  row.after(below);
  piece.selectNodeContents(row);
  if (start) piece.setStartAfter(start);
  if (!isEmpty(piece.cloneContents())) end.remove(); // else it holds an empty line open
  if (!row.matches("div")) row.style.marginBottom = below.style.marginTop = "0"; // they were one paragraph
}

// Parts the lines between the marks from those around them in their block; `each`: also from each other.
function partLines(row: HTMLElement, start: Element, end: Element, each: boolean): void {
  const ends = [...row.querySelectorAll("br, input")];
  // How many ends of lines stand before the mark; -1: it is in another block.
  const takeOut = (mark: Element) => {
    const place = ends.indexOf(mark);
    if (place >= 0) ends.splice(place, 1);
    return place;
  };
  const above = takeOut(start) - 1;
  const last = takeOut(end);
  const piece = document.createRange(); // one for all: each has to follow every change
  // From below, or each cut would move all the rest.
  for (let i = last < 0 ? ends.length - 1 : Math.min(last, ends.length - 1); i >= Math.max(above, 0); --i)
    if (each || i === above || i === last) cutBehind(row, ends[i], piece, ends[i - 1]);
}

function giveBlocks({ root, squire }: Editor, each: boolean): void {
  const range = squire.getSelection();
  leaveNextLine(root, range);
  squire._saveRangeToBookmark(range);
  const [start, end] = [squire.startSelectionId, squire.endSelectionId].map(id => root.querySelector(`input#${id}`)!);
  const leaves = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  leaves.currentNode = start;
  const found: Node[] = [start, end];
  while (leaves.nextNode() && leaves.currentNode !== end) if (isSeen(leaves.currentNode)) found.push(leaves.currentNode);
  const touched = new Set<HTMLElement>();
  for (const node of found) giveBlock(root, node, touched);
  for (const row of touched) partLines(row, start, end, each);
  squire._getRangeAndRemoveBookmark(range);
  for (const row of touched) if (!row.firstChild) row.append(el("br"));
  squire.setSelection(range);
  squire._docWasChanged(); // it remembers what a line is
}

// Three clicks choose lines for what takes their place. The engine adds the end, so the next line would join that: a
// signature, or the mail that is answered. And it stops at a mention.
function chooseLinesByClicks(editor: Editor): void {
  const { root, squire } = editor;
  const choose = (lines: Range) => {
    leaveNextLine(root, lines);
    const selection = getSelection()!;
    selection.collapse(lines.startContainer, lines.startOffset);
    selection.modify("move", "backward", "paragraphboundary");
    selection.extend(lines.endContainer, lines.endOffset);
    selection.modify("extend", "forward", "paragraphboundary");
    return squire.getSelection();
  };
  root.addEventListener("click", ({ detail }) => {
    if (detail < 3) return;
    editor.quietly(() => squire.setSelection(withPicturesForMarks(root, squire.getSelection(), choose)));
  });
}

// The styles of an answered mail are no line of it.
function aroundStyles<T extends Node>(act: (piece: DocumentFragment) => T): (piece: DocumentFragment) => T {
  return piece => {
    const styles = [...piece.querySelectorAll("style")].map(style => ({ style, place: style.parentNode! }));
    for (const { style } of styles) style.remove();
    const made = act(piece);
    for (const { style, place } of styles.reverse()) {
      const around = made.contains(place) ? place : made;
      around.insertBefore(style, around.firstChild);
    }
    return made;
  };
}

export function changeChosenLines(editor: Editor): void {
  chooseLinesByClicks(editor);
  const { squire } = editor;
  const { forEachBlock, modifyBlocks } = squire;
  squire.forEachBlock = (act, changes, range) => {
    if (!changes) return forEachBlock.call(squire, act, changes, range);
    editor.change(() => {
      giveBlocks(editor, false);
      forEachBlock.call(squire, act, false); // else it would save a state of its own
    });
    return squire;
  };
  squire.modifyBlocks = act => {
    const modify = (cell: HTMLElement | null) => {
      const within = new Proxy(squire, {
        get(_, name) {
          const value = name === "_root" && cell ? cell : Reflect.get(squire, name);
          return typeof value === "function" ? value.bind(squire) : value;
        },
      });
      const around = cell ?? editor.root;
      const hadEnd = around.lastChild?.nodeName === "BR";
      modifyBlocks.call(within, aroundStyles(act));
      if (!hadEnd && around.lastChild?.nodeName === "BR") around.lastChild.remove(); // it held the emptied text open
    };
    editor.change(() => {
      const cells = selectedCells(editor, squire.getSelection());
      giveBlocks(editor, true);
      if (!cells.length) return modify(cellOf(editor, squire.getSelection().commonAncestorContainer));
      for (const cell of cells) {
        squire.setSelection(contentsOf(cell));
        modify(cell);
      }
    });
    return squire;
  };
}
