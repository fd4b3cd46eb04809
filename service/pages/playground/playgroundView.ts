/*
 * Assembles the playground page: event controls for the member's workspaces, then the sections of
 * web, notification, sharing, clip and bridge controls. Below them, a frame from a foreign origin
 * is given the same two origins in its query, so that it can build its own web controls.
 */
import type { WorkspacePage } from "../../sampleContent.ts";
import { element } from "../element.ts";
import type { View } from "../views.ts";
import { FOREIGN_ORIGIN } from "./addresses.ts";
import { BRIDGE_SECTIONS, showCacheState } from "./bridgeControls.ts";
import { CLIP_SECTION } from "./clipControls.ts";
import { renderSections } from "./controls.ts";
import { showEvents } from "./memberEventControls.ts";
import { NOTIFICATION_SECTION } from "./notificationControls.ts";
import { SHARING_SECTION } from "./sharingControls.ts";
import { webSections } from "./webControls.ts";

/** Shows a control for each thing that the desktop application allows or refuses a hosted page. */
export function showPlayground({ label, name, otherWorkspaces }: WorkspacePage): View {
  // Without another workspace, the controls for one point at this origin.
  const other = otherWorkspaces[0]?.url ?? location.origin;
  // Only the origin is kept, because the controls append their own paths, such as `/documents`.
  const origins = { own: location.origin, other: new URL(other).origin };
  const content = element(
    "div",
    { class: "playground" },
    element("h1", {}, "Playground"),
    element(
      "p",
      {},
      "Try what a page may do in Zorbel. “By script” triggers a control six seconds later, without your " +
        "click: time enough to switch tabs or open a dialog.",
    ),
    ...showEvents([{ label, name }, ...otherWorkspaces]),
    ...renderSections([
      ...webSections(origins),
      NOTIFICATION_SECTION,
      SHARING_SECTION,
      CLIP_SECTION,
      ...BRIDGE_SECTIONS,
    ]),
    element("h2", {}, "The same, embedded from another site"),
    element("iframe", {
      class: "card",
      title: "Another site",
      src: `${FOREIGN_ORIGIN}/frame?${new URLSearchParams(origins)}`,
      allow: "microphone; camera",
    }),
  );
  // Not awaited, so the view is returned without waiting for the cache state.
  void showCacheState();
  return { title: "Playground", content };
}
