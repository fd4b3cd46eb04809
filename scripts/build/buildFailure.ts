import { formatMessages, type PartialMessage } from "esbuild";

/** An error in the source code, as opposed to an error in the build script. */
export class BuildFailure extends Error {
  readonly errors: PartialMessage[];

  constructor(errors: PartialMessage[]) {
    super("The build failed");
    this.errors = errors;
  }

  async print(): Promise<void> {
    const color = process.stderr.isTTY;
    console.error((await formatMessages(this.errors, { kind: "error", color })).join(""));
  }
}

/** True for what esbuild's `build` rejects with when the source code has errors. */
export function isEsbuildFailure(error: unknown): error is { errors: PartialMessage[] } {
  return error instanceof Error && "errors" in error && Array.isArray(error.errors);
}
