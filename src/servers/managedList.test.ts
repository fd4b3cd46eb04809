import assert from "node:assert/strict";
import { test } from "node:test";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../palvixProtocol/serviceHostNames.shared.ts";
import { mergeServers, normalizeServerConfiguration } from "./managedList.ts";

const urlOf = (label: string) => `https://${label}.${PRODUCTION_ROOT}/`;
const many = (count: number, name: string) =>
  Array.from({ length: count }, (_, index) => ({
    title: `${name} ${index}`,
    url: urlOf(`${name}-${index}`),
  }));

test("accepts only the service's workspaces, in file order, under the URL that accounts have for them", () => {
  const configuration = {
    Sales: urlOf("sales"),
    "": urlOf("nameless"),
    ["x".repeat(4097)]: urlOf("wordy"),
    Foreign: "https://elsewhere.example/",
    Plain: `http://plain.${PRODUCTION_ROOT}/`,
    Credentials: `https://me:secret@sales.${PRODUCTION_ROOT}/`,
    "The service itself": `https://${PRODUCTION_ROOT}/`,
    Record: { url: urlOf("record") },
    Design: `https://design.${REGIONAL_AUTHORITY}/inbox`,
  };
  assert.deepEqual(normalizeServerConfiguration(configuration), [
    { title: "Sales", url: urlOf("sales") },
    { title: "Design", url: urlOf("design") },
  ]);
});

test("a managed entry changes only the title of the workspace with the same URL", () => {
  const stored = {
    id: `palvix:workspace-user:7:sales.${PRODUCTION_ROOT}`,
    url: urlOf("sales"),
    title: "Sales",
    workspaceUserId: 7,
    tabs: [{ id: "tab", url: `${urlOf("sales")}chats`, active: true }],
  };
  const url = urlOf("sales").toUpperCase().slice(0, -1);
  assert.deepEqual(mergeServers([stored], [{ title: "Sales", url }]), {
    servers: [stored],
    managedChanged: false,
  });
  assert.deepEqual(mergeServers([stored], [{ title: "Sales team", url }]), {
    servers: [{ ...stored, title: "Sales team" }],
    managedChanged: true,
  });
});

test("removes a managed workspace that was saved under another of its URLs, but no account's", () => {
  const own = { url: urlOf("sales"), title: "Sales", workspaceUserId: 7, accountUserHash: "ada" };
  const regional = { ...own, url: `https://sales.${REGIONAL_AUTHORITY}/`, workspaceUserId: 8 };
  const outdated = { url: `https://sales.${REGIONAL_AUTHORITY}/inbox`, title: "Sales" };
  const unmanaged = { url: `https://design.${REGIONAL_AUTHORITY}/inbox`, title: "Design" };
  const managed = [{ title: "Sales", url: urlOf("sales") }];
  assert.deepEqual(mergeServers([own, regional, outdated, unmanaged], managed), {
    servers: [own, regional, unmanaged],
    managedChanged: true,
  });
});

test("adds managed workspaces up to the limit, without evicting the user's", () => {
  const { servers } = mergeServers(many(100, "own"), many(200, "managed"));
  assert.deepEqual(servers, [...many(100, "own"), ...many(28, "managed")]);
  assert.equal(mergeServers(many(128, "own"), many(1, "managed")).managedChanged, false);
});
