// Runs beside the web pages of QQ mail, which cannot see it. There the user switches IMAP on, and gets a code for other
// programs: the login window takes it from the page. Passwords are not read.
(() => {
  const tell = event => appHostRequest({
    request: JSON.stringify({ method: "qq.eventHandler", params: event }), onSuccess() {}, onFailure() {} });
  let email = "", told = "", line = null;

  const say = (text, colour) => {
    line ??= document.createElement("div");
    line.textContent = text;
    line.style.cssText = `position:fixed;top:0;left:0;right:0;z-index:99999;padding:10px;text-align:center;color:#fff;
                          font:14px sans-serif;background:${colour}`;
    document.body.append(line);
  };

  // Four groups of four letters, in a place that speaks of such a code.
  const look = () => {
    const texts = document.createTreeWalker(document, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode.data.trim();
      if (!/^([a-z]{4}\s?){4}$/.test(text)) continue;
      const code = text.replace(/\s/g, "");
      const around = texts.currentNode.parentElement?.closest("div, td, p, section")?.parentElement;
      if (code === told || !around?.textContent.includes("授权码")) continue;
      told = code;
      line?.remove();
      tell({ verifyAuthCode: { authCode: code, email } });
    }
  };
  new MutationObserver(look).observe(document, { childList: true, subtree: true, characterData: true });

  window.setEmailToEdit = account => {
    email = account.email;
    const field = document.querySelector("input[name=u]");
    if (field && !field.value) field.value = email;
  };
  window.openImapSwitchIfNeed = () => {
    document.querySelector("[name*=imap i]")?.scrollIntoView({ block: "center" });
    look();
  };
  window.onVerifySuccess = () => say("验证成功", "#2b7a4b");
  window.onVerifyFailed = () => say("授权码没有通过验证，请重新获取", "#c0322b");
})();
