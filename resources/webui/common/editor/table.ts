// Tables: every cell holds lines, so that the editor never takes a cell for one.
import { askJson } from "../bridge";
import { el } from "../dom";
import type { Editor } from "./editor";
import { insertPiece } from "./insert";
import { removeSelected } from "./keys";
import { elementAt, isEmpty, line } from "./lines";

const border = "1px solid #C5CECE";

export function insertTable(editor: Editor, rows: number, columns: number): void {
  const count = (value: number, most: number) => Math.min(Math.max(Math.trunc(value) || 1, 1), most);
  const cell = () => el("td", { style: `border:${border};padding:4px 8px;vertical-align:top;min-width:24px` }, line());
  const table = el(
    "table",
    { style: `border-collapse:collapse;width:100%;table-layout:fixed;margin:6px 0` },
    el(
      "tbody",
      null,
      Array.from({ length: count(rows, 100) }, () => el("tr", null, Array.from({ length: count(columns, 40) }, cell))),
    ),
  );
  editor.change(() => {
    removeSelected(editor);
    const piece = document.createDocumentFragment();
    piece.append(table, line()); // to write on behind it
    insertPiece(editor, piece);
    enter(editor, table.rows[0].cells[0]);
  });
}

function enter(editor: Editor, cell: Element): void {
  editor.setCaret(cell.querySelector("div") ?? cell);
  cell.scrollIntoView({ block: "nearest" });
}

export function cellOf(editor: Editor, node: Node): HTMLTableCellElement | null {
  const cell = elementAt(node).closest<HTMLTableCellElement>("td, th");
  return cell && editor.root.contains(cell) ? cell : null;
}

// The cells of one table that the selection touches; none when it stays within one.
export function selectedCells(editor: Editor, range: Range): HTMLTableCellElement[] {
  const around = range.commonAncestorContainer;
  const table = elementAt(around).closest("table");
  if (!table || !editor.root.contains(table) || cellOf(editor, around)?.closest("table") === table) return [];
  const cells = [...table.rows].flatMap(row => [...row.cells]).filter(cell => range.intersectsNode(cell));
  return cells.length > 1 ? cells : [];
}

export function contentsOf(cell: Element): Range {
  const range = document.createRange();
  range.selectNodeContents(cell);
  return range;
}

// The selected text goes, the cells stay.
export function clearCells(editor: Editor, cells: HTMLTableCellElement[]): void {
  const { startContainer, startOffset, endContainer, endOffset } = editor.squire.getSelection();
  for (const cell of cells) {
    const piece = contentsOf(cell);
    if (cell.contains(startContainer)) piece.setStart(startContainer, startOffset);
    if (cell.contains(endContainer)) piece.setEnd(endContainer, endOffset);
    piece.deleteContents();
    if (isEmpty(cell)) cell.replaceChildren(line());
  }
  const [first] = cells;
  if (isEmpty(first)) editor.setCaret(first.firstChild!); // the new line
  else editor.setCaret(startContainer, startOffset);
}

async function removeCells(editor: Editor, cells: HTMLTableCellElement[]): Promise<void> {
  const { type } = await askJson<{ type: number }>("ui.writeMailEvent", { showDeleteTableWindow: {} }).catch(() => ({
    type: undefined,
  }));
  const table = cells[0].closest("table");
  if (type === undefined || !table?.isConnected) return;
  const columns = new Set(cells.map(cell => cell.cellIndex));
  const rows = new Set(cells.map(cell => cell.parentElement as HTMLTableRowElement));
  editor.change(() => {
    for (const row of [...table.rows]) {
      if (type === 0) {
        if (rows.has(row)) row.remove();
      } else {
        for (const cell of [...row.cells].filter(one => columns.has(one.cellIndex))) cell.remove();
        if (!row.cells.length) row.remove();
      }
    }
    const next = table.rows[0]?.cells[0];
    if (next) return enter(editor, next);
    const empty = line();
    table.replaceWith(empty);
    editor.setCaret(empty);
  });
}

// The engine goes on with the cell that is next in the text: a table's lines are the columns' here, and behind the last
// one stands what follows the table.
function moveByLine(editor: Editor, cell: HTMLTableCellElement, down: boolean): void {
  const { squire } = editor;
  const caret = squire.getSelection();
  const x = (caret.getClientRects()[0] ?? elementAt(caret.startContainer).getBoundingClientRect()).left;
  const selection = getSelection()!;
  const step = () => selection.modify("move", down ? "forward" : "backward", "line");
  step();
  if (cell.contains(selection.anchorNode)) return; // perhaps in a table within it
  const { rows } = cell.closest("table")!;
  const next = rows[(cell.parentElement as HTMLTableRowElement).rowIndex + (down ? 1 : -1)];
  const target = [...(next?.cells ?? [])].find(one => one.getBoundingClientRect().right > x);
  const place = contentsOf(target ?? [...(down ? rows[rows.length - 1] : rows[0]).cells].at(down ? -1 : 0)!);
  const line = [...place.getClientRects()].at(down ? 0 : -1);
  const there = target && line && document.caretRangeFromPoint(x, (line.top + line.bottom) / 2);
  if (there && target.contains(there.startContainer)) return void squire.setSelection(there);
  place.collapse(!!target === down);
  squire.setSelection(place);
  if (!target) step();
}

// Whole cells ask whether their row or column goes; the Tab key leads from cell to cell.
export function handleTableKeys(editor: Editor): void {
  editor.root.addEventListener(
    "keydown",
    event => {
      const range = editor.squire.getSelection();
      const take = () => {
        event.preventDefault();
        event.stopImmediatePropagation();
      };
      if (event.key === "Delete" || event.key === "Backspace") {
        const cells = range.collapsed ? [] : selectedCells(editor, range);
        if (!cells.length) return;
        take();
        void removeCells(editor, cells);
      } else if (/^Arrow(?:Up|Down)$/.test(event.key) && !event.shiftKey && !event.ctrlKey && !event.altKey) {
        const cell = range.collapsed && !event.isComposing ? cellOf(editor, range.startContainer) : null;
        if (!cell) return;
        event.preventDefault();
        moveByLine(editor, cell, event.key === "ArrowDown");
        editor.showCaret();
      } else if (event.key === "Tab" && !event.ctrlKey && !event.altKey) {
        const cell = cellOf(editor, range.startContainer);
        const table = cell?.closest("table");
        if (!cell || !table) return;
        const cells = [...table.rows].flatMap(row => [...row.cells]);
        const isQuoted = table.closest(".qx-original") !== null;
        if (isQuoted && cells.length === 1) return; // it only lays out the text, in which one writes between the lines
        take();
        const next = cells[cells.indexOf(cell) + (event.shiftKey ? -1 : 1)];
        if (next) return enter(editor, next);
        if (event.shiftKey || isQuoted) return;
        const row = cell.parentElement as HTMLTableRowElement;
        editor.change(() => {
          const copy = row.cloneNode(true) as HTMLTableRowElement;
          for (const one of copy.cells) one.replaceChildren(line());
          row.after(copy);
          enter(editor, copy.cells[0]);
        });
      }
    },
    true,
  );
}
