// The states that undo leads back to are Squire's: the whole text, with two elements in it that mark the selection.
import type Squire from "squire-rte";
import { el } from "../dom";
import { line } from "./editor";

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

export function keepStates(squire: Squire): void {
  const root = squire.getRoot();
  // Squire's own goes through every line, which takes seconds in a long text.
  squire._setRawHTML = html => {
    root.innerHTML = html;
    if (!root.firstChild) root.append(line());
    for (const empty of root.querySelectorAll("div:empty, p:empty, li:empty")) empty.append(el("br"));
    squire._ignoreChange = true;
    return squire;
  };
  // Squire's own joins what looks alike around the marks: of two mentions one would be left.
  squire._getRangeAndRemoveBookmark = range => {
    const [start, end] = [squire.startSelectionId, squire.endSelectionId].map(id => root.querySelector(`#${id}`));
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
}
