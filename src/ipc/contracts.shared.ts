import * as z from "zod/mini";
import type { DesktopIpcContract } from "./contract.shared.ts";
import { accountContracts } from "./contracts/accountContracts.shared.ts";
import { callContracts } from "./contracts/callContracts.shared.ts";
import { captureContracts } from "./contracts/captureContracts.shared.ts";
import { computerControlContracts } from "./contracts/computerControlContracts.shared.ts";
import { externalMeetingContracts } from "./contracts/externalMeetingContracts.shared.ts";
import { notificationContracts } from "./contracts/notificationContracts.shared.ts";
import { ownedWindowContracts } from "./contracts/ownedWindowContracts.shared.ts";
import { rootWindowContracts } from "./contracts/rootWindowContracts.shared.ts";
import { workspaceTabContracts } from "./contracts/workspaceTabContracts.shared.ts";
import { once } from "./schemas.shared.ts";

/**
 * Returns all IPC channels between pages and the main process, except the action bus and atom sync channels.
 * Built on first use, because running the tables would delay the first script of every hosted page.
 */
export const desktopIpcContracts = once(() => ({
  ...accountContracts(),
  ...rootWindowContracts(),
  ...workspaceTabContracts(),
  ...notificationContracts(),
  ...captureContracts(),
  ...callContracts(),
  ...externalMeetingContracts(),
  ...computerControlContracts(),
  ...ownedWindowContracts(),
}));

type Contracts = ReturnType<typeof desktopIpcContracts>;

export type DesktopIpcChannel = keyof Contracts;
export type DesktopIpcArgs<Channel extends DesktopIpcChannel> = z.output<Contracts[Channel]["args"]>;
export type DesktopIpcResult<Channel extends DesktopIpcChannel> = z.output<Contracts[Channel]["result"]>;

function getContract<Channel extends DesktopIpcChannel>(
  channel: Channel,
): DesktopIpcContract<DesktopIpcArgs<Channel>, DesktopIpcResult<Channel>> {
  // TypeScript cannot narrow the table entry for a generic `Channel`.
  return desktopIpcContracts()[channel] as never;
}

export interface ContractIssue {
  /** The argument's index, then field names and list indexes. Empty for the argument list as a whole. */
  readonly path: readonly PropertyKey[];
  readonly message: string;
}

export type ContractLookup<T> =
  | { readonly success: true; readonly data: T }
  | { readonly success: false; readonly error: { readonly issues: readonly ContractIssue[] } };

function parseByContract<T>(schema: z.core.$ZodType<T>, value: unknown): ContractLookup<T> {
  try {
    return z.safeParse(schema, value);
  } catch (error) {
    // Zod overflows the stack on a value with hundreds of thousands of issues.
    if (!(error instanceof RangeError)) throw error;
    return { success: false, error: { issues: [{ path: [], message: "Too many issues" }] } };
  }
}

/** Validates a channel's arguments. The only change made to them is trimming, where the contract asks. */
export function parseDesktopIpcArgs<Channel extends DesktopIpcChannel>(
  channel: Channel,
  args: readonly unknown[],
): ContractLookup<DesktopIpcArgs<Channel>> {
  return parseByContract(getContract(channel).args, args);
}

export function parseDesktopIpcResult<Channel extends DesktopIpcChannel>(
  channel: Channel,
  reply: unknown,
): ContractLookup<DesktopIpcResult<Channel>> {
  return parseByContract(getContract(channel).result, reply);
}

const MAX_LOGGED_PATHS = 20;

/** Formats the issues' paths for the log. Never includes the rejected values. */
export function formatContractIssues(issues: readonly ContractIssue[]): string {
  return issues
    .slice(0, MAX_LOGGED_PATHS)
    .map(({ path }) => path.map(String).join(".") || "<root>")
    .join(", ");
}
