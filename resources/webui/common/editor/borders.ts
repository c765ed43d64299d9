// What Delete and Backspace do not join: cells with anything, and the user's own text with a signature or an original.
import type { Editor } from "./editor";
import { atEdge, elementAt, endOffset, isEmpty, lineAt } from "./lines";
import { cellOf } from "./table";

const parts = ".qx-signature, .qx-original";

const partOf = (node: Node) => elementAt(node).closest(parts);

// A blank line between two parts goes, or a part that has become one. There is always another to write on.
function removeBlank(editor: Editor, blank: Element, range: Range): void {
  const [end, another] = blank.querySelectorAll("br");
  if (another) return editor.change(() => end.remove()); // of several lines in it
  const { previousElementSibling: above, nextElementSibling: below } = blank;
  const near = [above, below].find(row => row && !row.matches(`${parts}, table`));
  if (!near) return;
  editor.change(() => {
    const leaves = blank.contains(range.startContainer);
    blank.remove();
    if (leaves) editor.setCaret(near, near === below ? 0 : endOffset(near));
  });
}

// False: the caret does not stand at a border. Into a table of the same text it is led, and takes an empty line along.
export function crossBorder(editor: Editor, forward: boolean): boolean {
  const { root, squire } = editor;
  const range = squire.getSelection();
  const { startContainer: text, startOffset: start } = range;
  if (text instanceof Text && start !== (forward ? text.length : 0)) return false;
  const cell = cellOf(editor, range.startContainer);
  const selection = getSelection()!;
  const step = () => selection.modify("move", forward ? "forward" : "backward", "character");
  step();
  const { anchorNode: place, anchorOffset: offset } = selection; // there is one between a line and a table, too
  if (place?.childNodes[forward ? offset : offset - 1] instanceof HTMLTableElement) step();
  const there = selection.anchorNode!;
  const [part, otherPart] = [partOf(range.startContainer), partOf(there)];
  const other = cellOf(editor, there);
  const left = lineAt(root, range.startContainer);
  const entersTable = part === otherPart && !cell && !!other;
  if (!entersTable) squire.setSelection(range);
  if (part !== otherPart) {
    const blank = [part, left, lineAt(root, there)].find(row => row && row !== root && !row.matches("td, th") && isEmpty(row));
    if (blank) removeBlank(editor, blank, range);
    return true;
  }
  if (cell && atEdge(cell, range, !forward)) return true;
  if (!entersTable) return false;
  // Behind the last table there is always something to write on.
  const isBlank = left !== root && left.matches("div, p") && isEmpty(left);
  if (isBlank && (forward || left.nextElementSibling)) editor.change(() => left.remove());
  return true;
}
