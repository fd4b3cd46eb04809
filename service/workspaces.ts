/*
 * Defines the sample workspaces and derives from them the server records that the desktop
 * application would hold after sign-in. The label ties the data together: it forms the host name
 * of a workspace and the subdomain in its record. The regional workspace is a profile only, kept
 * outside the list, so no record is derived for it.
 */
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../src/servers/server.shared.ts";
import { MARA } from "./users.ts";

export interface WorkspaceProfile {
  /**
   * Becomes the first part of the host name, so it must be a valid DNS label and unique among the
   * workspaces.
   */
  readonly label: string;
  readonly name: string;
  /**
   * A CSS colour that fills the logo tile, sets the page's brand colour and becomes the primary
   * colour of the server record.
   */
  readonly color: string;
  /** SVG markup drawn on the coloured logo tile, in a 64 × 64 viewBox. */
  readonly emblem: string;
  readonly workspaceId: number;
  /** In production, such a workspace is served under the regional authority. */
  readonly isRegional?: boolean;
}

/** A sample workspace together with Mara's membership of it. */
export interface Workspace extends WorkspaceProfile {
  /**
   * Differs for each workspace, although the same person is the member in all of them.
   */
  readonly workspaceUserId: number;
  readonly isOwner: boolean;
}

/**
 * One petal, from (32, 31) up to its tip at (32, 11) and back. Larkspur's emblem repeats it at
 * steps of 360 / 5 = 72 degrees around (32, 33).
 */
const PETAL = "M32 31c-7-6-7-15 0-20 7 5 7 14 0 20Z";

/**
 * The emblems of the first two entries are computed. Tidewater draws three waves at heights 23, 33
 * and 43, with opacities 1, 0.75 and 0.5 from 1 - line * 0.25. Each wave has four arcs of 9.5, so
 * it runs from x = 13 to x = 51 and is centred in the 64 wide tile.
 */
export const WORKSPACES: readonly Workspace[] = [
  {
    label: "larkspur",
    name: "Larkspur Studio",
    color: "#6d4fe0",
    emblem: `${[0, 72, 144, 216, 288]
      .map((angle) => `<path d="${PETAL}" transform="rotate(${angle} 32 33)"/>`)
      .join("")}<circle cx="32" cy="33" r="3.5" fill="#ffd66b"/>`,
    workspaceId: 4101,
    workspaceUserId: 51001,
    isOwner: true,
  },
  {
    label: "tidewater",
    name: "Tidewater Research",
    color: "#0b7f8c",
    emblem: [23, 33, 43]
      .map(
        (y, line) =>
          `<path d="M13 ${y}q4.75-7 9.5 0t9.5 0 9.5 0 9.5 0" fill="none" stroke="#fff" stroke-width="4.5" stroke-linecap="round" opacity="${1 - line * 0.25}"/>`,
      )
      .join(""),
    workspaceId: 4102,
    workspaceUserId: 51002,
    isOwner: false,
  },
  {
    label: "emberoak",
    name: "Ember & Oak",
    color: "#c4501b",
    emblem:
      '<path d="M32 11c9 9 15 15 15 25a15 15 0 0 1-30 0c0-6 3-10 7-14 0 4 2 6 4 7 0-7 1-12 4-18Z"/><path d="M32 50v-15m0 7 5-5m-5 9-5-5" fill="none" stroke="#c4501b" stroke-width="2.5" stroke-linecap="round"/>',
    workspaceId: 4103,
    workspaceUserId: 51003,
    isOwner: false,
  },
];

/**
 * Has no membership data, which is why it is typed as a profile and cannot stand in WORKSPACES.
 */
export const REGIONAL_WORKSPACE: WorkspaceProfile = {
  label: "fjordline",
  name: "Fjordline Ferries",
  color: "#1f5fae",
  emblem: '<path d="M13 38h38l-6 11H19z"/><path d="M30 13v21H17zm4 6 12 15H34z" opacity=".75"/>',
  workspaceId: 4104,
  isRegional: true,
};

/**
 * The result ends in a slash, so callers append a path without a leading one, as the logo address
 * below does. Without a second argument the host lies under the development root.
 */
export const workspaceUrl = ({ label }: Pick<Workspace, "label">, authority: string = DEVELOPMENT_ROOT) =>
  `https://${label}.${authority}/`;

/** The server records that the application stores after sign-in. Ids and partitions are derived from them. */
export const WORKSPACE_SERVERS: readonly Server[] = WORKSPACES.map((workspace) => ({
  url: workspaceUrl(workspace),
  title: workspace.name,
  subdomain: workspace.label,
  displayUrl: workspaceUrl(workspace),
  serverUrl: DEVELOPMENT_ROOT,
  workspaceName: workspace.name,
  workspaceId: workspace.workspaceId,
  workspaceUserId: workspace.workspaceUserId,
  isOwner: workspace.isOwner,
  primaryColor: workspace.color,
  logoUrl: `${workspaceUrl(workspace)}assets/logo.svg`,
  accountEmail: MARA.email,
  accountUserHash: MARA.userHash,
  userLoggedIn: true,
}));
