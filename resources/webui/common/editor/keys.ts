// The keys that change text. The engine does their work, as on every web page; here stands only what is different in a
// mail: each is one step to undo, and tables stay what they are.
import { el } from "../dom";
import { crossBorder } from "./borders";
import type { Editor } from "./editor";
import { atEdge, copyBeside, elementAt, isEmpty, lettersOf, line, lineAt } from "./lines";
import { formats, formatsAt, goOnIn, leaveEmptyFormat, takeFormatAlong } from "./formats";
import { linkAddress } from "./links";
import { wholeMarks, withPicturesForMarks } from "./marks";
import { clearCells, selectedCells } from "./table";

// Is there nothing of the text on this side of the selection?
function isEdge(root: HTMLElement, range: Range, start: boolean): boolean {
  const piece = copyBeside(root, range, start);
  return !lettersOf(piece).trim() && !piece.querySelector("img, hr");
}

// What stands right before the selection in its line, or right behind it.
function nodeBeside(range: Range, root: HTMLElement, forward: boolean): Node | null {
  let node: Node = forward ? range.endContainer : range.startContainer;
  const offset = forward ? range.endOffset : range.startOffset;
  let next: Node | null = node.childNodes[forward ? offset : offset - 1] ?? null;
  if (node instanceof Text && offset !== (forward ? node.length : 0)) return null;
  while (!next && node !== root && !(node instanceof Element && getComputedStyle(node).display !== "inline")) {
    next = forward ? node.nextSibling : node.previousSibling;
    node = node.parentNode!;
  }
  return next;
}

// What joins a line that ends in a picture within a format, the engine puts before that.
function deleteInOrder({ root, squire }: Editor, command: "delete" | "forwardDelete"): void {
  const before = squire.getSelection();
  const picture = [...root.querySelectorAll("img")].filter(one => before.comparePoint(one, 0) < 0).at(-1);
  document.execCommand(command);
  const caret = squire.getSelection();
  if (!picture?.isConnected || caret.comparePoint(picture, 0) <= 0) return;
  let format: Element = picture;
  while (format.parentElement!.matches(formats)) format = format.parentElement!;
  caret.insertNode(format);
  caret.collapse(false);
  squire.setSelection(caret);
}

// Beside a mention, which cannot be edited, the engine takes the rest of the line away or breaks it twice, and of one in
// a line that joins another it leaves mere text.
function execute(editor: Editor, command: "delete" | "forwardDelete" | "insertParagraph" | "insertLineBreak"): void {
  const { root, squire } = editor;
  const { endContainer: text, endOffset } = squire.getSelection();
  // An ordinary blank that is left alone before a picture or a mention is none at the start of a line.
  if (text instanceof Text && /^.? $/u.test(text.data.slice(endOffset))) text.replaceData(text.length - 1, 1, "\u00A0");
  const isRemoval = command === "delete" || command === "forwardDelete";
  const run = () => (isRemoval ? deleteInOrder(editor, command) : void document.execCommand(command));
  if (!root.querySelector(wholeMarks)) return run();
  const left = withPicturesForMarks(root, squire.getSelection(), range => {
    squire.setSelection(range);
    run();
    return squire.getSelection();
  });
  squire.setSelection(left);
}

// The mention that the key takes as a whole.
function markBeside(range: Range, root: HTMLElement, forward: boolean): Element | null {
  const next = nodeBeside(range, root, forward);
  return next instanceof Element && next.matches(wholeMarks) ? next : null;
}

// Who drags from the midst of a mention selects a part of it, and it goes as a whole. Or the engine would take the letter
// before it.
export function selectWholeMarks({ root, squire }: Editor, range: Range): void {
  const markAt = (node: Node) => {
    const mark = elementAt(node).closest(wholeMarks);
    return mark && mark !== root && root.contains(mark) ? mark : null;
  };
  const [first, last] = [markAt(range.startContainer), markAt(range.endContainer)];
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  if (first || last) squire.setSelection(range);
}

// Behind the end of a line in its block the engine would join what follows the selection with the line above.
function removeLines(editor: Editor, range: Range): void {
  const { root, squire } = editor;
  const end = nodeBeside(range, root, false);
  const isAlone = end?.nodeName === "BR" && lineAt(root, range.startContainer) !== lineAt(root, range.endContainer);
  if (isAlone) range.setStartBefore(end);
  squire.setSelection(range);
  execute(editor, "delete");
  if (isAlone) execute(editor, "insertLineBreak");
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
    else removeLines(editor, range);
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
  let { startContainer: place, startOffset } = editor.squire.getSelection();
  const [last, next] = [place.childNodes[startOffset - 1], place.childNodes[startOffset]];
  if (last instanceof Text) [place, startOffset] = [last, last.length];
  else if (next instanceof Text) [place, startOffset] = [next, 0];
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

// Of an item with several blocks the engine takes only the rest of the first one to the new item.
function takeBlocksAlong(editor: Editor, row: Element): void {
  const item = row.parentElement?.closest("li"); // none: the row has gone
  const next = elementAt(editor.squire.getSelection().startContainer).closest("li");
  if (!item || !next || item.nextElementSibling !== next) return;
  const rest = document.createRange();
  rest.selectNodeContents(item);
  rest.setStartAfter(row);
  const piece = rest.extractContents();
  if (piece.querySelector("br") || !isEmpty(piece)) next.append(piece);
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
    const row = lineAt(editor.root, editor.squire.getSelection().startContainer);
    const isInPart = row.matches("[class^=qx-]");
    execute(editor, isCode || isInPart ? "insertLineBreak" : command);
    takeBlocksAlong(editor, row);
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

// A blank behind "1." or "*" begins a list. Squire would leave that blank in its first line.
export function handleBeginningsOfLists(editor: Editor): void {
  const { squire } = editor;
  const press = squire._keyHandlers[" "]!;
  squire.setKeyHandler(" ", (self, event, range) => {
    press(self, event, range);
    if (!event.defaultPrevented) return;
    const first = lineAt(editor.root, squire.getSelection().startContainer);
    if (first.matches("li, li *") && !lettersOf(first).trim() && !first.querySelector("img")) {
      editor.quietly(() => {
        first.replaceChildren(el("br"));
        editor.setCaret(first);
      });
    }
  });
}
