import "../base.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { Tooltips } from "../overlays/tooltips.tsx";
import { Gallery } from "./gallery.tsx";

createRoot(document.getElementById("root") as HTMLElement).render(
  <StrictMode>
    <Gallery />
    <Tooltips />
  </StrictMode>,
);
