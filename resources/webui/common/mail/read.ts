// reader: once it has gone, native code need not make the text.
export function read(url: string, reader?: Window | null): Promise<string> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest(); // fetch refuses the scheme
    request.open("GET", url);
    request.onload = () => resolve(request.responseText);
    request.onerror = () => reject(new Error("no answer"));
    request.send();
    reader?.addEventListener("pagehide", () => request.abort());
  });
}

// A picture of the mail that came later than its text.
export function replacePicture(inside: ParentNode, id: string, url: string): void {
  // As MakePlainContentId has it.
  const plain = (text: string) => {
    try {
      return decodeURIComponent(text).replace(/ /g, "");
    } catch {
      return text;
    }
  };
  const wanted = plain(id.replace(/^<|>$/g, ""));
  const link = (css: string) =>
    css.replace(/cid:([^"')\s]+)/gi, (all, written: string) => (plain(written) === wanted ? url : all));
  for (const element of inside.querySelectorAll("[style*='cid:' i]")) {
    element.setAttribute("style", link(element.getAttribute("style")!));
  }
  for (const style of inside.querySelectorAll("style")) {
    if (/cid:/i.test(style.textContent!)) style.textContent = link(style.textContent!);
  }
  for (const name of ["src", "background"]) {
    for (const element of inside.querySelectorAll(`[${name}^="cid:" i]`)) {
      if (plain(element.getAttribute(name)!.slice(4)) === wanted) element.setAttribute(name, url);
    }
  }
}
