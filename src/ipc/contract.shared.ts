import * as z from "zod/mini";
import { once, voidResult } from "./schemas.shared.ts";

type Schema<T = unknown> = z.core.$ZodType<T>;
type SchemaBuilds = readonly (() => Schema)[];
type BuiltArgs<Builds extends SchemaBuilds> = z.output<
  z.ZodMiniTuple<{ -readonly [Index in keyof Builds]: ReturnType<Builds[Index]> }, null>
>;

/** What one channel carries: its argument list, and the reply to it. */
export interface DesktopIpcContract<Args = unknown[], Result = unknown> {
  readonly args: Schema<Args>;
  readonly result: Schema<Result>;
}

/** Both schemas are built when either is first read. Without a `result` there is nothing to reply. */
export function contract<const Builds extends SchemaBuilds, Result = void>(
  args: Builds,
  result?: () => Schema<Result>,
): DesktopIpcContract<BuiltArgs<Builds>, Result>;
export function contract(args: SchemaBuilds, result: () => Schema = voidResult): DesktopIpcContract {
  const read = once(() => ({
    args: z.tuple(args.map((build) => build()) as [Schema, ...Schema[]]),
    result: result(),
  }));
  return {
    get args() {
      return read().args;
    },
    get result() {
      return read().result;
    },
  };
}
