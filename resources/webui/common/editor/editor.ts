// The rich-text editor of the compose, signature and template pages: Squire on an element of the page.
import Squire from "squire-rte";
import { el } from "../dom";
import { makeCommands, type Commands } from "./commands";
import { handleCopies } from "./copy";
import { FormatBrush } from "./painter";
import { preparePasted, readPasted } from "./paste";
import { handlePastedTabs, handleTabs } from "./tabs";
import { handleTableKeys, insertTable, keepTablesWhole } from "./table";
import { ToolbarState } from "./toolbar_state";

export interface EditorOptions {
  fontFamily: string;
  fontSize?: string;
  onChange?: () => void; // by the user, once for each change
  takesPictures?: boolean; // native code makes files of pasted ones
}

// Of the letters' size. It leaves with the mail.
export const lineHeight = "1.75";

// Receivers may lack the font. Behind it stand one that every system has, and one that looks like ours.
export const withFallback = (font: string) => `${JSON.stringify(font)}, Arial, sans-serif`;

const insideMark = ".qx-macro, .qx-at, .qx-lost";
const formatTags = /^(?:B|STRONG|I|EM|U|INS|S|STRIKE|DEL|SUB|SUP|SPAN|FONT)$/;

export class Editor {
  readonly squire: Squire;
  readonly commands: Commands;
  readonly brush: FormatBrush;
  private readonly toolbar: ToolbarState;
  readonly takesPictures: boolean;
  private readonly onChange: () => void;
  private quiet = false;

  constructor(
    readonly root: HTMLElement,
    options: EditorOptions,
  ) {
    root.style.fontFamily = withFallback(options.fontFamily);
    root.style.fontSize = options.fontSize || "14px";
    root.style.lineHeight = lineHeight;
    this.onChange = options.onChange ?? (() => {});
    this.takesPictures = options.takesPictures ?? false;
    this.endStepsWhereTheCaretLeaves(); // before anybody else takes the key
    handleTableKeys(this); // before Squire listens
    handleTabs(this);
    handleCopies(root);
    this.squire = new Squire(root, {
      sanitizeToDOMFragment: html => readPasted(html),
      tagAttributes: { a: { target: "_blank" } },
      undo: { documentSizeThreshold: 50000, undoLimit: 20 }, // it keeps the whole text for each step
      didError: error => console.error(error),
    });
    this.squire._setRawHTML = html => this.undoTo(html);
    // Chinese goes on behind an address without a blank; letters with accents belong to it.
    this.squire.linkRegExp = new RegExp(this.squire.linkRegExp.source.replaceAll("[^\\s", "[^\\s\\u2000-\\uffff"), "i");
    handlePastedTabs(this);
    for (const key of ["PageUp", "PageDown"]) this.squire.setKeyHandler(key, null); // which lead to the text's ends
    this.keepSwitchedOff();
    keepTablesWhole(this);
    // Keys can come before the page hears that it has the focus. Squire would not know where they have led the caret.
    root.addEventListener("beforeinput", () => (this.squire._isFocused = true), true);
    // A click on a picture is no change: only dragging its handles is one.
    const resizer = this.squire._imageResizer as unknown as Record<string, (...values: unknown[]) => void>;
    for (const name of ["_selectImage", "_deselectImage"]) {
      const act = resizer[name].bind(resizer);
      resizer[name] = (...values) => this.quietly(() => act(...values));
    }
    this.brush = new FormatBrush(this.squire, () => this.toolbar.update());
    this.toolbar = new ToolbarState(this.squire, this.brush);
    this.commands = makeCommands(this);
    let moves = false; // what is dropped comes from this text
    root.addEventListener("dragstart", () => (moves = true));
    root.addEventListener("dragend", () => (moves = false));
    this.squire.addEventListener("willPaste", event => {
      if (!moves) preparePasted((event as CustomEvent).detail.fragment, this);
      setTimeout(() => {
        this.endStep();
        this.showCaret();
      });
    });
    // With all of the text the engine takes its line away, and what is written next would stand in none.
    root.addEventListener("compositionend", () => {
      if (root.childNodes.length > 1 || root.firstElementChild?.matches(":not(br)") || root.textContent) return;
      this.undoTo("");
      this.squire.moveCursorToStart();
    });
    this.squire.addEventListener("input", () => this.onChange());
    root.addEventListener("click", event => {
      if ((event.target as Element).closest("a")) event.preventDefault();
    });
  }

  // Squire's own goes through every line, which takes seconds in a long text.
  private undoTo(html: string): Squire {
    this.root.innerHTML = html;
    if (!this.root.firstChild) this.root.append(line());
    for (const empty of this.root.querySelectorAll("div:empty, p:empty, li:empty")) empty.append(el("br"));
    this.squire._ignoreChange = true;
    return this.squire;
  }

  // A new line begins as the text before the caret is, also where its format was switched off at the end.
  private keepSwitchedOff(): void {
    const { squire } = this;
    const split = squire.splitBlock;
    const formats = () => {
      const found: Element[] = [];
      let one = squire.getSelection().startContainer as Node | null;
      for (; one && !(one instanceof Element && !formatTags.test(one.nodeName)); one = one.parentNode)
        if (one instanceof Element) found.push(one);
      return found;
    };
    const isLike = (a: Element) => (b: Element) => a.nodeName === b.nodeName && a.className === b.className;
    squire.splitBlock = (breakOnly, range) => {
      const before = formats();
      split.call(squire, breakOnly, range);
      // Not as a change of its own: that would take the place of the state before the new line.
      let caret = squire.getSelection();
      for (const { nodeName, className } of formats().filter(one => !before.some(isLike(one))))
        caret = squire._removeFormat(nodeName, className ? { class: className } : {}, caret);
      squire.setSelection(caret)._updatePath(caret, true);
      return squire;
    };
  }

