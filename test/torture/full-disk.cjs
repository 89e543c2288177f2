// For a studio that is started with it: while there is a file at FULL_DISK, the disk takes no pictures, clips and sounds, nor what was paid for.
const { existsSync, promises } = require("node:fs");
const { syncBuiltinESMExports } = require("node:module");

const { open } = promises;
promises.open = async (path, flags, mode) => {
  if (flags === "w" && /[\\/](images|videos|sounds|paid)[\\/]/.test(path) && existsSync(process.env.FULL_DISK)) {
    throw Object.assign(new Error("ENOSPC: a fault of the torture's"), { code: "ENOSPC", path });
  }
  return open(path, flags, mode);
};
syncBuiltinESMExports();
