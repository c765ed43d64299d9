// What is taken out of the text by a copy, a cut or a drag. Squire would bring along all blocks that it stood in. Pasted
// there again, they are twice as many with each copy, until the page ends. A cut is a copy, and what the Delete key does.
import { el } from "../dom";
import type { Editor } from "./editor";
import { removeSelected } from "./keys";
import { atEdge, elementAt, isEmpty, isInLine } from "./lines";
import { inheritType, typeNames } from "./paste";

const isBlank = (node: Node) => node instanceof Text && !node.data.trim();

// Of blocks around a single other one only the type comes along.
function flatten(piece: ParentNode): void {
  const passedOn = [...typeNames, "line-height", "text-align"];
  for (const block of piece.querySelectorAll<HTMLElement>("div:not(.qx-signature)")) {
    const [only, ...others] = [...block.childNodes].filter(node => !isBlank(node));
    if (others.length || !(only instanceof HTMLElement) || !only.matches("div:not(.qx-signature), p, ul, ol")) continue;
    inheritType(only, block, passedOn);
    block.replaceWith(only);
  }
}

// The ground is that of the cell or the block around: white letters would not be seen without it.
function typeOf(one: Element, name: string, root: Element): string {
  const value = getComputedStyle(one).getPropertyValue(name);
  const goesOn = name === "background-color" && value === "rgba(0, 0, 0, 0)" && one !== root;
  return goesOn ? typeOf(one.parentElement!, name, root) : value;
}

// Lines that look otherwise than the user's own stay so, wherever they go.
function withType(piece: DocumentFragment, around: Element, root: Element): void {
  const names = typeNames.filter(name => typeOf(around, name, root) !== typeOf(root, name, root));
  if (!names.length) return;
  const type = el("div", null, ...piece.childNodes);
  for (const name of names) type.style.setProperty(name, typeOf(around, name, root));
  piece.append(type);
}

// With the formats around it, and a part of a table or a list as one.
export function copyOf({ root }: Editor, range: Range): DocumentFragment {
  const piece = range.cloneContents();
  let around = elementAt(range.commonAncestorContainer);
  for (; isInLine(around) || around.matches("tr, tbody, thead, tfoot, table, ul, ol"); around = around.parentElement!) {
    const copy = around.cloneNode(false) as Element;
    copy.append(piece);
    piece.append(copy);
  }
  flatten(piece);
  const isWholeLine = [true, false].every(start => atEdge(around, range, start));
  if (isWholeLine || piece.querySelector("br, div, p, li")) withType(piece, around, root);
  return piece;
}

export function handleCopies(editor: Editor): void {
  const { root, squire } = editor;
  const clean = (text: string) => text.replaceAll("\u200b", "");
  for (const kind of ["copy", "cut"] as const) {
    squire.removeEventListener(kind);
    root.addEventListener(kind, event => {
      const { clipboardData } = event;
      const range = squire.getSelection();
      event.preventDefault();
      const text = clean(getSelection()!.toString()).replaceAll("\u00a0", " ");
      const piece = copyOf(editor, range);
      // Of nothing the clipboard keeps what it has, also of the mark of a format.
      if (range.collapsed || !clipboardData || (!text && isEmpty(piece))) return;
      if (piece.firstElementChild) clipboardData.setData("text/html", clean(el("div", null, piece).innerHTML));
      clipboardData.setData("text/plain", text);
      if (kind === "cut") editor.change(() => removeSelected(editor));
    });
  }
}
