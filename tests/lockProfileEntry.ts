import fs from "node:fs";

/*
 * Loaded into the application ahead of its own code (`node --import`): whatever is named "locked" cannot be removed,
 * as when another program holds it on Windows. No file mode would do that to an administrator who runs the tests.
 */
const { rmSync } = fs;
fs.rmSync = (path, options) => {
  if (String(path).endsWith("locked")) throw new Error("EBUSY: resource busy or locked");
  rmSync(path, options);
};
