// What is copied, on its way out of the text. Squire's own plain form lacks blanks between two formats, and has the
// marks with which it holds a format open.
export function handleCopies(root: HTMLElement): void {
  const clean = (text: string) => text.replaceAll("\u200b", "");
  let selected = "";
  for (const kind of ["copy", "cut"] as const) {
    root.addEventListener(kind, () => (selected = getSelection()!.toString()), true); // a cut takes it away
    root.addEventListener(kind, ({ clipboardData }) => {
      const html = clipboardData?.getData("text/html");
      if (html) clipboardData!.setData("text/html", clean(html));
      if (selected) clipboardData?.setData("text/plain", clean(selected).replaceAll("\u00a0", " "));
    });
  }
}
