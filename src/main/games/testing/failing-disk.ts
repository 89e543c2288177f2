type Files = typeof import("node:fs/promises");

/**
 * What fails now: writing what has a matching path, as on a full disk, or moving something there, as when it is held. What is
 * removed waits for `removing`.
 */
export const disk: { full: RegExp | null; held: RegExp | null; removing?: (path: string) => unknown } = {
  full: null,
  held: null,
};

function fault(code: string, path: unknown): Error {
  return Object.assign(new Error(`${code}: a fault of the test's`), { code, path });
}

/**
 * Node's file functions with these faults. A test puts them in place of the real ones:
 * `vi.mock("node:fs/promises", async (real) => withFaults(await real()))`, the function imported inside.
 */
export function withFaults(files: Files): Files {
  return {
    ...files,
    async open(path, flags, mode) {
      if (flags === "w" && disk.full?.test(String(path))) throw fault("ENOSPC", path);
      return files.open(path, flags, mode);
    },
    async rename(from, to) {
      if (disk.held?.test(String(to))) throw fault("EBUSY", to);
      return files.rename(from, to);
    },
    async rm(path, options) {
      await disk.removing?.(String(path));
      return files.rm(path, options);
    },
  };
}
