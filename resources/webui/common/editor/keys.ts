// The keys that change text. The engine does their work, as on every web page; here stands only what is different in a
// mail: each is one step to undo, and tables stay what they are.
import { el } from "../dom";
import { crossBorder } from "./borders";
import type { Editor } from "./editor";
import { atEdge, copyBeside, elementAt, lettersOf, line, lineAt } from "./lines";
import { formats, formatsAt, goOnIn, leaveEmptyFormat, takeFormatAlong } from "./formats";
import { linkAddress } from "./links";
import { clearCells, selectedCells } from "./table";

// Is there nothing of the text on this side of the selection?
function isEdge(root: HTMLElement, range: Range, start: boolean): boolean {
  const piece = copyBeside(root, range, start);
  return !lettersOf(piece).trim() && !piece.querySelector("img, hr");
}

// With others in their places, and the selection where it was.
function exchange({ squire }: Editor, pieces: Element[], others: Element[]): void {
  const { startContainer, startOffset, endContainer, endOffset } = squire.getSelection();
  pieces.forEach((piece, i) => piece.replaceWith(others[i]));
  const range = document.createRange();
  range.setStart(startContainer, startOffset);
  range.setEnd(endContainer, endOffset);
  squire.setSelection(range);
}

// Beside a mention, which cannot be edited, the engine takes the rest of the line away or breaks it twice, and of one in
// a line that joins another it leaves mere text. So for this moment there are pictures, which it keeps as they are. They are
// known by their access keys: what comes from others is cleaned of those.
function execute(editor: Editor, command: "delete" | "forwardDelete" | "insertParagraph" | "insertLineBreak"): void {
  const { root } = editor;
  const { endContainer: text, endOffset } = editor.squire.getSelection();
  // An ordinary blank that is left alone before a picture or a mention is none at the start of a line.
  if (text instanceof Text && /^.? $/u.test(text.data.slice(endOffset))) text.replaceData(text.length - 1, 1, "\u00A0");
  const marks = [...root.querySelectorAll("[contenteditable=false]")];
  if (!marks.length) return void document.execCommand(command);
  const places = marks.map((_, i) => el("img", { src: "data:,", width: 9, height: 9, accessKey: String(i) }));
  exchange(editor, marks, places);
  document.execCommand(command);
  const left = [...root.querySelectorAll<HTMLElement>("img[accesskey]")]; // copies of those
  exchange(
    editor,
    left,
    left.map(place => marks[Number(place.accessKey)]),
  );
}

// The mention that the key takes as a whole.
function markBeside({ startContainer, startOffset }: Range, root: HTMLElement, forward: boolean): Element | null {
  let node: Node = startContainer;
  let next: Node | null = node.childNodes[forward ? startOffset : startOffset - 1] ?? null;
  if (node instanceof Text && startOffset !== (forward ? node.length : 0)) return null;
  while (!next && node !== root && !(node instanceof Element && getComputedStyle(node).display !== "inline")) {
    next = forward ? node.nextSibling : node.previousSibling;
    node = node.parentNode!;
  }
  return next instanceof Element && next.matches("[contenteditable=false]") ? next : null;
}

// Who drags from the midst of a mention selects a part of it, and it goes as a whole. Or the engine would take the letter
// before it.
export function selectWholeMarks({ root, squire }: Editor, range: Range): void {
  const markAt = (node: Node) => {
    const mark = elementAt(node).closest("[contenteditable=false]");
    return mark && mark !== root && root.contains(mark) ? mark : null;
  };
  const [first, last] = [markAt(range.startContainer), markAt(range.endContainer)];
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  if (first || last) squire.setSelection(range);
}

// As one step to undo with what takes its place.
export function removeSelected(editor: Editor): void {
  const { root, squire } = editor;
  const range = squire.getSelection();
  if (range.collapsed) return;
  selectWholeMarks(editor, range);
  const cells = selectedCells(editor, range);
  const first = lineAt(root, range.startContainer);
  editor.quietly(() => {
    squire.saveUndoState();
    if (cells.length) clearCells(editor, cells);
    else if (range.commonAncestorContainer === root && isEdge(root, range, true) && isEdge(root, range, false))
      editor.empty();
    else execute(editor, "delete");
    for (const cell of root.querySelectorAll("td:empty, th:empty")) cell.append(line());
    if (first.isConnected && !first.firstChild) first.append(el("br")); // the engine leaves nothing in it
    editor.keepLine();
    // One that ends right behind its table stays as it is, and the engine would write nothing there.
    const left = squire.getSelection();
    if (left.collapsed) return;
    left.collapse(true);
    squire.setSelection(left);
  });
}

