// How a text lies that is being written. A line is a block without others in it. In mails of others text stands between
// line ends, too: in cells, beside tables and pictures.
import { el } from "../dom";

// A line of the editor, or an empty one.
export const line = (...content: (Node | string)[]) => el("div", null, content.length ? content : el("br"));

export const elementAt = (node: Node) => (node instanceof Element ? node : node.parentElement!);

// Without the marks that hold a format open.
export const lettersOf = ({ textContent }: Node) => textContent!.replaceAll("\u200B", "");

export const isEmpty = (piece: Node & ParentNode) => !lettersOf(piece) && !piece.querySelector("img, hr, table");

// What a line holds, and no block of its own. Inputs, which mark a selection, and marks without a text are hidden.
export const isInLine = (node: Node) =>
  !(node instanceof Element) || node.matches("br, input, .qx-macro") || getComputedStyle(node).display.startsWith("inline");

// The place behind all that a line shows. Behind the end that holds it open the engine composes no letters.
export const endOffset = ({ childNodes, lastChild }: Node) => childNodes.length - (lastChild?.nodeName === "BR" ? 1 : 0);

// Where the line ends that stands in no block of its own, or where it begins.
export function edgeOfLine(node: Node, next: "previousSibling" | "nextSibling"): ChildNode {
  let edge = node;
  while (edge[next] && isInLine(edge[next]!)) edge = edge[next]!;
  return edge as ChildNode;
}

export function lineAt(root: HTMLElement, node: Node): HTMLElement {
  const line = elementAt(node).closest<HTMLElement>(
    "div, p, li, td, th, blockquote, center, address, h1, h2, h3, h4, h5, h6, pre",
  );
  return line && root.contains(line) ? line : root;
}

// A copy of what `around` holds before the selection, or behind it.
export function copyBeside(around: Node, range: Range, before: boolean): DocumentFragment {
  const rest = document.createRange();
  rest.selectNodeContents(around);
  if (before) rest.setEnd(range.startContainer, range.startOffset);
  else rest.setStart(range.endContainer, range.endOffset);
  return rest.cloneContents();
}

// Is there nothing between the caret and the edge of its line, or cell?
export function atEdge(around: Element, range: Range, start: boolean): boolean {
  const piece = copyBeside(around, range, start);
  return (
    isEmpty(piece) &&
    piece.querySelectorAll("div, p, li").length < 2 &&
    piece.querySelectorAll("br").length <= (start ? 0 : 1) // the last one only holds its line open
  );
}
