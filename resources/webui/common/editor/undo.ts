// The states that undo leads back to are Squire's: the whole text. Behind it stands where the selection was when it was
// finished, where redo leads, and where the next change began, where undo leads. Squire marks the selection by elements
// within the text. Parted by them, that forgets the places that others hold in it, such as both ends of a drag.
import type Squire from "squire-rte";
import type { Editor } from "./editor";
import { line } from "./lines";

type Place = [Node, number];

// Takes a mark out, and says where it stood. The two halves of a text become one again.
function takeMark(mark: Element): Place {
  const { previousSibling: before, nextSibling: after, parentNode: parent } = mark;
  mark.remove();
  if (before instanceof Text) {
    const { length } = before;
    if (after instanceof Text) {
      before.appendData(after.data);
      after.remove();
    }
    return [before, length];
  }
  if (after instanceof Text) return [after, 0];
  return [parent!, after ? [...parent!.childNodes].indexOf(after) : parent!.childNodes.length];
}

// How many nodes stand before `end` when the text is read again: neighbouring texts are one then, and empty ones none.
function countBefore(end: Node | null, parent: Node): number {
  let count = 0;
  let inText = false;
  for (let node = parent.firstChild; node && node !== end; node = node.nextSibling) {
    if (node instanceof Text && (inText || !node.length)) continue;
    inText = node instanceof Text;
    ++count;
  }
  return end instanceof Text && inText ? count - 1 : count;
}

// The way from the root to a place: which child, which of its children, and how far in that.
function wayTo(root: Node, [node, offset]: Place): number[] {
  let text: Node | null = node.childNodes[offset - 1] ?? null;
  while (text instanceof Text && !text.length) text = text.previousSibling;
  if (text instanceof Text) return wayTo(root, [text, text.length]); // which may go on behind the place
  let last = offset;
  if (node instanceof Text) {
    for (let before = node.previousSibling; before instanceof Text; before = before.previousSibling) last += before.length;
  } else last = countBefore(node.childNodes[offset] ?? null, node);
  const way = [last];
  for (let one = node; one !== root; one = one.parentNode!) way.unshift(countBefore(one, one.parentNode!));
  return way;
}

function follow(root: Node, way: number[]): Place | null {
  let node: Node | undefined = root;
  for (const index of way.slice(0, -1)) node = node?.childNodes[index];
  if (!node) return null;
  return [node, Math.min(way.at(-1)!, node instanceof Text ? node.length : node.childNodes.length)];
}

const places = /<!--([\d,;]+)-->$/;

// Those of a long text would take all memory.
function forgetOldest(squire: Squire): void {
  const room = 30e6; // letters
  const fewest = 20;
  const states = squire._undoStack;
  let first = states.length;
  for (let used = 0; first > 0 && used + states[first - 1].length <= room; --first) used += states[first - 1].length;
  first = Math.min(first, states.length - fewest);
  if (first <= 0) return;
  states.splice(0, first);
  squire._undoStackLength -= first;
  squire._undoIndex -= first;
}

export function keepStates(editor: Editor): void {
  const { root, squire } = editor;
  let began: Place | null = null; // what followed the state that is shown
  squire._getRawHTML = () => {
    const { startContainer, startOffset, endContainer, endOffset } = squire.getSelection();
    return `${root.innerHTML}<!--${wayTo(root, [startContainer, startOffset])};${wayTo(root, [endContainer, endOffset])}-->`;
  };
  // Squire's own goes through every line, which takes seconds in a long text.
  squire._setRawHTML = html => {
    root.innerHTML = html.replace(places, "");
    if (!root.firstChild) root.append(line());
    const ways = places.exec(html)?.[1].split(";") ?? [];
    const [start, end, next = null] = ways.map(way => follow(root, way.split(",").map(Number)));
    began = next;
    if (start && end) {
      const range = document.createRange();
      range.setStart(...start);
      range.setEnd(...end);
      squire.setSelection(range);
    }
    squire._ignoreChange = true;
    return squire;
  };
  // Squire's own joins what looks alike around the marks: of two mentions one would be left. And it would take an element
  // of a quoted mail for one that has its name; inputs are never quoted.
  squire._getRangeAndRemoveBookmark = range => {
    const [start, end] = [squire.startSelectionId, squire.endSelectionId].map(id => root.querySelector(`input#${id}`));
    if (!start || !end) return range ?? null;
    const collapsed = start.nextSibling === end;
    if (collapsed) end.remove();
    const from = takeMark(start);
    const to = collapsed ? from : takeMark(end);
    const found = range ?? document.createRange();
    found.setStart(...from);
    found.setEnd(...to);
    return found;
  };

  const rememberBeginning = () => {
    if (!squire._isInUndoState || editor.changes) return;
    const { startContainer, startOffset } = squire.getSelection();
    const way = wayTo(root, [startContainer, startOffset]);
    const state = squire._undoStack[squire._undoIndex];
    squire._undoStack[squire._undoIndex] = state.replace(places, (_, ways) => {
      const [start, end] = ways.split(";");
      return `<!--${start};${end};${way}-->`;
    });
  };
  for (const kind of ["beforeinput", "compositionstart"]) root.addEventListener(kind, rememberBeginning, true);
  // A composition that was given up leaves nothing to undo. Squire hears of its letters a moment later.
  root.addEventListener("compositionend", ({ data }) => {
    if (data) return;
    setTimeout(() => {
      if (squire._undoStack[squire._undoIndex]?.startsWith(`${root.innerHTML}<!--`)) squire._isInUndoState = true;
    });
  });
  const { _recordUndoState: record, undo, redo } = squire;
  const save = (replace?: boolean) => {
    record.call(squire, undefined!, replace); // without a selection it leaves the text alone
    forgetOldest(squire);
  };
  squire._recordUndoState = (range, replace) => {
    rememberBeginning();
    save(replace);
    squire._saveRangeToBookmark(range); // who calls this goes on with it
    return squire;
  };
  squire.saveUndoState = () => {
    rememberBeginning();
    save(squire._isInUndoState);
    return squire;
  };
  squire.undo = () => {
    undo.call(squire);
    if (began) editor.setCaret(...began);
    began = null;
    editor.showCaret();
    return squire;
  };
  squire.redo = () => {
    redo.call(squire);
    editor.showCaret();
    return squire;
  };
}
