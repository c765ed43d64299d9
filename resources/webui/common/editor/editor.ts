// The rich-text editor of the compose, signature and template pages. Three work on the same text:
// - The engine writes: letters, compositions, Return, Delete and Backspace, as on every web page (keys.ts).
// - Squire gives formats, makes lists, cleans what is pasted, and keeps the states that undo leads back to. It gets no
//   key that breaks a line or takes text away. It would look for the line around the caret, and in a mail of others
//   there may be none: their text stands between line ends, in cells, beside pictures.
// - This folder does what is different in a mail: where a piece goes that is pasted (insert.ts), tables, pictures and
//   mentions as wholes, the signature.
// Whatever of this changes the text does so within change() or quietly(), so that there is one undo for all.
import Squire from "squire-rte";
import { changeChosenLines } from "./blocks";
import { makeCommands, type Commands } from "./commands";
import { handleCopies } from "./copy";
import { handleDrags } from "./drag";
import { holdLinesOpen, keepFormats } from "./formats";
import { handleInsertions } from "./insert";
import { handleBeginningsOfLists, handleKeys, removeSelected } from "./keys";
import { edgeOfLine, elementAt, endOffset, isInLine, line } from "./lines";
import { FormatBrush } from "./painter";
import { preparePasted, readPasted, takeOutOfQuotation } from "./paste";
import { handlePictures } from "./pictures";
import { handlePastedTabs, handleTabs } from "./tabs";
import { handleTableKeys, insertTable } from "./table";
import { separateQuote } from "./quotes";
import { ToolbarState } from "./toolbar_state";
import { keepStates } from "./undo";

export interface EditorOptions {
  fontFamily: string;
  fontSize?: string;
  onChange?: () => void; // by the user, once for each change
  isMail?: boolean; // pasted pictures become its files, and it may have a signature
}

// Of the letters' size. It leaves with the mail.
export const lineHeight = "1.75";

// Receivers may lack the font. Behind it stand one that every system has, and one that looks like ours.
export const withFallback = (font: string) => `${JSON.stringify(font)}, Arial, sans-serif`;

function makeSquire(root: HTMLElement): Squire {
  const squire = new Squire(root, {
    sanitizeToDOMFragment: html => readPasted(html),
    tagAttributes: { a: { target: "_blank" } },
    didError: error => console.error(error),
  });
  // Chinese goes on behind an address without a blank; letters with accents belong to it.
  squire.linkRegExp = new RegExp(squire.linkRegExp.source.replaceAll("[^\\s", "[^\\s\\u2000-\\uffff"), "i");
  // Those of a page would lead to the text's ends; Return is the engine's (keys.ts).
  for (const key of ["PageUp", "PageDown", "Enter", "Shift-Enter"]) squire.setKeyHandler(key, null);
  squire._imageResizer.destroy(); // pictures.ts has its own
  return squire;
}

const insideMark = ".qx-macro, .qx-at, .qx-lost";

export class Editor {
  readonly squire: Squire;
  readonly commands: Commands;
  readonly brush: FormatBrush;
  private readonly toolbar: ToolbarState;
  readonly isMail: boolean;
  private readonly onChange: () => void;
  private quiet = false;
  changes = false; // the text is no longer what the last state says
  pastes = false; // what is being inserted comes from elsewhere

  constructor(
    readonly root: HTMLElement,
    options: EditorOptions,
  ) {
    root.style.fontFamily = withFallback(options.fontFamily);
    root.style.fontSize = options.fontSize || "14px";
    root.style.lineHeight = lineHeight;
    root.style.color = getComputedStyle(root).color; // the engine writes it into joined lines, name and all
    this.onChange = options.onChange ?? (() => {});
    this.isMail = options.isMail ?? false;
    // Keys can come before the page hears that it has the focus. Squire would not know where they have led the caret.
    for (const kind of ["keydown", "beforeinput"])
      root.addEventListener(kind, () => (this.squire._isFocused = true), true);
    this.endStepsWhereTheCaretLeaves(); // before anybody else takes the key
    handleTableKeys(this); // before Squire listens
    handleTabs(this);
    handleKeys(this);
    handleDrags(this);
    this.squire = makeSquire(root);
    handleBeginningsOfLists(this);
    keepStates(this);
    keepFormats(this);
    handlePastedTabs(this);
    changeChosenLines(this);
    handlePictures(this);
    handleCopies(this);
    this.brush = new FormatBrush(this, () => this.toolbar.update());
    this.toolbar = new ToolbarState(this.squire, this.brush);
    this.commands = makeCommands(this);
    this.squire.addEventListener("willPaste", event => {
      if (!this.pastes) return;
      const piece: DocumentFragment | undefined = (event as CustomEvent).detail.fragment; // none: plain text
      if (piece) {
        takeOutOfQuotation(piece);
        preparePasted(piece, this);
        this.lock(piece); // cleaned, a mark would take in what is typed behind it
      }
      setTimeout(() => {
        this.endStep();
        this.showCaret();
      });
    });
    handleInsertions(this);
    root.addEventListener("compositionend", () => this.keepLine());
    root.addEventListener("input", event => {
      const { isComposing, data } = event as InputEvent;
      if (isComposing) return;
      this.keepLine();
      if (data) separateQuote(this);
    });
    this.squire.addEventListener("input", () => this.onChange());
    root.addEventListener("click", event => {
      if ((event.target as Element).closest("a")) event.preventDefault();
    });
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
      this.squire._docWasChanged(); // it remembers what a line is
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
    if (this.changes) return apply(); // a part of another one
    this.quietly(() => {
      this.squire.saveUndoState();
      this.changes = true;
      try {
        apply();
      } finally {
        this.changes = this.squire._isInUndoState = false;
      }
      this.squire.saveUndoState();
    });
    this.onChange();
    this.toolbar.update();
  }

