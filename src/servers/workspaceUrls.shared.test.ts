import assert from "node:assert/strict";
import { test } from "node:test";
import {
  DEVELOPMENT_ROOT,
  PRODUCTION_LABEL_EXCEPTIONS,
  PRODUCTION_ROOT,
  REGIONAL_AUTHORITY,
  SIBLING_ROOT,
} from "../palvixProtocol/serviceHostNames.shared.ts";
import {
  buildCanonicalWorkspaceUrlForRoot,
  canonicalizeWorkspaceUrl,
  getMatchingServerUrl,
  isInternalWorkspaceUrl,
  normalizeCanonicalWorkspaceNavigationUrl,
  normalizeWorkspaceNavigationUrl,
} from "./workspaceUrls.shared.ts";

const acme = `https://acme.${PRODUCTION_ROOT}/`;
const regionalAcme = `https://acme.${REGIONAL_AUTHORITY}/`;
const [exception] = PRODUCTION_LABEL_EXCEPTIONS;

test("builds the canonical URL on the server's root, falling back to the environment's", () => {
  const cases: [[string, string, string?], string | undefined][] = [
    [[" ACME ", PRODUCTION_ROOT], acme],
    [["acme", DEVELOPMENT_ROOT], `https://acme.${DEVELOPMENT_ROOT}/`],
    [["acme", SIBLING_ROOT], acme],
    [["acme", "localhost"], acme],
    [["acme", DEVELOPMENT_ROOT, REGIONAL_AUTHORITY], acme],
    [["acme", PRODUCTION_ROOT, `https://${DEVELOPMENT_ROOT}`], `https://acme.${DEVELOPMENT_ROOT}/`],
    [["acme", DEVELOPMENT_ROOT, "http://localhost:3000"], `https://acme.${DEVELOPMENT_ROOT}/`],
    [["acme", DEVELOPMENT_ROOT, `https://${PRODUCTION_ROOT}/path`], `https://acme.${DEVELOPMENT_ROOT}/`],
    [["acme", PRODUCTION_ROOT, "https://a b"], undefined],
    [["api", PRODUCTION_ROOT], undefined],
    [["a.b", PRODUCTION_ROOT], undefined],
    [[exception, PRODUCTION_ROOT], undefined],
    [[exception, PRODUCTION_ROOT, PRODUCTION_ROOT], `https://${exception}.${PRODUCTION_ROOT}/`],
  ];
  for (const [input, url] of cases) {
    assert.equal(buildCanonicalWorkspaceUrlForRoot(...input), url, input.join(" "));
  }
});

test("navigation stays on the workspace's origin", () => {
  assert.equal(normalizeWorkspaceNavigationUrl(acme, "/board?code=1&a=2"), `${acme}board?a=2`);
  assert.equal(normalizeWorkspaceNavigationUrl(acme, "https://elsewhere.example/"), acme);
  assert.equal(normalizeWorkspaceNavigationUrl(acme, "javascript:alert(1)"), acme);
  assert.equal(normalizeWorkspaceNavigationUrl("acme", `${acme}board`), `${acme}board`);

  assert.equal(normalizeCanonicalWorkspaceNavigationUrl(acme, "board"), `${acme}board`);
  assert.equal(normalizeCanonicalWorkspaceNavigationUrl(acme, "https://elsewhere.example/"), undefined);
  assert.equal(normalizeCanonicalWorkspaceNavigationUrl(acme, `${acme}a%3Fpassword%3Dabc`), acme);
});

test("moves a stored URL to the canonical origin only from a previous origin", () => {
  const moved: [string, string | undefined][] = [
    [`${regionalAcme}a?b=1#c`, `${acme}a?b=1#c`],
    [`${regionalAcme}/elsewhere.example/a`, `${acme}/elsewhere.example/a`],
    [`${acme}a`, `${acme}a`],
    ["https://me@acme.palvix.example/", undefined],
    ["https://elsewhere.example/a", undefined],
    ["data:text/html,hello", undefined],
  ];
  for (const [rawUrl, url] of moved) {
    assert.equal(canonicalizeWorkspaceUrl(rawUrl, acme, [regionalAcme, "app://x", undefined]), url, rawUrl);
  }
});

test("a URL is internal when it belongs to the service or to a known server", () => {
  const service = [PRODUCTION_ROOT];
  const internal: Parameters<typeof isInternalWorkspaceUrl>[] = [
    [`${acme}a`, [], service],
    [`https://acme.${PRODUCTION_ROOT}.:443/a`, [], service],
    [`https://${PRODUCTION_ROOT}/`, [], [DEVELOPMENT_ROOT, PRODUCTION_ROOT]],
    ["http://localhost:3000/a", [], ["localhost"]],
    [`${regionalAcme}a`, [undefined, acme]],
    ["https://acme.example:8443/a", ["https://acme.example:8443/"], service],
  ];
  for (const [url, ...known] of internal) assert.ok(isInternalWorkspaceUrl(url, ...known), url);

  const external: Parameters<typeof isInternalWorkspaceUrl>[] = [
    [acme, [`https://other.${PRODUCTION_ROOT}/`]],
    [`https://acme.${PRODUCTION_ROOT}:8443/`, [], service],
    [`https://api.${PRODUCTION_ROOT}/`, [], service],
    [`https://me@acme.${PRODUCTION_ROOT}/`, [], service],
    [`http://acme.${PRODUCTION_ROOT}/`, [], service],
    [`https://${PRODUCTION_ROOT}.elsewhere.example/`, [], service],
    ["acme", [], service],
  ];
  for (const [url, ...known] of external) assert.ok(!isInternalWorkspaceUrl(url, ...known), url);
});

test("returns the matching server URL exactly as listed", () => {
  const listed = ["not a url", "https://other.example", regionalAcme.toUpperCase(), acme];
  assert.equal(getMatchingServerUrl(`${acme}board`, listed), listed[2]);
  assert.equal(getMatchingServerUrl("https://elsewhere.example", listed), undefined);
});
