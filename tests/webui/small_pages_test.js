const editor = { data: { editor: { fontFamily: "Noto Sans CJK SC" } } };
const type = words => document.execCommand("insertText", false, words);
const mail = (mailId, more = {}) => ({
  accountId: "1",
  mailId,
  date: "2026-05-14 10:42:00",
  subject: "海报 <b>",
  from: { name: "沈青禾", mail: "q@x.example" },
  to: [{ mail: "me@x.example" }],
  ...more,
});
const body = "quorvane://webui/mailcontent/1/hostile/mail.html";

page("a signature is edited and always given back", "/pages/signature/signature.html", editor, async () => {
  signature.resetContent({ signature: '<div style="color: red">林<script>broken = 1</script></div>' });
  cmd.focusEditor();
  signature.setDate();
  signature.getContent(7);
  const [{ accountId, signature: html }] = calls("ui.setSignatureContent");
  same([accountId, html.replace("<br>", "")], [7, '<div style="color: red">林$date$</div>']);
  signature.resetContent({ signature: "" });
  signature.getContent(7);
  same(calls("ui.setSignatureContent")[1], { accountId: 7, signature: "" });
  webui("pasteAsPlaintext", { content: "<i>" });
  webui("alignContent", { align: "center" });
  webui("insertTable", { row: 1, col: 2 });
  same([document.querySelector("#text > div").style.textAlign, document.querySelectorAll("td").length], ["center", 2]);
});

page("a template keeps its marks whole", "/pages/mailTemplate/mailTemplate.html", editor, async () => {
  const html = '<div><span class="qx-macro" data-macro="receiver">收件人姓名</span>你好</div>';
  mailtemplate.webui("initMailTemplate", { htmlContent: html });
  mailtemplate.getContent();
  same(calls("ui.saveMailTemplateContent"), [{ content: html }]);
  await wait(50);
  same(calls("ui.setEditTextChanged").length, 0, "changes before the user's");
  cmd.focusEditor();
  mailtemplate.insertMacro(3);
  mailtemplate.webui("pasteAsPlaintext", { content: "<i>" });
  mailtemplate.getContent();
  await until(() => calls("ui.setEditTextChanged").length > 0);
  const { content } = calls("ui.saveMailTemplateContent")[1];
  ok(
    content.includes('<span class="qx-macro" data-macro="date">日期</span>') && content.includes("&lt;i&gt;"),
    content,
  );
});

page("what takes the place of a mark will be as bold as the words around it", "/pages/mailTemplate/mailTemplate.html", editor, () => {
  webui("initMailTemplate", { htmlContent: '<div>Dear <span class="qx-macro" data-macro="receiver">收件人姓名</span></div>' });
  const text = document.getElementById("text");
  cmd.focusEditor();
  getSelection().selectAllChildren(text);
  cmd.setBold();
  ok(text.querySelector("b > .qx-macro"), text.innerHTML);
});

page("a signature copied into a template is text of it", "/pages/mailTemplate/mailTemplate.html", editor, async () => {
  cmd.focusEditor();
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/html", '<p>See you</p><div class="qx-signature" data-given="Lin">Lin</div>');
  const text = document.getElementById("text");
  text.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  await until(() => text.textContent.includes("Lin"), "what was pasted");
  mailtemplate.getContent();
  const [{ content }] = calls("ui.saveMailTemplateContent");
  ok(!content.includes("qx-signature"), content); // or a mail's own would take its place
});

page("a template of the product stays as it is", "/pages/mailTemplate/mailTemplate_common.html", editor, async () => {
  mailtemplate.webui("initMailTemplate", { htmlContent: "<div>纪要</div>" });
  cmd.focusEditor();
  cmd.insertOrderedList();
  webui("insertTable", { row: 1, col: 1 });
  mailtemplate.insertMacro(2);
  type("x");
  mailtemplate.getContent();
  same(calls("ui.saveMailTemplateContent"), [{ content: "<div>纪要</div>" }]);
  await until(() => calls("ui.setToolbarStatus").at(-1)?.enableAllTool === false, "tools that are off");
});

