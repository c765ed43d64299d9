// An address that was typed becomes a link.
import { el } from "../dom";
import type { Editor } from "./editor";

// The one that ends at the caret. What is written next stands behind it.
export function linkAddress(editor: Editor): void {
  const { squire } = editor;
  const { startContainer: text, startOffset: end } = squire.getSelection();
  if (!(text instanceof Text) || text.parentElement!.closest("a, pre")) return;
  const start = text.data.slice(0, end).search(/\S*$/);
  const match = squire.linkRegExp.exec(text.data.slice(start, end));
  if (!match) return;
  const address = text.splitText(start + match.index);
  const rest = address.splitText(match[0].length);
  const url = match[1] ? (/^(?:ht|f)tps?:/i.test(match[1]) ? match[1] : `http://${match[1]}`) : `mailto:${match[0]}`;
  const link = el("a", { href: url, target: "_blank" });
  address.replaceWith(link);
  link.append(address);
  editor.setCaret(rest, end - start - match.index - match[0].length);
}
