/*
 * Mounts the sample form straight into the page body, inside a local game.
 */
import { createRoot } from "react-dom/client";
import "../../kit/base.css";
import { LocalGame } from "../../state/testing/local-game.tsx";
import { FormShow } from "./form-show.tsx";

createRoot(document.body).render(
  <LocalGame design={{}}>
    <FormShow />
  </LocalGame>,
);
