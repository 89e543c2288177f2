/*
 * Checks what redact hides and what it leaves alone, and then how long it takes. Each row of the
 * first table names one of four setups, a text and the exact text that must come out, so near
 * misses such as a longer folder name are checked along with real finds. The second test runs long
 * repeats of short pieces through the same setups and limits their total time.
 */
import { expect, test } from "vitest";
import { redact } from "./redact.ts";

const TOKEN = "3f9c0Zt-secret-of-the-account";
const EMAIL = "ann.lee@example.com";

/**
 * The address contains the name "ann", so it is only found whole if secrets are replaced before
 * names.
 */
const ann = { names: ["ann", "anns-macbook"], secrets: [TOKEN, EMAIL] };
const zoe = { names: ["Zoë Lee"], secrets: [] };
/**
 * The linux home lies outside /home, so the general pattern for users' folders doesn't catch it
 * and its own path has to. The container's home has no folder names, so no path pattern is made
 * from it and plain slashes stay.
 */
const homes = {
  mac: { ...ann, home: "/Users/ann" },
  linux: { ...ann, home: "/srv/people/ann" },
  windows: { ...zoe, home: "C:\\Users\\Zoë Lee" },
  container: { ...ann, home: "/" },
};

test.each([
  ["mac", "at run (/Users/ann/app/main.js:3:1)", "at run (~/app/main.js:3:1)"],
  ["mac", "at file:///Users/ann/app/main.js:3:1", "at ~/app/main.js:3:1"],
  ["mac", "/Users/anna/x and /Volumes/Ann/x on Anns-MacBook.local", "~/x and /Volumes/~/x on ~.local"],
  ["linux", "'/srv/people/ann': EACCES, /media/ann/USB, /home/bob/x", "'~': EACCES, /media/~/USB, ~/x"],
  ["linux", "/srv/people/annex/banner", "/srv/people/annex/banner"],
  ["windows", "C:\\Users\\Zoë Lee\\x.gd and c:/users/zoë lee/x.gd", "~\\x.gd and ~/x.gd"],
  ["windows", '{"path":"C:\\\\Users\\\\Zoë Lee\\\\x.gd"}', '{"path":"~\\\\x.gd"}'],
  ["windows", "file:///C:/Users/Zo%C3%AB%20Lee/x.js", "~/x.js"],
  ["windows", "C%3A%5CUsers%5CZoe%CC%88%20Lee%5Cx", "C%3A~%5Cx"],
  ["windows", "C:\\Users\\ZOLEE~1\\AppData\\Local\\Temp\\x", "~\\AppData\\Local\\Temp\\x"],
  ["windows", "D:\\Games of Zoë Lee\\x", "D:\\Games of ~\\x"],
  ["windows", "file:///D:/Games%20of%20Zo%C3%AB%20Lee/x", "file:///D:/Games%20of%20~/x"],
  [
    "linux",
    "/tmp/claude-ann/-srv-people-ann-fox, ann_old and Joann",
    "/tmp/claude-~/-srv-people-~-fox, ~_old and Joann",
  ],
  ["container", "/app/main.js:3 failed for ann", "/app/main.js:3 failed for ~"],
  ["mac", `Bearer ${TOKEN}, ${EMAIL.toUpperCase()}`, "Bearer …, …"],
  ["mac", "authorization: bearer abcDEF123.456_~+/=", "authorization: bearer …"],
  ["mac", "GET /x?TOKEN=abc&page=2&Code=1 failed", "GET /x?TOKEN=…&page=2&Code=… failed"],
  ["mac", "sk-or-v1-0123456789abcdef plm_0123456789ab sk_live_0123456789", "sk-… plm_… sk_…"],
] as const)("%s: %s", (system, text, clean) => {
  expect(redact(text, homes[system])).toBe(clean);
});

test.each(["/", "\\", "%5C", "file:/", "C:/", "/Users", "/srv/people", "sk-", "bearer ", "?token=", "%20"])(
  "a long line of %j takes no time",
  (piece) => {
    // For "%5C" this makes 300,000 characters, with a place at each repeat where a pattern may
    // start to match.
    const text = piece.repeat(100_000);
    const since = performance.now();
    // All four setups share the one limit, since their different homes give redact different path
    // patterns.
    for (const home of Object.values(homes)) redact(text, home);
    expect(performance.now() - since).toBeLessThan(5000); // minutes and years are what to fear
  },
);
