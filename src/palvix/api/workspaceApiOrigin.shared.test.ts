/*
 * Checks which page origin and API origin are derived from a workspace's record, and how an origin
 * becomes a socket origin. Each row of the table goes through both functions, and the two results
 * are compared as a pair.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  DEVELOPMENT_ROOT,
  REGIONAL_AUTHORITY,
  PRODUCTION_ROOT as ROOT,
} from "../../palvixProtocol/serviceHostNames.shared.ts";
import {
  getExternalMeetingCanonicalWorkspaceOrigin,
  getExternalMeetingWorkspaceApiOrigin,
  toWebSocketOrigin,
} from "./workspaceApiOrigin.shared.ts";

const PAGE = `https://acme.${ROOT}`;
const REGIONAL = `https://acme.${REGIONAL_AUTHORITY}`;
const LOCAL = "http://acme.localhost:3000";

test("derives the page origin and the API origin from a workspace's record", () => {
  // A row without the last two columns expects undefined from both functions, which means that the
  // record is refused. A regional server moves just the API: `PAGE` with the regional authority
  // gives `PAGE` and `REGIONAL`. An unrelated server leaves both on the page origin.
  const cases: [chatUrl: string, subdomain: string, serverUrl: string, page?: string, api?: string][] = [
    [`${PAGE}/chat`, "acme", ROOT, PAGE, PAGE],
    [`${PAGE}:443`, "acme", "", PAGE, PAGE],
    [PAGE, "acme", ` ${REGIONAL_AUTHORITY.toUpperCase()}`, PAGE, REGIONAL],
    [PAGE, "acme", `https://${REGIONAL_AUTHORITY}`, PAGE, REGIONAL],
    [REGIONAL, "acme", ROOT, REGIONAL, PAGE],
    [PAGE, "acme", DEVELOPMENT_ROOT, PAGE, PAGE],
    [PAGE, "acme", "evil.example", PAGE, PAGE],
    [LOCAL, "acme", "localhost:8000", LOCAL, LOCAL],
    [PAGE, "other", ROOT],
    [PAGE, "", ROOT],
    [`https://ann@acme.${ROOT}`, "acme", ROOT],
    [`http://acme.${ROOT}`, "acme", ROOT],
    [`${PAGE}:8443`, "acme", ROOT],
    [`https://api.${ROOT}`, "api", ROOT],
    [`https://team.${ROOT}`, "team", REGIONAL_AUTHORITY],
    ["not a URL", "acme", ROOT],
  ];
  for (const [chatUrl, subdomain, serverUrl, page, api] of cases) {
    const workspace = { chatUrl, subdomain, serverUrl };
    const origins = [
      getExternalMeetingCanonicalWorkspaceOrigin(workspace),
      getExternalMeetingWorkspaceApiOrigin(workspace),
    ];
    assert.deepEqual(origins, [page, api], `${chatUrl} as "${subdomain}" on ${serverUrl}`);
  }
  // Replacing the leading "http" is enough for both schemes, because the "s" of "https" stays and
  // completes "wss".
  assert.deepEqual([PAGE, LOCAL].map(toWebSocketOrigin), [`wss://acme.${ROOT}`, "ws://acme.localhost:3000"]);
});
