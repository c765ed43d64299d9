// Where the caret stands, as a number that still holds when the text was stored and made again.
import type { Editor } from "./editor";

const places = "div, p, li, td, br";
const letters = (text: string | null) => (text ?? "").replaceAll("\u200B", "").length;

export function readCaret({ root, squire }: Editor): number {
  const { startContainer, startOffset } = squire.getSelection();
  const before = document.createRange();
  before.setStart(root, 0);
  before.setEnd(startContainer, startOffset);
  const piece = before.cloneContents();
  return letters(piece.textContent) + piece.querySelectorAll(places).length;
}

export function placeCaret(editor: Editor, position: number): void {
  const walker = document.createTreeWalker(editor.root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  let left = position;
  let place: Element = editor.root;
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text) {
      if (left <= node.length && node.length) return editor.setCaret(node, left);
      left -= node.length;
    } else if ((node as Element).matches(places)) {
      if (!left) break;
      --left;
      if (node.nodeName !== "BR") place = node as Element;
    }
  }
  editor.setCaret(place);
}