  // Changes that are not the user's. They cannot be undone singly.
  quietly(change: () => void): void {
    if (this.quiet) return change(); // the inner one would end the outer
    let failure: unknown;
    this.quiet = true;
    this.squire.modifyDocument(() => {
      try {
        change();
      } catch (error) {
        // Squire would stay deaf to all later changes
        failure = error;
      }
    });
    this.quiet = false;
    if (failure) throw failure;
  }

  // What stands here now is where undoing ends.
  forgetHistory(): void {
    const squire = this.squire;
    this.quietly(() => {
      squire._undoIndex = -1;
      squire._undoStack.length = squire._undoStackLength = 0;
      squire._isInUndoState = false;
      squire.saveUndoState();
    });
  }

  // One change, and one step to undo.
  change(apply: () => void): void {
    this.quietly(() => {
      this.squire.saveUndoState();
      apply();
      this.squire._isInUndoState = false;
    });
    this.onChange();
    this.toolbar.update();
  }

  // What is written next is undone without what was done last.
  private endStep(): void {
    this.quietly(() => this.squire.saveUndoState());
  }

  // Squire begins a new one with each word alone, wherever the words are.
  private endStepsWhereTheCaretLeaves(): void {
    let composing = false; // a change of the text would end that
    const leave = () => {
      if (!composing && !this.squire._isInUndoState) this.endStep();
    };
    this.root.addEventListener("compositionstart", () => (composing = true), true);
    this.root.addEventListener("compositionend", () => (composing = false), true);
    this.root.addEventListener("pointerdown", leave, true);
    this.root.addEventListener(
      "keydown",
      ({ key }) => {
        if (/^(Arrow|Page|Home|End|Tab)/.test(key)) leave();
      },
      true,
    );
  }

  // What of a change comes later, such as a picture that had to be fetched.
  finishChange(apply: () => void): void {
    this.quietly(apply);
    this.onChange();
  }

  private showCaret(): void {
    const range = this.squire.getSelection();
    const { startContainer: node } = range;
    const element = node instanceof Element ? node : node.parentElement!;
    const caret = range.getClientRects()[0] ?? element.getBoundingClientRect();
    let view: Element | null = this.root.parentElement;
    while (view && view.scrollHeight <= view.clientHeight) view = view.parentElement;
    if (!view) return;
    const { top, bottom } = view.getBoundingClientRect();
    if (caret.bottom > bottom) view.scrollTop += caret.bottom - bottom + 24;
    else if (caret.top < top) view.scrollTop -= top - caret.top + 24;
  }

  lock(marks: ParentNode = this.root): void {
    for (const mark of marks.querySelectorAll<HTMLElement>(insideMark)) mark.contentEditable = "false";
    for (const head of marks.querySelectorAll<HTMLElement>(".qx-head")) head.spellcheck = false; // names and addresses
  }

  setCaret(node: Node, offset = 0): void {
    const range = document.createRange();
    range.setStart(node, offset);
    range.collapse(true);
    this.squire.setSelection(range);
  }

  // A copy without what only editing needs.
  copy(): HTMLElement {
    const copy = this.root.cloneNode(true) as HTMLElement;
    // A large picture that fits in here has this width elsewhere, too.
    const pictures = copy.querySelectorAll("img");
    for (const [i, picture] of this.root.querySelectorAll("img").entries()) {
      const { width, naturalWidth, style } = picture;
      if (width >= naturalWidth || style.width || picture.hasAttribute("width") || picture.closest(".qx-original")) continue;
      pictures[i].width = width;
      pictures[i].style.maxWidth = "100%";
    }
    for (const name of [
      "contenteditable",
      "spellcheck",
      "style",
      "class",
      "id",
      "role",
      "aria-label",
      "aria-multiline",
    ]) {
      copy.removeAttribute(name);
    }
    copy.querySelector(".squire-image-resize-container")?.remove();
    for (const name of ["contenteditable", "spellcheck", "tabindex"]) {
      for (const marked of copy.querySelectorAll(`[${name}]`)) marked.removeAttribute(name);
    }
    return copy;
  }

  insertText(text: string): void {
    this.squire.insertPlainText(text.replaceAll("\r\n", "\n"), false);
  }

  insertInline(element: HTMLElement): void {
    this.squire.saveUndoState();
    this.squire.insertElement(element);
  }

  // The functions that all three pages offer below "webui".
  readonly webui = {
    alignContent: ({ align }: { align: string }) => void this.squire.setTextAlignment(align),
    insertTable: ({ row, col }: { row: number; col: number }) => insertTable(this, row, col),
    useSpellCheck: (on: unknown) =>
      this.quietly(() => {
        this.root.spellcheck = on === true;
      }),
  };
}

export const textOf = (root: HTMLElement) => root.innerHTML.replaceAll("\u200B", "");

// A line of the editor, or an empty one.
export const line = (...content: (Node | string)[]) => el("div", null, content.length ? content : el("br"));
