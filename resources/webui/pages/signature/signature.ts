// The editor of a signature.
import { data, expose, onLeave, ready, tell } from "../../common/bridge";
import { byId } from "../../common/dom";
import { Editor, textOf } from "../../common/editor/editor";
import { lettersOf, line } from "../../common/editor/lines";
import { findMarks, makeMark, replaceWord } from "../../common/editor/marks";
import { writeAtOnce } from "../../common/editor/tabs";
import { purify } from "../../common/foreign";

const text = byId("text");
text.classList.add("writing");
const editor = new Editor(text, {
  ...data<{ fontFamily: string }>("editor"),
  onChange: () => tell("ui.setEditTextChanged"),
});
writeAtOnce(() => editor);

// In the stored text it becomes the day on which a mail is written; who writes sees a mark.
const day = "$date$";

function set(html: string): void {
  const content = purify(html);
  replaceWord(content, day, () => makeMark("date"));
  editor.quietly(() => text.replaceChildren(content.childNodes.length ? content : line()));
  editor.squire.moveCursorToEnd();
  editor.forgetHistory();
}

function handOver(accountId: number): void {
  const copy = editor.copy();
  for (const mark of findMarks(copy, "date")) mark.replaceWith(day);
  const empty = !lettersOf(copy).trim() && !copy.querySelector("img, hr, table");
  tell("ui.setSignatureContent", { accountId, signature: empty ? "" : textOf(copy) });
}

expose({
  webui: editor.webui,
  groups: {
    cmd: editor.commands,
    signature: {
      setDate: () => editor.insertInline(makeMark("date")),
      resetContent: ({ signature }: { signature: string }) => set(signature),
      getContent: handOver,
    },
  },
});
onLeave(() => handOver(0));
ready();
