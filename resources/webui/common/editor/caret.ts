// Where the caret stands, as a number that still holds when the text was stored and made again.
import type { Editor } from "./editor";
import { copyBeside, lettersOf } from "./lines";

const places = "div, p, li, td, br";

export function readCaret({ root, squire }: Editor): number {
  const before = copyBeside(root, squire.getSelection(), true);
  return lettersOf(before).length + before.querySelectorAll(places).length;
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