page("signatures are chosen, added, and go", "/pages/multiPage/signature_list/signature_list.html", {}, async () => {
  const item = (signatureId, content, actions = ["modify", "delete"]) => ({ signatureId, content, actions });
  webui("init", {
    selectSignatureId: "1",
    signatures: [item("1", "<b>一</b><script>parent.broken = 1</script>"), item("2", "二", [])],
  });
  webui("addSignature", item("3", "三"));
  const chosen = () => [...document.querySelectorAll("input")].map(one => one.checked);
  same(chosen(), [true, false, false]);
  document.querySelectorAll("input")[2].click();
  same([chosen(), calls("selectSignature")], [[false, false, true], [{ signatureId: "3" }]]);
  for (const button of document.querySelectorAll("[title=编辑], [title=删除]")) button.click();
  same(
    [calls("modifySignature").length, calls("deleteSignature").length, document.querySelectorAll(".item").length],
    [2, 2, 3],
  );
  webui("updateSignature", item("3", "三三"));
  webui("removeSignature", { signatureId: "1", actions: [] });
  webui("selectSignature", { signatureId: "2", actions: [] });
  same([chosen(), window.broken], [[true, false], undefined]);
});

page(
  "the pile of several mails shows its last one",
  "/pages/viewer/multiviewer.html?account=1&mail=3",
  {},
  async () => {
    const ids = mailId => ({ accountId: "1", mailId });
    const reported = () =>
      calls("onWebReady")
        .filter(one => one.mailId)
        .map(one => one.mailId);
    changeTotalMailsNum(3);
    multiViewAddPages([ids("1"), ids("2"), ids("3")]);
    webui("insertViewEmail", { ...ids("3"), email: "me@x.example" });
    resetMailInfo({ ...ids("3"), mailHead: mail("3") });
    resetContentSrc(body, "1", "3", true);
    resetContentSrc(body, "1", "2", true);
    await until(() => document.querySelector("iframe")?.contentDocument?.getElementById("below"));
    ok(
      document.body.textContent.includes("收件人：我") && document.body.textContent.includes("已选中3封邮件"),
      document.body.textContent,
    );
    same(document.querySelectorAll("iframe").length, 1, "bodies");
    multiViewRemovePages([ids("3")], { accountId: 1, mailId: 2 }, 1);
    same(reported(), ["3", "2"]);
  },
);

page("a mail is printed whole, from the page itself", "/pages/viewer/print.html", {}, async () => {
  webui("showMail", {
    sessionType: 1,
    title: "",
    user: "",
    mails: [
      mail("5", { content: body, to: Array.from({ length: 40 }, (_, i) => ({ mail: `somebody${i}@x.example` })) }),
    ],
  });
  const text = document.querySelector(".text").shadowRoot;
  await until(() => text.getElementById("below"));
  resetInlineAttachment("moon@x", "quorvane://webui/mailpart/1/5/moon.png", "1", "5");
  resetMailInfo({ accountId: "1", mailId: "5", mailHead: { files: ["prices.pdf"] } });
  ok(document.querySelector(".head").textContent.includes("prices.pdf"), "a file is not named");
  // Nothing in the text covers who has sent it.
  const cover = document.createElement("div");
  cover.style.cssText = "position:fixed;inset:-2000px;z-index:2147483647;background:#fff";
  text.append(cover);
  const { x, y } = document.querySelector(".head p").getBoundingClientRect();
  ok(document.elementFromPoint(x + 2, y + 2).closest(".head"), "the head is covered");
  cover.remove();
  same(
    [
      text.getElementById("late").getAttribute("src"),
      text.querySelectorAll("script, form, [onerror], iframe").length,
      window.broken,
    ],
    ["quorvane://webui/mailpart/1/5/moon.png", 0, undefined],
  );
  ok(document.body.textContent.includes("somebody39"), "a receiver is missing");
  same(calls("onWebReady"), [{}, { accountId: "1", mailId: "5" }]);
  text.getElementById("link").click();
  same(calls("ui.webviewLinkClicked").map(one => one.text), ["https://bank.example"]);
});

page("all of a wide table is on the sheet", "/pages/viewer/print.html", {}, async () => {
  webui("showMail", { sessionType: 1, title: "", user: "", mails: [mail("5", { content: body.replace("hostile", "wide") })] });
  const { shadowRoot } = document.querySelector(".text");
  const table = await until(() => shadowRoot.querySelector("table"));
  dispatchEvent(new Event("beforeprint"));
  const sheet = document.querySelector(".sheet").getBoundingClientRect();
  const right = one => one.getBoundingClientRect().right * getComputedStyle(one).zoom; // it counts in its own pixels
  ok(right(table) <= sheet.right + 1, "the table is cut");
  ok(right(shadowRoot.querySelector("p")) <= sheet.right + 1, "the text is cut");
});

for (const [index, action] of [
  [1, "changeSkin"],
  [10, "tavikLogin"],
  [13, "createMailQun"],
]) {
  page(`guide ${index}`, `/pages/guide/guidePage.html?pageIndex=${index}`, {}, async () => {
    await click("button");
    same(calls(action), [{}]);
  });
}