// Beside a table there is no line, and the engine loses count of what is being composed there.
function makeLineBesideTable(editor: Editor): void {
  const range = editor.squire.getSelection();
  const { startContainer: place, startOffset } = range;
  const beside = [place.childNodes[startOffset], place.childNodes[startOffset - 1]];
  if (!beside.some(one => one instanceof HTMLTableElement)) return;
  editor.quietly(() => {
    const row = line();
    range.insertNode(row);
    editor.setCaret(row);
  });
}

// Ordinary blanks are none at the edges of a line, and would be missing when lines are joined again. The engine does not
// find those beyond the mark of a format.
function keepBlanksBesideCaret(editor: Editor): void {
  const { startContainer: place, startOffset } = editor.squire.getSelection();
  if (!(place instanceof Text)) return;
  for (const forward of [false, true]) {
    const leaves = document.createTreeWalker(lineAt(editor.root, place));
    leaves.currentNode = place;
    let text = place;
    let [start, end] = forward ? [startOffset, place.length] : [0, startOffset];
    for (;;) {
      const letter = text.data.slice(start, end).search(forward ? /[^\u200B]/ : /[^\u200B]\u200B*$/);
      if (letter >= 0) {
        if (text.data[start + letter] === " ") text.replaceData(start + letter, 1, "\u00A0");
        break;
      }
      let next: Node | null;
      do next = forward ? leaves.nextNode() : leaves.previousNode();
      while (next instanceof Element && next.matches(formats));
      if (!(next instanceof Text)) break;
      [text, start, end] = [next, 0, next.length];
    }
  }
  editor.setCaret(place, startOffset);
}

function breakLine(editor: Editor, command: "insertParagraph" | "insertLineBreak"): void {
  editor.change(() => {
    removeSelected(editor);
    const isCode = elementAt(editor.squire.getSelection().startContainer).closest("pre");
    if (!isCode) keepBlanksBesideCaret(editor);
    linkAddress(editor);
    const written = formatsAt(editor);
    const goBack = leaveEmptyFormat(editor);
    // Or there would be two signatures, or two texts of a mail, each with half of the lines.
    const isInPart = lineAt(editor.root, editor.squire.getSelection().startContainer).matches("[class^=qx-]");
    execute(editor, isCode || isInPart ? "insertLineBreak" : command);
    takeFormatAlong(editor);
    goBack ? goBack() : goOnIn(editor, written);
  });
  editor.showCaret();
}

function remove(editor: Editor, forward: boolean, word: boolean): void {
  const { root, squire } = editor;
  let range = squire.getSelection();
  const { startContainer: place } = range;
  const holdsLineOpen = place instanceof Text && !lettersOf(place) && atEdge(lineAt(root, place), range, false);
  if (!forward || !holdsLineOpen) squire._removeZWS(); // or the key would take what nobody sees
  range = squire.getSelection();
  if (range.collapsed) {
    const mark = markBeside(range, root, forward);
    if (mark) {
      range.selectNode(mark);
      squire.setSelection(range);
    } else if (crossBorder(editor, forward)) return;
    else if (word) getSelection()!.modify("extend", forward ? "forward" : "backward", "word");
    else return editor.change(() => execute(editor, forward ? "forwardDelete" : "delete"));
  }
  editor.change(() => removeSelected(editor));
}

export function handleKeys(editor: Editor): void {
  const { root } = editor;
  root.addEventListener(
    "keydown",
    event => {
      const { key, ctrlKey, altKey, metaKey, shiftKey, isComposing } = event;
      if (isComposing || altKey || metaKey) return;
      editor.leaveMark();
      const { collapsed } = editor.squire.getSelection();
      if (key === "Backspace" || key === "Delete") {
        event.stopImmediatePropagation();
        if (key === "Delete" && shiftKey && !collapsed) return; // the engine cuts
        event.preventDefault();
        remove(editor, key === "Delete", ctrlKey);
        editor.showCaret();
      } else if (/^.$/u.test(key) && !ctrlKey && !collapsed) {
        event.stopImmediatePropagation(); // Squire would take the text apart, and tables with it
        removeSelected(editor);
      }
    },
    true,
  );
  // Where the selection reaches into another line, the engine would leave letters of the composition behind.
  root.addEventListener(
    "compositionstart",
    () => {
      removeSelected(editor);
      editor.leaveMark();
    },
    true,
  );
  root.addEventListener("compositionstart", () => makeLineBesideTable(editor)); // last: others lead the caret away
  root.addEventListener(
    "beforeinput",
    event => {
      if (event.inputType !== "insertParagraph" && event.inputType !== "insertLineBreak") return;
      event.preventDefault();
      event.stopImmediatePropagation();
      breakLine(editor, event.inputType);
    },
    true,
  );
}
