import { unbuilt, unbuiltValues } from "../shell/unbuilt.ts";

type Missing<Functions extends readonly string[], Values extends readonly string[]> = ReturnType<
  typeof unbuilt<Functions>
> &
  ReturnType<typeof unbuiltValues<Values>>;

/** Members that Electron has and the engine has not: functions, and values of which the very reading is refused. */
export function missing<
  const Functions extends readonly string[],
  const Values extends readonly string[] = [],
>(owner: string, functions: Functions, values?: Values): Missing<Functions, Values> {
  const refused = unbuiltValues(owner, values ?? []);
  return Object.defineProperties(
    unbuilt(owner, functions),
    Object.getOwnPropertyDescriptors(refused),
  ) as never;
}
