// What is copied, on its way out of the text. Squire's own plain form lacks blanks between two formats, and has the
// marks with which it holds a format open. A cut is a copy, and what the Delete key does.
import type { Editor } from "./editor";
import { removeSelected } from "./keys";

export function handleCopies(editor: Editor): void {
  const { root, squire } = editor;
  const clean = (text: string) => text.replaceAll("\u200b", "");
  const fire = squire.fireEvent;
  squire.fireEvent = (type, event) => {
    if (type !== "cut" && type !== "copy") return fire.call(squire, type, event);
    // Without a selection the clipboard keeps what it has.
    return squire.getSelection().collapsed ? squire : fire.call(squire, "copy", event);
  };
  for (const kind of ["copy", "cut"] as const) {
    root.addEventListener(kind, ({ clipboardData }) => {
      const selected = getSelection()!.toString();
      const html = clipboardData?.getData("text/html");
      if (html) clipboardData!.setData("text/html", clean(html));
      if (selected) clipboardData?.setData("text/plain", clean(selected).replaceAll("\u00a0", " "));
      if (kind === "cut" && !squire.getSelection().collapsed) editor.change(() => removeSelected(editor));
    });
  }
}
