// The Tab key indents, as in every editor. Shift+Tab leads out of a text that is not indented, Ctrl+Tab out of any.
import type { Editor } from "./editor";
import { atEdge, lineAt } from "./lines";

const blank = "\u00A0".repeat(4);

export function handleTabs(editor: Editor): void {
  editor.root.addEventListener(
    "keydown",
    event => {
      if (event.key !== "Tab" || event.ctrlKey || event.altKey || event.metaKey || event.isComposing) return;
      const range = editor.squire.getSelection();
      const line = lineAt(editor.root, range.startContainer);
      if (event.shiftKey) {
        if (!line.closest("li") && !parseFloat(line.style.marginLeft)) return;
        editor.commands.outdent();
      } else if (range.collapsed && !atEdge(line, range, true)) {
        editor.insertText(blank);
      } else {
        editor.commands.indent();
      }
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}

// In HTML a tab is no more than a blank: code would lose its shape, and a table its columns. And a blank at the start is
// nothing: a word would join the one before it.
export function handlePastedTabs({ squire }: Editor): void {
  const insert = squire.insertPlainText;
  squire.insertPlainText = (text, isPaste) =>
    insert.call(squire, text.replaceAll("\t", blank).replace(/^ /gm, "\u00A0"), isPaste);
}

// The engine gives the keys to a page, and to nothing in it.
export function writeAtOnce(editor: () => Editor): void {
  addEventListener("focus", () => {
    if (document.activeElement === document.body) editor().squire.focus();
  });
}
