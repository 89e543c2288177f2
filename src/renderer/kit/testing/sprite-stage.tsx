/*
 * Puts a `show` function on the window that draws one object's art alone on the page. What is
 * `asked` is spread last, so it can replace the project or node given before it.
 */
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import "../base.css";
import { emptyDesign } from "../../../shared/design/load.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Style } from "../../../shared/design/records/style.ts";
import { ObjectArt } from "../pictures/sprite-preview.tsx";

const root = createRoot(document.body);

/** Shows an object of a game in this style, from its first frame on. */
function show(preset: Style["preset"], node: BoardNode, asked: object): void {
  // An empty design in which nothing but the style's preset is replaced; the other style values
  // stay as `emptyDesign` gives them.
  const design = { ...emptyDesign(), style: { ...emptyDesign().style, preset } };
  flushSync(() =>
    root.render(<ObjectArt key={Math.random()} project={{ id: "light", design }} node={node} {...asked} />),
  );
}

Object.assign(window, { show });
