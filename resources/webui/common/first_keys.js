// A page has the keys before anything in it has the focus. What is typed then would be lost.
window.firstKeys = "";
addEventListener("keypress", ({ key, target, ctrlKey, altKey, metaKey }) => {
  if (target !== document.body || ctrlKey || altKey || metaKey) return;
  window.firstKeys += key === "Enter" ? "\n" : [...key].length === 1 ? key : "";
});
