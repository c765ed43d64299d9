// Tables: every cell holds lines, so that the editor never takes a cell for one.
import type Squire from "squire-rte";
import { askJson } from "../bridge";
import { el } from "../dom";
import { line, type Editor } from "./editor";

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
  editor.squire.saveUndoState();
  editor.squire.insertElement(table);
  enter(editor, table.rows[0].cells[0]);
}

function enter(editor: Editor, cell: Element): void {
  editor.setCaret(cell.querySelector("div") ?? cell);
  cell.scrollIntoView({ block: "nearest" });
}

function cellOf(editor: Editor, node: Node): HTMLTableCellElement | null {
  const cell = (node instanceof Element ? node : node.parentElement)?.closest<HTMLTableCellElement>("td, th") ?? null;
  return cell && editor.root.contains(cell) ? cell : null;
}

// The cells of one table that the selection touches; none when it stays within one.
function selectedCells(editor: Editor, range: Range): HTMLTableCellElement[] {
  const table = (
    range.commonAncestorContainer instanceof Element
      ? range.commonAncestorContainer
      : range.commonAncestorContainer.parentElement
  )?.closest("table");
  if (
    !table ||
    !editor.root.contains(table) ||
    cellOf(editor, range.commonAncestorContainer)?.closest("table") === table
  ) {
    return [];
  }
  const cells = [...table.rows].flatMap(row => [...row.cells]).filter(cell => range.intersectsNode(cell));
  return cells.length > 1 ? cells : [];
}

function contentsOf(cell: Element): Range {
  const range = document.createRange();
  range.selectNodeContents(cell);
  return range;
}

// The selected text goes, the cells stay.
function clearCells(editor: Editor, cells: HTMLTableCellElement[]): void {
  if (!cells.length) return;
  const { startContainer, startOffset, endContainer, endOffset } = editor.squire.getSelection();
  editor.change(() => {
    for (const cell of cells) {
      const piece = contentsOf(cell);
      if (cell.contains(startContainer)) piece.setStart(startContainer, startOffset);
      if (cell.contains(endContainer)) piece.setEnd(endContainer, endOffset);
      piece.deleteContents();
      if (!cell.textContent && !cell.querySelector("img")) cell.replaceChildren(line());
    }
    if (startContainer.isConnected) editor.setCaret(startContainer, startOffset);
    else editor.setCaret(cells[0].firstChild!);
  });
}

// Cells of other programs hold mere text, which Squire would take for a line: the cell itself.
function fillWithLines(editor: Editor, cell: Element): void {
  if (cell.querySelector(":scope > :is(div, p, ul, ol, table, blockquote, pre, h1, h2, h3, h4, h5, h6)")) return;
  const { squire } = editor;
  const range = squire.getSelection();
  const { startContainer, startOffset, endContainer, endOffset } = range;
  editor.quietly(() => {
    const row = line(...cell.childNodes);
    cell.append(row);
    range.setStart(startContainer === cell ? row : startContainer, startOffset);
    range.setEnd(endContainer === cell ? row : endContainer, endOffset);
    squire.setSelection(range);
    squire._docWasChanged(); // it remembers what a line is
  });
}

// Squire takes the text apart up to its root, and joins what looks alike then: of a table two would be left, or one
// without a row. So within a cell this is the root.
export function keepTablesWhole(editor: Editor): void {
  const { squire } = editor;
  const findCell = () => cellOf(editor, squire.getSelection().commonAncestorContainer);
  const within = (cell: HTMLElement | null) =>
    cell &&
    new Proxy(squire, {
      get(_, name) {
        const value = name === "_root" ? cell : Reflect.get(squire, name);
        return typeof value === "function" ? value.bind(squire) : value;
      },
    });
  for (const name of ["insertHTML", "insertElement", "modifyBlocks", "splitBlock"] as const) {
    const act = squire[name] as (...values: unknown[]) => Squire;
    squire[name] = (...values: unknown[]) => {
      const selected = selectedCells(editor, squire.getSelection());
      if (name !== "modifyBlocks") clearCells(editor, selected);
      else if (selected.length) {
        for (const cell of selected) {
          squire.setSelection(contentsOf(cell));
          squire.modifyBlocks(...(values as Parameters<Squire["modifyBlocks"]>));
        }
        return squire;
      }
      const cell = findCell();
      const range = squire.getSelection();
      const cells = cell ? [cell] : name === "modifyBlocks" ? [...editor.root.querySelectorAll("td, th")] : [];
      for (const one of cells.filter(one => range.intersectsNode(one))) fillWithLines(editor, one);
      act.apply(within(cell) ?? squire, values);
      return squire;
    };
  }
  const fire = squire.fireEvent;
  squire.fireEvent = (type, event) => {
    const selected = type === "cut" ? selectedCells(editor, squire.getSelection()) : [];
    const removes = type === "keydown" || type === "cut";
    fire.call((removes && within(findCell())) || squire, selected.length ? "copy" : type, event);
    clearCells(editor, selected);
    return squire;
  };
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

// Is there nothing between the caret and the edge of its cell, or line?
export function atEdge(cell: Element, range: Range, start: boolean): boolean {
  const rest = document.createRange();
  rest.selectNodeContents(cell);
  if (start) rest.setEnd(range.startContainer, range.startOffset);
  else rest.setStart(range.endContainer, range.endOffset);
  const piece = rest.cloneContents();
  return (
    !piece.textContent!.replaceAll("\u200B", "") &&
    !piece.querySelector("img, hr, table") &&
    piece.querySelectorAll("div, p, li").length < 2
  );
}

// The first cell of the table that follows the line in which the caret is, when it stands at the end of that.
function cellBelow(editor: Editor, range: Range): { line: Element; cell: Element } | null {
  const { startContainer } = range;
  const start = startContainer instanceof Element ? startContainer : startContainer.parentElement;
  const line = start?.closest("div, p, li, h1, h2, h3, h4, h5, h6, pre");
  if (!line || line === editor.root || !editor.root.contains(line) || !atEdge(line, range, false)) return null;
  let last = line;
  while (!last.nextElementSibling && last.parentElement !== editor.root) last = last.parentElement!;
  const next = last.nextElementSibling;
  const cell = next instanceof HTMLTableElement ? next.rows[0]?.cells[0] : null;
  return cell ? { line, cell } : null;
}

// Squire would join a cell with its neighbour or with the line above the table, and split it.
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
        const cell = cellOf(editor, range.startContainer);
        if (cells.length) {
          take();
          void removeCells(editor, cells);
        } else if (range.collapsed && cell && atEdge(cell, range, event.key === "Backspace")) {
          take();
        } else if (range.collapsed && event.key === "Delete") {
          const below = cellBelow(editor, range);
          if (!below) return;
          take();
          const isEmpty = below.line.matches("div, p") && atEdge(below.line, range, true);
          if (isEmpty) editor.change(() => below.line.remove());
          enter(editor, below.cell);
        }
      } else if (!event.ctrlKey && !event.altKey && /^(.|Dead|Enter|Process)$/u.test(event.key)) {
        clearCells(editor, selectedCells(editor, range));
      } else if (event.key === "Tab" && !event.ctrlKey && !event.altKey) {
        const cell = cellOf(editor, range.startContainer);
        const table = cell?.closest("table");
        if (!cell || !table) return;
        take();
        const cells = [...table.rows].flatMap(row => [...row.cells]);
        const next = cells[cells.indexOf(cell) + (event.shiftKey ? -1 : 1)];
        if (next) return enter(editor, next);
        if (event.shiftKey) return;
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
