// Runs beside the provider's own scripts, which cannot see it. Tells the login window whom the user logs in, and that a
// form was sent; never a password.
(() => {
  const tell = (method, params) =>
    appHostRequest({ request: JSON.stringify({ method, params }), onSuccess() {}, onFailure() {} });
  document.addEventListener("change", ({ target }) => {
    if (target.getAttribute("name") === "loginfmt") tell("oauth.userChanged", { user: target.value });
  }, true);
  document.addEventListener("submit", ({ target }) => {
    // A field named "action" would hide the property.
    const url = new URL(target.getAttribute("action") || "", location.href);
    tell("oauth.submitted", { url: url.origin + url.pathname });
  }, true);
})();