  // What is written next is undone without what was done last.
  endStep(): void {
    this.quietly(() => this.squire.saveUndoState());
  }

  // What was done quietly belongs to the state that was saved before it.
  completeState(): void {
    if (this.squire._isInUndoState) {
      --this.squire._undoIndex;
      this.squire._isInUndoState = false;
    }
    this.endStep();
  }

  // Squire begins a new one with each blank alone, wherever the words are. In Chinese there is none between them.
  private endStepsWhereTheCaretLeaves(): void {
    let composing = false; // its letters are none yet
    let composed = false; // what was written last
    const leave = () => {
      composed = false;
      if (!composing && !this.squire._isInUndoState) this.endStep();
    };
    const compose = () => {
      leave();
      composing = true;
    };
    const endComposition = () => {
      composing = false;
      composed = true;
    };
    this.root.addEventListener("compositionstart", compose, true);
    this.root.addEventListener("compositionend", endComposition, true);
    this.root.addEventListener("beforeinput", () => composed && leave(), true);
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
    if (this.squire._isInUndoState) this.completeState();
    this.onChange();
  }

  // All of the text goes, with whatever it stood in.
  empty(): void {
    this.root.replaceChildren(line());
    this.setCaret(this.root.firstChild!);
  }

  // Where the engine finds no line, such as beside a table or once it has taken all away, text would stand in none.
  keepLine(): void {
    const { root } = this;
    if (!root.firstChild) return this.quietly(() => this.empty());
    const { startContainer, startOffset } = this.squire.getSelection();
    const beside = [root.childNodes[startOffset], root.childNodes[startOffset - 1]];
    let place = startContainer === root ? beside.find(one => one && isInLine(one)) : startContainer;
    while (place && place.parentNode !== root && isInLine(place)) place = place.parentNode!; // out of its formats
    if (!place || place === root || !isInLine(place)) return;
    this.quietly(() => {
      const row = line();
      const [first, last] = [edgeOfLine(place, "previousSibling"), edgeOfLine(place, "nextSibling")];
      first.before(row);
      const piece = document.createRange();
      piece.setStartBefore(first);
      piece.setEndAfter(last);
      row.replaceChildren(piece.extractContents());
      if (startContainer === root) this.setCaret(row, place === beside[0] ? 0 : endOffset(row));
      else this.setCaret(startContainer, startOffset);
    });
  }

  showCaret(): void {
    const range = this.squire.getSelection();
    const caret = range.getClientRects()[0] ?? elementAt(range.startContainer).getBoundingClientRect();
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

  // Within a mention, which cannot be edited, everything typed would be lost.
  leaveMark(): void {
    const range = this.squire.getSelection();
    const { startContainer: node, startOffset } = range;
    const mark = elementAt(node).closest("[contenteditable=false]");
    if (!range.collapsed || !mark || mark === this.root || !this.root.contains(mark)) return;
    if (startOffset) range.setStartAfter(mark);
    else range.setStartBefore(mark);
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
      if (width >= naturalWidth || style.width || picture.hasAttribute("width") || picture.closest(".qx-original"))
        continue;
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
    for (const name of ["contenteditable", "spellcheck"]) {
      for (const marked of copy.querySelectorAll(`[${name}]`)) marked.removeAttribute(name);
    }
    holdLinesOpen(copy);
    return copy;
  }

  insertText(text: string): void {
    this.squire.insertPlainText(text.replaceAll("\r\n", "\n"), false);
  }

  insertInline(element: HTMLElement): void {
    this.change(() => {
      removeSelected(this);
      this.leaveMark();
      this.squire.insertElement(element);
    });
  }

  // The functions that all three pages offer below "webui".
  readonly webui = {
    alignContent: ({ align }: { align: string }) => void this.squire.setTextAlignment(align),
    insertTable: ({ row, col }: { row: number; col: number }) => insertTable(this, row, col),
    pasteAsPlaintext: ({ content }: { content: string }) => this.insertText(content),
    useSpellCheck: (on: unknown) =>
      this.quietly(() => {
        this.root.spellcheck = on === true;
      }),
  };
}

export const textOf = (root: HTMLElement) => root.innerHTML.replaceAll("\u200B", "");
