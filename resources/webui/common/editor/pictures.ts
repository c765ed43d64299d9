// A click selects a picture, or a mention, as a whole, and every key does with it what it does with any selection. While
// one picture alone is selected, handles change its size. They stand beside the text, which holds nothing but itself.
import { el } from "../dom";
import type { Editor } from "./editor";

const smallest = 16; // pixels

// The only thing that is selected. Texts beside it may hold the ends of the selection.
function pictureOf({ startContainer, startOffset, endContainer, endOffset }: Range): HTMLImageElement | null {
  const atEnd = startContainer instanceof Text && startOffset === startContainer.length;
  const first = atEnd ? startContainer.nextSibling : startContainer.childNodes[startOffset];
  const atStart = endContainer instanceof Text && !endOffset;
  const last = atStart ? endContainer.previousSibling : endContainer.childNodes[endOffset - 1];
  return first === last && first instanceof HTMLImageElement ? first : null;
}

export function handlePictures(editor: Editor): void {
  const { root } = editor;
  let chosen: HTMLImageElement | null = null;
  const handles = el(
    "div.qx-handles",
    { hidden: true },
    ["nw", "ne", "sw", "se"].map(corner => el(`i.${corner}`)),
  );
  root.after(handles);

  const show = () => {
    const selection = getSelection()!;
    const picture = selection.rangeCount && root.isContentEditable ? pictureOf(selection.getRangeAt(0)) : null;
    chosen = picture && root.contains(picture) ? picture : null;
    handles.hidden = !chosen;
    if (!chosen) return;
    handles.classList.toggle("small", chosen.offsetWidth < 32);
    const [{ left, top, width, height }, ground] = [chosen.getBoundingClientRect(), root.getBoundingClientRect()];
    Object.assign(handles.style, {
      left: `${root.offsetLeft + left - ground.left}px`,
      top: `${root.offsetTop + top - ground.top}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
  };
  document.addEventListener("selectionchange", show);
  new ResizeObserver(show).observe(root);

  root.addEventListener("click", ({ target, shiftKey, detail }) => {
    const one = (target as Element).closest("img, [contenteditable=false]");
    if (!one?.parentElement!.isContentEditable || shiftKey || detail > 2) return;
    const range = document.createRange();
    range.selectNode(one);
    editor.squire.focus().setSelection(range);
    show();
  });

  handles.addEventListener("pointerdown", event => {
    const handle = event.target as HTMLElement;
    const picture = chosen;
    if (!picture) return;
    event.preventDefault(); // the selection stays
    handle.setPointerCapture(event.pointerId);
    const before = picture.style.cssText;
    const start = picture.offsetWidth;
    const side = handle.className.endsWith("w") ? -1 : 1;
    let width = start;
    const move = ({ clientX }: PointerEvent) => {
      width = Math.round(Math.max(smallest, start + side * (clientX - event.clientX)));
      editor.quietly(() => Object.assign(picture.style, { width: `${width}px`, height: "auto" }));
      show();
    };
    const end = () => {
      handle.removeEventListener("pointermove", move);
      if (width === start) return;
      const now = picture.style.cssText;
      editor.quietly(() => (picture.style.cssText = before));
      editor.change(() => (picture.style.cssText = now));
    };
    handle.addEventListener("pointermove", move);
    handle.addEventListener("lostpointercapture", end, { once: true });
  });
}
