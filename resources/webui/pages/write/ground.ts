// A click that meets no text leads to the end of the user's own: before his signature and the mail he answers, never into
// them.
import type { Editor } from "../../common/editor/editor";
import { endOffset, line } from "../../common/editor/lines";
import { findOriginal, findSignature } from "../../common/editor/marks";

// The end of what stands before `part`, or of all.
function writeBefore(editor: Editor, part: Element | null): void {
  let last = part ? part.previousElementSibling : editor.root.lastElementChild;
  for (let row = last; row; row = row.lastElementChild) if (row.matches("table, hr")) last = null;
  if (!last) {
    last = line();
    editor.quietly(() => editor.root.insertBefore(last!, part));
  }
  while (last.lastElementChild?.matches("div, p, ul, ol, li, blockquote")) last = last.lastElementChild;
  editor.squire.focus();
  editor.setCaret(last, endOffset(last));
}

function meetsText(part: Element, { clientX: x, clientY: y }: MouseEvent): boolean {
  const pieces = [...part.querySelectorAll("table, img")].map(one => one.getBoundingClientRect());
  const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  while (texts.nextNode()) {
    range.selectNodeContents(texts.currentNode);
    pieces.push(...range.getClientRects());
  }
  const near = 4; // pixels: one aims at the edge of a letter
  return pieces.some(
    ({ left, right, top, bottom }) => x > left - near && x < right + near && y > top - near && y < bottom + near,
  );
}

// `page` is the ground that goes on below the text.
// Gives what leads the caret out of the place beside his signature's table.
export function handleGround(editor: Editor, page: HTMLElement): () => void {
  const { root } = editor;
  const topOf = (part: Element) => (part.querySelector(".qx-head > *") ?? part).getBoundingClientRect().top;

  const leaveParts = (event: MouseEvent) => {
    if (!getSelection()!.isCollapsed) return;
    const signature = findSignature(root);
    for (const part of [signature, findOriginal(root)]) {
      if (part?.parentElement !== root) continue;
      const { previousElementSibling: above, nextElementSibling: next } = part;
      const top = above?.getBoundingClientRect().bottom ?? part.getBoundingClientRect().top;
      const bottom = part !== signature ? topOf(part) : next ? topOf(next) : Infinity;
      if (event.clientY < top || event.clientY >= bottom || (part === signature && meetsText(part, event))) continue;
      return writeBefore(editor, above === signature ? signature : part);
    }
  };
  root.addEventListener("click", event => {
    if (getSelection()!.isCollapsed) leaveParts(event);
    else setTimeout(() => leaveParts(event)); // the click ends what was selected a moment later
  });

  // Arrows lead the caret beside the table of a signature, where it would write into that.
  const leaveSignature = () => {
    const { startContainer, startOffset, collapsed } = editor.squire.getSelection();
    const signature = findSignature(root);
    const next = startContainer.childNodes[startOffset];
    if (!collapsed || !signature) return;
    if (next === signature) return writeBefore(editor, signature); // it has just taken the place of another one
    if (startContainer !== signature) return;
    if (next instanceof HTMLTableElement) return writeBefore(editor, signature);
    if (!(signature.childNodes[startOffset - 1] instanceof HTMLTableElement)) return;
    const behind = line();
    editor.quietly(() => signature.after(behind));
    editor.setCaret(behind);
  };
  for (const kind of ["beforeinput", "compositionstart", "paste"]) root.addEventListener(kind, leaveSignature, true);
  root.addEventListener(
    "keydown",
    ({ key, ctrlKey }) => {
      if (!ctrlKey && /^(?:.|Enter)$/u.test(key)) leaveSignature();
    },
    true,
  );

  // An answer may go on above the original or below it, so there the caret stays.
  page.addEventListener("mousedown", event => {
    if (event.target !== page) return;
    event.preventDefault();
    editor.squire.focus();
    getSelection()!.collapseToEnd(); // or the next key would take the place of what was selected
    if (page.querySelector(".qx-original") || event.clientY < root.getBoundingClientRect().bottom) return;
    const signature = findSignature(root);
    writeBefore(editor, signature && signature === root.lastElementChild ? signature : null);
  });
  return leaveSignature;
}
