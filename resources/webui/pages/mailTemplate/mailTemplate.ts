// The editor of a template; those that come with the product can only be read.
import { data, expose, onLeave, ready, tell } from "../../common/bridge";
import { byId } from "../../common/dom";
import { Editor, textOf } from "../../common/editor/editor";
import { line } from "../../common/editor/lines";
import { makeMark, markNames } from "../../common/editor/marks";
import { writeAtOnce } from "../../common/editor/tabs";
import { purify } from "../../common/foreign";

const fixed = "fixed" in document.documentElement.dataset;
const text = byId("text");
text.classList.add("writing");
const editor = new Editor(text, {
  ...data<{ fontFamily: string }>("editor"),
  onChange: () => tell("ui.setEditTextChanged"),
});
writeAtOnce(() => editor);
const unlessFixed =
  <T extends unknown[]>(act: (...values: T) => void) =>
  (...values: T) => {
    if (!fixed) act(...values);
  };

if (fixed)
  editor.quietly(() => {
    text.contentEditable = "false";
  });

const handOver = () => tell("ui.saveMailTemplateContent", { content: textOf(editor.copy()) });

expose({
  webui: {
    alignContent: unlessFixed(editor.webui.alignContent),
    insertTable: unlessFixed(editor.webui.insertTable),
    useSpellCheck: on => editor.webui.useSpellCheck(on),
    initMailTemplate: ({ htmlContent }: { htmlContent: string }) => {
      const content = purify(htmlContent);
      editor.quietly(() => {
        text.replaceChildren(content.childNodes.length ? content : line());
        editor.lock();
      });
      editor.squire.moveCursorToStart();
      editor.forgetHistory();
    },
    pasteAsPlaintext: unlessFixed(editor.webui.pasteAsPlaintext),
  },
  groups: {
    cmd: Object.fromEntries(Object.entries(editor.commands).map(([name, command]) => [name, unlessFixed(command)])),
    mailtemplate: {
      getContent: handOver,
      insertMacro: unlessFixed((number: number) => {
        const name = markNames[number];
        if (name) editor.insertInline(makeMark(name));
      }),
    },
  },
});
onLeave(handOver);
ready();
