import { reportPictures } from "./editor";

// Pictures with addresses of ours become attachments of this mail. They lose their size, so that the user sees them.
export function preparePasted(piece: DocumentFragment | undefined): void {
  if (!piece) return; // plain text
  const urls = new Set<string>();
  for (const picture of piece.querySelectorAll("img")) {
    const url = picture.getAttribute("src") ?? "";
    if (!url.toLowerCase().startsWith("quorvane:")) continue;
    urls.add(url);
    for (const name of ["style", "width", "height"]) picture.removeAttribute(name);
  }
  reportPictures([...urls]);
}
