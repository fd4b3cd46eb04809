import path from "node:path";

/** Absolute path of the repository's root folder. */
export const REPOSITORY = path.dirname(import.meta.dirname);
