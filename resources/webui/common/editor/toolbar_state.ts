// Tells the window's tools what format the caret stands in.
import type Squire from "squire-rte";
import { tell } from "../bridge";
import { synonyms, type Mark } from "./commands";
import { elementAt } from "./lines";
import type { FormatBrush } from "./painter";

// "rgb(36, 99, 184)" to "2463b8"; "" for a transparent one.
export function hexColour(text: string): string {
  const [red, green, blue, alpha = 1] = (text.match(/[\d.]+/g) ?? []).map(Number);
  if (blue === undefined || alpha === 0) return "";
  return [red, green, blue].map(part => Math.round(part).toString(16).padStart(2, "0")).join("");
}

let last = ""; // a page may have two editors, but the tools show one state

export class ToolbarState {
  private waiting = 0;

  constructor(
    private readonly squire: Squire,
    private readonly brush: FormatBrush,
  ) {
    for (const event of ["pathChange", "cursor", "select", "input"])
      squire.addEventListener(event, () => this.update());
    this.update();
  }

  update(): void {
    this.waiting ||= setTimeout(() => {
      this.waiting = 0;
      const state = this.read();
      const text = JSON.stringify(state);
      if (text === last) return;
      last = text;
      tell("ui.setToolbarStatus", state);
    }, 30); // one for all that a key or a click does
  }

  private read(): Record<string, unknown> {
    const root = this.squire.getRoot();
    const range = this.squire.getSelection();
    const start = range.startContainer;
    const inner = start instanceof Element && !range.collapsed ? (start.childNodes[range.startOffset] ?? start) : start;
    const place = root.contains(inner) ? elementAt(inner) : root;
    const up = (test: (one: Element) => boolean) => {
      for (let one: Element | null = place; one && one !== root; one = one.parentElement) if (test(one)) return one;
      return null;
    };
    const writable = root.isContentEditable;
    const style = getComputedStyle(place);
    const decorated = (kind: string) => up(one => getComputedStyle(one).textDecorationLine.includes(kind)) !== null;
    const ground = up(one => hexColour(getComputedStyle(one).backgroundColor) !== "");
    const marked = (mark: Mark, computed: boolean) =>
      computed || up(one => synonyms[mark].includes(one.tagName)) !== null;
    const list = up(one => one.tagName === "OL" || one.tagName === "UL")?.tagName;
    const pushed = {
      bold: marked("bold", Number(style.fontWeight) >= 600),
      italic: marked("italic", style.fontStyle === "italic"),
      underline: marked("underline", decorated("underline") && !up(one => one.tagName === "A")),
      strikeThrough: marked("strikeThrough", decorated("line-through")),
      unorderlist: list === "UL",
      orderlist: list === "OL",
    };
    return {
      ...Object.fromEntries(Object.entries(pushed).filter(([, on]) => on)), // a false would keep a button pushed
      fontName: style.fontFamily
        .split(",")[0]
        .trim()
        .replace(/^["']|["']$/g, ""),
      fontSize: `${Math.round(parseFloat(style.fontSize))}px`,
      foreColor: hexColour(style.color),
      backColor: ground ? hexColour(getComputedStyle(ground).backgroundColor) : "ffffff",
      hyperLink: up(one => one.tagName === "A")?.getAttribute("href") ?? "",
      enableFormatPainter: this.brush.loaded,
      enableTable: writable && !up(one => one.tagName === "TABLE"),
      enableIndent: writable,
      enableUnIndent: writable,
      enableOrderList: writable,
      enableUnOrderList: writable,
      enableInsertLink: writable,
      enableInsertImage: writable,
      enableInsertFace: writable,
      enableScreenShot: writable,
      enableAllTool: writable,
    };
  }
}
