import { randomInt } from "node:crypto";
import { RESERVED_LABELS } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { JONAH, MARA } from "./users.ts";
import { REGIONAL_WORKSPACE, WORKSPACES, type WorkspaceProfile } from "./workspaces.ts";

export interface Membership {
  readonly workspaceUserId: number;
  readonly userHash: string;
  /** The workspace's label. */
  readonly label: string;
  readonly isOwner: boolean;
}

export interface DirectoryRecords {
  workspaces: WorkspaceProfile[];
  /** In the order in which each user's workspaces are listed. */
  memberships: Membership[];
}

export type NewWorkspace = Pick<WorkspaceProfile, "label"> & Partial<WorkspaceProfile>;

const LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;
const COLORS = ["#2f6fdb", "#b0357a", "#3c7d35", "#8a5a12", "#5b5fc7"];

export function createSampleDirectory(): DirectoryRecords {
  return {
    workspaces: [...WORKSPACES, REGIONAL_WORKSPACE],
    memberships: [
      ...WORKSPACES.map(({ label, workspaceUserId, isOwner }) => ({
        workspaceUserId,
        userHash: MARA.userHash,
        label,
        isOwner,
      })),
      { workspaceUserId: 52001, userHash: JONAH.userHash, label: REGIONAL_WORKSPACE.label, isOwner: true },
      { workspaceUserId: 52002, userHash: JONAH.userHash, label: WORKSPACES[0]!.label, isOwner: false },
    ],
  };
}

/** Knows which workspaces exist and who is a member of them. */
export class Directory {
  readonly #records: DirectoryRecords;

  constructor(records: DirectoryRecords) {
    this.#records = records;
  }

  findWorkspace(label: string | undefined): WorkspaceProfile | undefined {
    return this.#records.workspaces.find((workspace) => workspace.label === label);
  }

  listMemberships(userHash: string): (Membership & { readonly workspace: WorkspaceProfile })[] {
    return this.#records.memberships
      .filter((membership) => membership.userHash === userHash)
      .map((membership) => ({ ...membership, workspace: this.findWorkspace(membership.label)! }));
  }

  isMember(userHash: string, label: string): boolean {
    return this.listMemberships(userHash).some((membership) => membership.label === label);
  }

  isLabelAvailable(label: string): boolean {
    const isReserved = (RESERVED_LABELS as readonly string[]).includes(label);
    return LABEL.test(label) && !isReserved && !this.findWorkspace(label);
  }

  /** Adds a workspace, or changes the one with that label. What is left out is kept or made up. */
  putWorkspace(details: NewWorkspace): WorkspaceProfile {
    const { workspaces } = this.#records;
    const existing = this.findWorkspace(details.label);
    const workspace = {
      name: details.label,
      color: COLORS[workspaces.length % COLORS.length]!,
      emblem: '<path d="M32 13l19 19-19 19-19-19z" opacity=".55"/><circle cx="32" cy="32" r="8"/>',
      workspaceId: Math.max(0, ...workspaces.map(({ workspaceId }) => workspaceId)) + 1,
      ...existing,
      ...details,
    };
    this.#records.workspaces = [...workspaces.filter((other) => other !== existing), workspace];
    return workspace;
  }

  /** Makes the user a member, and creates the workspace if there is none with that label. */
  addMembership(details: Pick<Membership, "userHash" | "label"> & Partial<Membership>): Membership {
    const { memberships } = this.#records;
    if (!this.findWorkspace(details.label)) this.putWorkspace({ label: details.label });
    // Not one more than the highest in use: a removed membership's id names a partition on the client.
    const workspaceUserId = randomInt(1_000_000, 2 ** 31);
    const membership = { workspaceUserId, isOwner: false, ...details };
    memberships.push(membership);
    return membership;
  }

  /** Removes the memberships that have all the given values. Without any, removes every membership. */
  removeMemberships({ userHash, label }: Partial<Pick<Membership, "userHash" | "label">> = {}): void {
    this.#records.memberships = this.#records.memberships.filter(
      (one) => one.userHash !== (userHash ?? one.userHash) || one.label !== (label ?? one.label),
    );
  }
}
