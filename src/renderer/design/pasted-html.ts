/** What other programs put on the clipboard, in a form that the document can read. */

const BLOCK = "p, li, ul, ol, div, blockquote, pre, h1, h2, h3, h4, h5, h6";

export function readable(html: string): string {
  if (html.includes("data-pm-slice")) return html; // the document's own: it can begin in the middle of a table
  const { body } = new DOMParser().parseFromString(html, "text/html");
  listsOf(body);
  for (const cell of body.querySelectorAll("td, th")) inOneParagraph(cell);
  return body.innerHTML;
}

/** Word writes each item as a paragraph with its marker in front, and says in its style how deep it lies in which list. */
function listsOf(body: HTMLElement): void {
  let open: HTMLElement[] = [];
  for (const line of body.querySelectorAll('p[style*="mso-list:"]')) {
    const depth = Number(/mso-list:[^;]*level(\d)/.exec(line.getAttribute("style") ?? "")?.[1]);
    if (!depth) continue;
    const marker = line.querySelector('[style*="mso-list:Ignore"]');
    const kind = /^\s*\(?(\d+|[a-z]+)[.)]/i.test(marker?.textContent ?? "") ? "ol" : "ul";
    marker?.remove();
    if (line.previousElementSibling !== open[0]) open = [];
    open.length = Math.min(open.length, depth);
    if (open.length === depth && open.at(-1)?.localName !== kind) open.pop();
    while (open.length < depth) {
      const list = body.ownerDocument.createElement(kind);
      const above = open.at(-1);
      if (above) (above.lastElementChild ?? above.appendChild(body.ownerDocument.createElement("li"))).append(list);
      else line.before(list);
      open.push(list);
    }
    const item = body.ownerDocument.createElement("li");
    item.append(...line.childNodes);
    open.at(-1)?.append(item);
    line.remove();
  }
}

/** A cell holds one paragraph: its lines stay in it, with breaks between. */
function inOneParagraph(cell: Element): void {
  if (!cell.querySelector(BLOCK)) return;
  const lines = linesIn(cell).filter((line) => line.some(({ textContent }) => textContent?.trim()));
  cell.replaceChildren(
    ...lines.flatMap((line, at) => (at > 0 ? [cell.ownerDocument.createElement("br"), ...line] : line)),
  );
}

function linesIn(box: Element): ChildNode[][] {
  const lines: ChildNode[][] = [[]];
  for (const child of box.childNodes) {
    if (child instanceof Element && child.matches(BLOCK)) lines.push(...linesIn(child), []);
    else lines.at(-1)?.push(child);
  }
  return lines;
}
