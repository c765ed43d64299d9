// The format brush: takes the format at the caret and gives it to the next selection.
import { synonyms, type Mark } from "./commands";
import type { Editor } from "./editor";

interface Format {
  marks: Mark[];
  font: Record<string, string | undefined>;
}

export class FormatBrush {
  private format: Format | null = null;

  constructor(
    private readonly editor: Editor,
    private readonly changed: () => void,
  ) {
    const { squire } = editor;
    const use = () => {
      const range = this.format && squire.getSelection();
      if (range && !range.collapsed) this.paint();
    };
    squire.getRoot().addEventListener("pointerup", () => setTimeout(use)); // the selection stands a moment later
    squire.getRoot().addEventListener("keyup", event => {
      if (event.key === "Escape") this.put(null);
      else if (event.key === "Shift") use();
    });
  }

  get loaded(): boolean {
    return this.format !== null;
  }

  toggle(): void {
    if (this.format) return this.put(null);
    const { squire } = this.editor;
    const marks = (Object.keys(synonyms) as Mark[]).filter(mark => synonyms[mark].some(tag => squire.hasFormat(tag)));
    this.put({ marks, font: { ...squire.getFontInfo() } });
  }

  private put(format: Format | null): void {
    this.format = format;
    this.editor.quietly(() => this.editor.root.classList.toggle("brush", this.loaded));
    this.changed();
  }

  private paint(): void {
    const { marks, font } = this.format!;
    const { squire } = this.editor;
    this.put(null);
    this.editor.change(() => {
      for (const mark of Object.keys(synonyms) as Mark[]) {
        for (const tag of synonyms[mark])
          if (squire.hasFormat(tag) || !marks.includes(mark)) squire.changeFormat(null, { tag });
        if (marks.includes(mark)) squire.changeFormat({ tag: synonyms[mark][0] });
      }
      squire.setFontFace(font.fontFamily ? font.fontFamily.replace(/,\s*sans-serif$/, "") : null);
      squire.setFontSize(font.fontSize ?? null);
      squire.setTextColor(font.color ?? null);
      squire.setHighlightColor(font.backgroundColor ?? null);
    });
  }
}
