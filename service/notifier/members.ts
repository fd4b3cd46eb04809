import type { Directory } from "../directory.ts";
import { getWorkspaceAuthority, type ServedHost } from "../environments.ts";
import { findUser, type User } from "../users.ts";
import type { WorkspaceProfile } from "../workspaces.ts";
import { createMemberRecord, Member, type MemberRecord } from "./member.ts";

/** Finds the members of the workspaces. Each is created when it is first asked for. */
export class Members {
  readonly #records: MemberRecord[];
  readonly #directory: Directory;
  readonly #members = new Map<number, Member>();

  constructor(records: MemberRecord[], directory: Directory) {
    this.#records = records;
    this.#directory = directory;
  }

  /** Lists what a user is a member of: everything, or only the workspaces that one authority serves. */
  list(userHash: string, host?: ServedHost): Member[] {
    const user = findUser(userHash)!;
    return this.#directory
      .listMemberships(userHash)
      .filter(({ workspace }) => !host || getWorkspaceAuthority(workspace, host.root) === host.authority)
      .map(({ workspaceUserId, workspace }) => {
        const member = this.#members.get(workspaceUserId) ?? this.#create(workspaceUserId, workspace, user);
        // A workspace that has been renamed is a new object.
        member.workspace = workspace;
        return member;
      });
  }

  /** Finds the member that a user is in the workspace of an origin. */
  find(userHash: string, host: ServedHost): Member | undefined {
    return this.list(userHash, host).find(({ workspace }) => workspace.label === host.label);
  }

  #create(workspaceUserId: number, workspace: WorkspaceProfile, user: User): Member {
    let record = this.#records.find((one) => one.workspaceUserId === workspaceUserId);
    if (!record) {
      record = createMemberRecord(workspaceUserId, workspace, user);
      this.#records.push(record);
    }
    const member = new Member(record, workspace, user);
    this.#members.set(workspaceUserId, member);
    return member;
  }
}
