// What is dragged to another place of the text leaves its own as with the Delete key: cells stay. Squire would take the
// text apart for it. What comes from elsewhere is pasted.
import { copyOf } from "./copy";
import type { Editor } from "./editor";
import { insertPiece } from "./insert";
import { removeSelected, selectWholeMarks } from "./keys";
import { makeCopiedText, partsOf } from "./marks";
import { addLineBehindTable, takeOutOfQuotation } from "./paste";

export function handleDrags(editor: Editor): void {
  const { root } = editor;
  let dragged: Range | null = null;
  root.addEventListener("dragstart", ({ target }) => {
    dragged = editor.squire.getSelection();
    if (target instanceof HTMLImageElement) dragged.selectNode(target);
    if (dragged.collapsed) dragged = null;
  });
  root.addEventListener("dragend", () => (dragged = null));
  root.addEventListener(
    "drop",
    event => {
      const place = document.caretRangeFromPoint(event.clientX, event.clientY);
      if (!dragged || !place || !root.contains(place.startContainer)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const { squire } = editor;
      const from = dragged;
      selectWholeMarks(editor, from);
      dragged = null; // a picture that has left its place says no more that its journey ends
      if (from.comparePoint(place.startContainer, place.startOffset) === 0) return; // onto itself
      editor.change(() => {
        const piece = copyOf(editor, from);
        takeOutOfQuotation(piece);
        addLineBehindTable(piece);
        const parts = partsOf(piece);
        squire._saveRangeToBookmark(from); // what is put in may part the lines around it
        squire.setSelection(place);
        insertPiece(editor, piece);
        const end = squire.getSelection();
        squire.setSelection(squire._getRangeAndRemoveBookmark(from)!);
        if (!event.ctrlKey) removeSelected(editor);
        makeCopiedText(editor, parts);
        squire.setSelection(end);
      });
      editor.showCaret();
    },
    true,
  );
}
