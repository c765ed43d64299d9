// The font tells by its neighbours how wide a quotation mark is, and sees none in bold or slanted text. What begins a
// quotation of such Western letters is drawn by itself, and so is narrow: here as in a mail that is read.
import { el } from "../dom";
import type { Editor } from "./editor";
import { lettersOf, lineAt } from "./lines";

// The one before the word that the caret is in, or that is selected.
export function separateQuote(editor: Editor): void {
  const { root, squire } = editor;
  const { startContainer: place, startOffset, collapsed } = squire.getSelection();
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT, node =>
    lettersOf(node) ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP,
  );
  texts.currentNode = place.childNodes[startOffset] ?? place;
  const isBefore = place instanceof Text && !collapsed && startOffset === place.length;
  if (isBefore || !(texts.currentNode instanceof Text)) texts.nextNode();
  const word = texts.currentNode;
  const text = texts.previousNode();
  if (!(word instanceof Text) || !(text instanceof Text) || text.parentElement === word.parentElement) return;
  if (!/^\w/.test(lettersOf(word)) || !/.[“‘]$/.test(text.data) || lineAt(root, text) !== lineAt(root, word)) return;
  editor.quietly(() => {
    const quote = text.splitText(text.length - 1);
    const alone = el("span", { style: "font-kerning:none" });
    quote.replaceWith(alone);
    alone.append(quote);
  });
}
