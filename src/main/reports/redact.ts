import { homedir, hostname, userInfo } from "node:os";
import { basename } from "node:path";

/**
 * What may stand between two names of a path: either slash, doubled as in JSON, or percent-encoded. As many as JSON in
 * JSON makes of one, and no more: a line of slashes in a comment is no path, and would be tried from each of them.
 */
const SLASH = String.raw`(?:[\\/]|%5C|%2F){1,16}`;

/** Where a word begins: behind no letter or digit, unless that one writes another character ("%20"). */
const START = String.raw`(?<!(?<!%[0-9A-F]?)[\p{L}\p{N}])`;

/** Secrets by their form, for those that nobody knows by value. What is kept of each says what it was. */
const SECRETS: readonly (readonly [RegExp, string])[] = [
  [/\b(plm_)[A-Za-z0-9_-]{10,}/g, "$1…"], // the account server's own
  [/\b(sk-)[A-Za-z0-9_-]{10,}/g, "$1…"], // those of the models' makers
  [/\b(AIza)[A-Za-z0-9_-]{10,}/g, "$1…"],
  [/\b([sr]k_)(?:live|test)_[A-Za-z0-9]{10,}/g, "$1…"], // the payment provider's
  [/\b(bearer\s+)[A-Za-z0-9._~+/=-]{10,}/gi, "$1…"],
  [/([?&](?:token|code|key|state)=)[^&\s]*/gi, "$1…"],
];

/** A user's own folder, as systems name it: whose it is follows the word. */
const USERS_FOLDER = new RegExp(
  `(?:file:${SLASH})?(?:[A-Z]:)?${SLASH}(?:Users|home|Documents and Settings)${SLASH}[^\\\\/\\s"'<>|:*?]+`,
  "gi",
);

export type Private = {
  /** The user's home folder. */
  home: string;
  /** What the user and the computer are called, which is often after the user. */
  names: readonly string[];
  /** What must not be said, by its value: tokens, the address of the account. */
  secrets: readonly string[];
};

/** This computer's user, as far as the system tells. */
export function whoIsPrivate(secrets: readonly string[]): Private {
  const names = [basename(homedir()), hostname().split(".")[0] ?? ""];
  try {
    names.push(userInfo().username);
  } catch {
    // A user without a name has none to hide.
  }
  return { home: homedir(), names, secrets };
}

/** A text without secrets and without what says who the user is, whatever way the paths in it are written. */
export function redact(text: string, { home, names, secrets }: Private): string {
  let clean = text;
  for (const secret of secrets) if (secret.length > 3) clean = clean.replace(new RegExp(written(secret), "gi"), "…");
  for (const [form, kept] of SECRETS) clean = clean.replace(form, kept);
  const way = home.split(/[\\/]+/).filter((name) => name !== "" && !/^[A-Z]:$/i.test(name));
  if (way.length > 0) {
    const path = `(?:file:${SLASH})?(?:[A-Z]:)?${SLASH}${way.map(written).join(SLASH)}`;
    clean = clean.replace(new RegExp(`${path}(?![\\w-])`, "gi"), "~");
  }
  clean = clean.replace(USERS_FOLDER, "~");
  // Also alone: a disk, a temporary folder or a sentence can hold the name, too.
  for (const name of names) {
    if (name.length > 2) clean = clean.replace(new RegExp(`${START}${written(name)}(?![\\p{L}\\p{N}])`, "giu"), "~");
  }
  return clean;
}

/** Finds a text however its characters are written: as they are, composed or not, or percent-encoded. */
function written(text: string): string {
  const characters = [...text.normalize("NFC")].map((character) => {
    const ways = [character, character.normalize("NFD")];
    return `(?:${[...new Set([...ways, ...ways.map(encodeURIComponent)])].map(escaped).join("|")})`;
  });
  return characters.join("");
}

function escaped(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
}
