// The answer to a long mail takes a while to open, first in the page that waits, then in its own. What is typed meanwhile
// goes into a field that both have, and comes into the text when that is there.
import { byId } from "../../common/dom";

const mark = "ahead "; // in the window's name, which outlives the first page
const earlier = () => (window.name.startsWith(mark) ? window.name.slice(mark.length) : "");

export function keepTyped(): void {
  const field = byId("ahead") as HTMLTextAreaElement;
  field.focus();
  field.addEventListener("input", () => (window.name = mark + field.value));
}

export function takeTyped(): string {
  const field = byId("ahead") as HTMLTextAreaElement;
  const typed = earlier() + field.value;
  if (earlier()) window.name = "";
  field.remove();
  return typed;
}
