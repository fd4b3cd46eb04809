/*
 * Checks how a link finds an open tab to reuse, by equivalent URL, by meeting or as the
 * workspace's chat tab. The tabs are plain objects whose optional URLs fall back to `url` when
 * left out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ServerTab } from "./server.shared.ts";
import { areUrlsEquivalent, findMatchingTab, findPreferredWorkspaceChatTab } from "./tabMatching.shared.ts";

const at = (path: string) => `https://larkspur.example${path}`;
const tab = (id: string, path: string, more?: Partial<ServerTab>) => ({ id, url: at(path), ...more });

test("compares URLs ignoring trailing slashes in the path", () => {
  // Only slashes that end the path are ignored, so `/a?b/` differs from `/a?b`. Text that does not
  // parse is compared as it stands, and undefined counts as empty.
  for (const [left, right, isSame] of [
    [at(""), at("/"), true],
    [at("/"), at("///"), true],
    [at("/a//?b#c"), at("/a?b#c"), true],
    [at("/a?b"), at("/a?b/"), false],
    [at("/a#b"), at("/a"), false],
    ["no address", "no address", true],
    [undefined, "", true],
  ] as const) {
    assert.equal(areUrlsEquivalent(left, right), isSame, `${left} and ${right}`);
  }
});

test("matches a tab by the URL or meeting that it shows, also if the URL was redirected", () => {
  // `moved` has left its `url`, so only its current page counts. `redirected` still shows its
  // `url`, so the address it was opened with matches too.
  const tabs = [
    tab("list", "/meetings"),
    tab("moved", "/inbox", { originalUrl: at("/start"), currentUrl: at("/documents/") }),
    tab("redirected", "/tasks/7", { originalUrl: at("/latest"), currentUrl: at("/tasks/7") }),
    tab("call", "/meetings/7/call"),
  ];
  for (const [url, id] of [
    [at("/inbox"), undefined],
    [at("/start"), undefined],
    [at("/documents"), "moved"],
    [at("/latest/"), "redirected"],
    [at("/meetings/7?join"), "call"],
    [at("/meetings/70"), undefined],
    [at("/rooms/7"), undefined],
    [at("/meetings?today"), undefined],
    ["https://tidewater.example/meetings/7", undefined],
  ] as const) {
    assert.equal(findMatchingTab(tabs, url)?.id, id, url);
  }
});

test("prefers the active chat tab, then the room list, then the target room, then any chat tab", () => {
  const tabs = [
    tab("other", "/chatsworth"),
    { id: "foreign", url: "https://tidewater.example/chats" },
    tab("any", "/chats/1"),
    tab("room", "/chats/2"),
    tab("list", "/chats/"),
    tab("active", "/chats/3", { active: true }),
  ];
  // Each round removes the last tab, which is the one just found, so the next preference has to
  // take over. The two left at the end are no chat tabs of this workspace.
  for (const id of ["active", "list", "room", "any", undefined]) {
    assert.equal(findPreferredWorkspaceChatTab(tabs, at("/chats"), at("/chats/2"))?.id, id);
    tabs.pop();
  }
});
