// The editor of a signature.
import { data, expose, onLeave, ready, tell } from "../../common/bridge";
import { byId } from "../../common/dom";
import { Editor, line, textOf } from "../../common/editor/editor";
import { writeAtOnce } from "../../common/editor/tabs";
import { purify } from "../../common/foreign";

const text = byId("text");
text.classList.add("writing");
const editor = new Editor(text, data<{ fontFamily: string }>("editor"));
writeAtOnce(() => editor);

function set(html: string): void {
  const content = purify(html);
  editor.quietly(() => text.replaceChildren(content.childNodes.length ? content : line()));
  editor.squire.moveCursorToEnd();
  editor.forgetHistory();
}

function handOver(accountId: number): void {
  const copy = editor.copy();
  const empty = !copy.textContent!.replaceAll("\u200B", "").trim() && !copy.querySelector("img, hr, table");
  tell("ui.setSignatureContent", { accountId, signature: empty ? "" : textOf(copy) });
}

expose({
  webui: { useSpellCheck: on => editor.webui.useSpellCheck(on) },
  groups: {
    cmd: editor.commands,
    signature: {
      setDate: () => editor.insertText("$date$"), // becomes the day on which a mail is written
      resetContent: ({ signature }: { signature: string }) => set(signature),
      getContent: handOver,
    },
  },
});
onLeave(() => handOver(0));
ready();
