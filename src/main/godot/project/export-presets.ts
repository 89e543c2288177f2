import { configFile, type GodotValue, macAppName, type Section, windowsExeName } from "./values.ts";

/**
 * What an export takes along besides scenes, scripts and what was imported: the game's own data and levels. At the top of its
 * folder lie the user's notes as well.
 */
const TEXT_FILES = ["json", "txt", "csv", "md", "cfg"].map((ending) => `res://?*/*.${ending}`);

/** The maker's, in the identifiers of apps. */
export const MAKER_DOMAIN = "com.plumora";

/**
 * The text of `export_presets.cfg`: how the engine makes the web build, and programs for Windows and macOS. `texts`: what else
 * the game reads, at the top of its folder.
 */
export function exportPresets(name: string, texts: readonly string[] = []): string {
  const exe = windowsExeName(name);
  const presets: [platform: string, path: string, options: Record<string, GodotValue>][] = [
    [
      "Web",
      "build/web/index.html",
      {
        "variant/extensions_support": false,
        "variant/thread_support": false,
        "vram_texture_compression/for_desktop": true,
        "html/export_icon": true,
        "html/head_include": PREVIEW_SCRIPT,
        "html/canvas_resize_policy": 2,
        "html/focus_canvas_on_start": true,
        "progressive_web_app/enabled": false,
      },
    ],
    [
      "Windows Desktop",
      `build/windows/${exe}`,
      {
        "binary_format/embed_pck": true,
        "binary_format/architecture": "x86_64",
        "debug/export_console_wrapper": 0,
        "codesign/enable": false,
        "application/modify_resources": true,
        "application/product_name": name,
        "application/file_description": name,
      },
    ],
    [
      "macOS",
      `build/macos/${macAppName(name)}`,
      {
        "binary_format/architecture": "universal",
        "codesign/codesign": 1, // for this computer alone: without it, no new Mac starts it
        "notarization/notarization": 0,
        "application/bundle_identifier": `${MAKER_DOMAIN}.${bundleName(name)}`,
        "application/short_version": "1.0",
        "application/version": "1",
        "display/high_res": true,
      },
    ],
  ];
  return configFile(
    presets.flatMap(([platform, path, options], n): Section[] => [
      {
        name: `preset.${n}`,
        values: new Map<string, GodotValue>([
          ["name", platform],
          ["platform", platform],
          ["runnable", true],
          ["export_filter", "all_resources"],
          ["include_filter", [...TEXT_FILES, ...texts.map((path) => `res://${path}`)].join()],
          ["exclude_filter", ""],
          ["export_path", path],
        ]),
      },
      { name: `preset.${n}.options`, values: new Map(Object.entries(options)) },
    ]),
  );
}

function bundleName(name: string): string {
  const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? ["game"];
  return `${/^\d/.test(words.join()) ? "game-" : ""}${words.join("-")}`;
}

/**
 * Runs in the game's page before the engine does. It tells the studio's page around it when the game has started and when
 * the user wants to leave it, and stops the game's frames, clock and sound while that page asks it to.
 */
const PREVIEW_SCRIPT = `<script>
(() => {
  const nextFrame = window.requestAnimationFrame.bind(window);
  const clock = performance.now.bind(performance);
  const sounds = [];
  let waiting = [];
  let pausedAt = null;
  let lost = 0;

  performance.now = () => (pausedAt ?? clock()) - lost;
  window.requestAnimationFrame = (callback) => {
    if (pausedAt === null) return nextFrame(() => callback(performance.now()));
    waiting.push(callback);
    return 0;
  };
  window.AudioContext = class extends AudioContext {
    constructor(...options) {
      super(...options);
      sounds.push(this);
    }
  };

  window.addEventListener("message", ({ source, data }) => {
    if (source !== window.parent) return;
    if (data?.type === "plumora:pause" && pausedAt === null) {
      pausedAt = clock();
      for (const sound of sounds) sound.suspend().catch(() => {});
    } else if (data?.type === "plumora:resume" && pausedAt !== null) {
      lost += clock() - pausedAt;
      pausedAt = null;
      for (const sound of sounds) sound.resume().catch(() => {});
      const callbacks = waiting;
      waiting = [];
      for (const callback of callbacks) window.requestAnimationFrame(callback);
    }
  });

  // The engine hears keys on its canvas alone. While a player types, its own hidden field has the focus.
  window.addEventListener("focus", () => {
    if (document.activeElement === document.body) document.querySelector("canvas")?.focus();
  });

  // A game keeps every key, Tab too: this one leads out of it.
  window.addEventListener("keydown", (event) => {
    if (event.key !== "F6" || window.parent === window) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    window.parent.postMessage({ type: "plumora:leave", back: event.shiftKey }, "*");
  }, true);

  let isLoading = false;
  new MutationObserver((_changes, observer) => {
    const overlay = document.getElementById("status");
    if (!overlay && isLoading) {
      observer.disconnect();
      window.parent.postMessage({ type: "plumora:started", pause: true }, "*");
    }
    isLoading ||= overlay !== null;
  }).observe(document, { childList: true, subtree: true });
})();
</script>`;

/** A web build's page with the script of this studio, also when an earlier one made it. */
export function withPreviewControls(html: string): string {
  if (html.includes(PREVIEW_SCRIPT)) return html;
  const older = html.match(/<script>.*?<\/script>/gs)?.find((script) => script.includes("plumora:started"));
  return older
    ? html.replace(older, () => PREVIEW_SCRIPT)
    : html.replace("</head>", () => `${PREVIEW_SCRIPT}\n</head>`);
}
