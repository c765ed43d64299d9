// window.cmd: what the window's tools do to the text.
import { el } from "../dom";
import type { Editor } from "./editor";
import { elementAt } from "./lines";

export type Commands = Record<string, (...values: any[]) => void>;

// The first is what the editor makes, the others say the same in mails.
export const synonyms = {
  bold: ["B", "STRONG"],
  italic: ["I", "EM"],
  underline: ["U", "INS"],
  strikeThrough: ["S", "STRIKE", "DEL"],
};
export type Mark = keyof typeof synonyms;

const colour = (text: string) => (/^#?[0-9a-f]{6}$/i.test(text) ? `#${text.replace("#", "")}` : null);

// The faces of the tools are named after their characters, which stand for them in plain text.
function emojiOf(name: string): string | null {
  const code = /^\d\d-u([0-9a-f]{4,5})\.(?:png|gif)$/.exec(name)?.[1];
  return code ? String.fromCodePoint(parseInt(code, 16)) : null;
}

export function makeCommands(editor: Editor): Commands {
  const { squire } = editor;
  const toggle = (mark: Mark) => () => {
    const present = synonyms[mark].filter(tag => squire.hasFormat(tag));
    if (!present.length) squire.changeFormat({ tag: synonyms[mark][0] });
    for (const tag of present) squire.changeFormat(null, { tag });
    squire.focus();
  };
  const inList = (tag: string) => squire.hasFormat(tag);
  const toggleList = (tag: string) => () => {
    if (inList(tag)) squire.removeList();
    else if (tag === "OL") squire.makeOrderedList();
    else squire.makeUnorderedList();
    squire.focus();
  };
  const shift = (steps: number) => () => {
    if (inList("UL") || inList("OL")) {
      if (steps > 0) squire.increaseListLevel();
      else squire.decreaseListLevel();
    } else {
      squire.forEachBlock(block => {
        const margin = Math.max(0, (parseFloat(block.style.marginLeft) || 0) + 2 * steps);
        block.style.marginLeft = margin ? `${margin}em` : "";
      }, true);
    }
    squire.focus();
  };
  // The link around the caret leads there from now on, or a new one is made. What is written next stands behind it.
  const link = (url: string) => {
    const { collapsed, startContainer: node } = squire.getSelection();
    const around = collapsed && elementAt(node).closest("a");
    if (around) {
      editor.change(() => {
        const showsAddress = around.getAttribute("href")?.endsWith(around.textContent!);
        around.setAttribute("href", url);
        if (showsAddress) around.textContent = url.replace(/^[a-z]+:\/*/i, "");
        editor.setCaret(around, around.childNodes.length);
      });
      return;
    }
    squire.makeLink(url);
    const made = squire.getSelection();
    made.collapse(false);
    squire.setSelection(made);
  };
  return {
    focusEditor: () => void squire.focus(),
    setBold: toggle("bold"),
    setItalic: toggle("italic"),
    setUnderline: toggle("underline"),
    strikeThrough: toggle("strikeThrough"),
    insertOrderedList: toggleList("OL"),
    insertUnorderedList: toggleList("UL"),
    indent: shift(1),
    outdent: shift(-1),
    setFontName: (name: string) => void squire.setFontFace(name ? `${JSON.stringify(name)}, Arial` : null).focus(),
    setFontSize: (size: string) => void squire.setFontSize(size || null).focus(),
    setForeColor: (value: string) => void squire.setTextColor(colour(value)).focus(),
    setBackColor: (value: string) => {
      const ground = colour(value);
      squire.setHighlightColor(ground?.toLowerCase() === "#ffffff" ? null : ground).focus();
    },
    createLink: (url: string) => {
      link(url);
      squire.focus();
    },
    insertImage: (url: string, name = "") => {
      const picture = el("img", { src: url, alt: emojiOf(name) });
      picture.addEventListener("load", () => editor.showCaret(), { once: true }); // it had no height before
      editor.insertInline(picture);
    },
    setFormatBrush: () => editor.brush.toggle(),
  };
}
