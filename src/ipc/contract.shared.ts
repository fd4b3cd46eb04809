import * as z from "zod/mini";
import { once, voidResult } from "./schemas.shared.ts";

type Schema<T = unknown> = z.core.$ZodType<T>;
type SchemaBuilds = readonly (() => Schema)[];
type BuiltArgs<Builds extends SchemaBuilds> = z.output<
  z.ZodMiniTuple<{ -readonly [Index in keyof Builds]: ReturnType<Builds[Index]> }, null>
>;

/** The schemas for one IPC channel's arguments and reply. */
export interface DesktopIpcContract<Args = unknown[], Result = unknown> {
  readonly args: Schema<Args>;
  readonly result: Schema<Result>;
}

/** Defines a contract whose schemas are built on first access. Omit `result` if there is no reply value. */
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
