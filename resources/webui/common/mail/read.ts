export function read(url: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest(); // fetch refuses the scheme
    request.open("GET", url);
    request.onload = () => resolve(request.responseText);
    request.onerror = () => reject(new Error("no answer"));
    request.send();
  });
}

// A picture of the mail that came later than its text.
export function replacePicture(inside: ParentNode, id: string, url: string): void {
  const plain = (text: string) => {
    try {
      return decodeURIComponent(text);
    } catch {
      return text;
    }
  };
  const wanted = plain(id.replace(/^<|>$/g, ""));
  for (const name of ["src", "background"]) {
    for (const element of inside.querySelectorAll(`[${name}^="cid:" i]`)) {
      if (plain(element.getAttribute(name)!.slice(4)) === wanted) element.setAttribute(name, url);
    }
  }
}
