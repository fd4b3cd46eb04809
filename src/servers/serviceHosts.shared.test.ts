/*
 * Checks how host names are sorted into workspaces, reserved service hosts and sign-in
 * authorities, and which root domains and server URLs are accepted. The hosts are built from the
 * configured names, so the cases follow a change of configuration. The first test pins what the
 * rules and the later cases assume about those names. The selected root domain is module state,
 * which one test changes and then puts back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as names from "../palvixProtocol/serviceHostNames.shared.ts";
import {
  getRootDomain,
  getZorbelAuthAuthorityForWorkspaceHostname,
  getZorbelAuthRootDomainForHostname,
  getZorbelAuthRootDomainForProductRoot,
  getZorbelWorkspaceOriginIdentity,
  hasRequiredProductionWorkspaceAuthorityBinding,
  hostnameMatchesDomain,
  isLoopbackHost,
  isZorbelNonWorkspaceServiceHostname,
  KNOWN_ROOT_DOMAINS,
  normalizePalvixRootDomain,
  parseWorkspaceServerAuthority,
  setRootDomain,
  ZORBEL_AUTH_AUTHORITIES_LONGEST_FIRST,
  ZORBEL_NON_WORKSPACE_SERVICE_HOSTS,
  ZORBEL_NON_WORKSPACE_SERVICE_LABELS,
} from "./serviceHosts.shared.ts";

const { PRODUCTION_ROOT, DEVELOPMENT_ROOT, SIBLING_ROOT, REGIONAL_AUTHORITY } = names;
const [retiredRoot] = names.RETIRED_REGIONAL_ROOTS;
const [exception] = names.PRODUCTION_LABEL_EXCEPTIONS;

test("the configured host names satisfy the assumptions of the host rules", () => {
  const label = (host: string) => host.split(".")[0]!;
  // Skips the first label and its dot, so `api.x.y` gives `x.y`.
  const parent = (host: string) => host.slice(label(host).length + 1);
  for (const root of KNOWN_ROOT_DOMAINS) assert.equal(root.split(".").length, 2);
  assert.equal(new Set(KNOWN_ROOT_DOMAINS).size, 3);
  // The sets drop duplicates, so these sizes count distinct names and must change with the
  // configured lists.
  assert.equal(ZORBEL_NON_WORKSPACE_SERVICE_LABELS.size, 24);
  assert.equal(ZORBEL_NON_WORKSPACE_SERVICE_HOSTS.size, 13);
  // The sort is by length, so the regional authority has to be longer than both auth roots to come
  // first.
  assert.equal(ZORBEL_AUTH_AUTHORITIES_LONGEST_FIRST[0], REGIONAL_AUTHORITY);

  const underProduction = [REGIONAL_AUTHORITY, ...names.RETIRED_REGIONAL_ROOTS, names.PRODUCTION_API_HOST];
  // The production API host is not in the reserved host set, so its label alone keeps it from
  // counting as a workspace.
  for (const host of underProduction) {
    assert.equal(parent(host), PRODUCTION_ROOT);
    assert.ok(ZORBEL_NON_WORKSPACE_SERVICE_LABELS.has(label(host)), host);
  }
  for (const host of [...names.RESERVED_DEVELOPMENT_HOSTS, names.DEVELOPMENT_API_HOST]) {
    assert.equal(parent(host), DEVELOPMENT_ROOT);
    assert.ok(ZORBEL_NON_WORKSPACE_SERVICE_LABELS.has(label(host)), host);
  }
  // These labels are not reserved in general, so a documentation host is recognised only by its
  // full name.
  for (const host of names.DOCUMENTATION_HOSTS) {
    assert.equal(parent(host), PRODUCTION_ROOT);
    assert.ok(!ZORBEL_NON_WORKSPACE_SERVICE_LABELS.has(label(host)), host);
  }
  // An excepted label is still a reserved one. The exception applies directly under the production
  // root, while the development host is reserved by its full name.
  for (const reserved of names.PRODUCTION_LABEL_EXCEPTIONS) {
    assert.ok(ZORBEL_NON_WORKSPACE_SERVICE_LABELS.has(reserved));
    assert.ok(ZORBEL_NON_WORKSPACE_SERVICE_HOSTS.has(`${reserved}.${DEVELOPMENT_ROOT}`));
  }
});

test("normalises a typed root domain, or rejects it with a reason", () => {
  // One dot is dropped at each end after trimming. The bracketed IPv6 address skips the label
  // check, which its brackets and colons would fail.
  const accepted = {
    [`  .${PRODUCTION_ROOT.toUpperCase()}. `]: PRODUCTION_ROOT,
    [`feature-7.${DEVELOPMENT_ROOT}`]: `feature-7.${DEVELOPMENT_ROOT}`,
    [SIBLING_ROOT]: SIBLING_ROOT,
    "[::1]": "[::1]",
    "127.0.0.1": "127.0.0.1",
    localhost: "localhost",
  };
  for (const [typed, domain] of Object.entries(accepted)) {
    assert.equal(normalizePalvixRootDomain(typed), domain);
  }

  const required = "Root domain is required.";
  const invalid = "Root domain must be a valid host name.";
  const notOnlyHost = "Root domain must be a host name only.";
  const foreign = "Root domain must be a Zorbel environment.";
  const refused: [string, string][] = [
    [" . ", required],
    ["::1", invalid],
    ["127.0.0.256", invalid],
    [`under_score.${DEVELOPMENT_ROOT}`, invalid],
    [`${"a".repeat(64)}.${DEVELOPMENT_ROOT}`, invalid],
    [`${"a.".repeat(130)}${DEVELOPMENT_ROOT}`, invalid],
    [`${PRODUCTION_ROOT}:443`, notOnlyHost],
    [`${PRODUCTION_ROOT}/`, notOnlyHost],
    [`${PRODUCTION_ROOT}?a`, notOnlyHost],
    [`me@${PRODUCTION_ROOT}`, notOnlyHost],
    [`bücher.${DEVELOPMENT_ROOT}`, notOnlyHost],
    ["[::2]", foreign],
    [REGIONAL_AUTHORITY, foreign],
    ["elsewhere.example", foreign],
  ];
  for (const [typed, message] of refused) {
    assert.throws(() => normalizePalvixRootDomain(typed), { message }, typed);
  }
});

test("keeps the current root domain when a new one is rejected", () => {
  setRootDomain(DEVELOPMENT_ROOT);
  assert.throws(() => setRootDomain("elsewhere.example"));
  // Validation throws before the assignment. Development is not the initial value, so a fallback
  // to the default would also fail here.
  assert.equal(getRootDomain(), DEVELOPMENT_ROOT);
  // Restores the initial value for code that runs later in the same process.
  setRootDomain(PRODUCTION_ROOT);
});

test("distinguishes loopback hosts from look-alikes", () => {
  for (const host of ["[::1]", "::1", " LOCALHOST ", "app.localhost", "127.255.255.255", "127.0.0.01"]) {
    assert.ok(isLoopbackHost(host), host);
  }
  for (const host of ["127.0.0.256", "128.0.0.1", "localhost.example", "127.0.0.1.example", "notlocalhost"]) {
    assert.ok(!isLoopbackHost(host), host);
  }
});

test("classifies a host as a workspace, a reserved service host or neither", () => {
  const authorityOf = (host: string) => getZorbelAuthAuthorityForWorkspaceHostname(host, host.split(".")[0]!);
  const workspaces: [string, string][] = [
    [`acme.${PRODUCTION_ROOT}`, PRODUCTION_ROOT],
    [`ACME.${DEVELOPMENT_ROOT}`, DEVELOPMENT_ROOT],
    [`acme.${REGIONAL_AUTHORITY}`, REGIONAL_AUTHORITY],
    [`${exception}.${PRODUCTION_ROOT}`, PRODUCTION_ROOT],
  ];
  for (const [host, authority] of workspaces) assert.equal(authorityOf(host), authority, host);

  // Under the regional authority the prefix below production has two labels, so the exception does
  // not match and the first label is checked as usual. `acme` is not a reserved label, so only the
  // rule for retired roots catches it there.
  const reserved = [
    `api.${PRODUCTION_ROOT}`,
    `api.${REGIONAL_AUTHORITY}`,
    `${exception}.${DEVELOPMENT_ROOT}`,
    `${exception}.${REGIONAL_AUTHORITY}`,
    REGIONAL_AUTHORITY,
    retiredRoot,
    `acme.${retiredRoot}`,
    names.DOCUMENTATION_HOSTS[0],
  ];
  for (const host of reserved) {
    assert.ok(isZorbelNonWorkspaceServiceHostname(host), host);
    assert.equal(authorityOf(host), undefined, host);
  }

  // Neither answer implies the other: a false result from the reserved check does not make a host
  // a workspace. The final dot makes strict normalisation give up, so even `api` is not reported
  // as reserved.
  const neither = [PRODUCTION_ROOT, `acme.api.${PRODUCTION_ROOT}`, `api.${PRODUCTION_ROOT}.`, "acme.example"];
  for (const host of neither) {
    assert.ok(!isZorbelNonWorkspaceServiceHostname(host), host);
    assert.equal(authorityOf(host), undefined, host);
  }
});

test("gives a workspace the same origin identity under every authority", () => {
  const identity = `https://acme.${PRODUCTION_ROOT}`;
  // The regional authority maps to the production root, which replaces it in the key. The URL
  // parser drops port 443 as the https default, and the path and query are ignored.
  for (const origin of [
    identity,
    `https://acme.${REGIONAL_AUTHORITY}`,
    `https://acme.${REGIONAL_AUTHORITY}:443/a?b`,
  ]) {
    assert.equal(getZorbelWorkspaceOriginIdentity(origin), identity, origin);
  }
  for (const origin of [
    `http://acme.${PRODUCTION_ROOT}`,
    `https://acme.${PRODUCTION_ROOT}:8443`,
    `https://acme.${PRODUCTION_ROOT}.`,
    `https://a.b.${PRODUCTION_ROOT}`,
    `https://user@acme.${PRODUCTION_ROOT}`,
    `https://api.${PRODUCTION_ROOT}`,
    "acme",
  ]) {
    assert.equal(getZorbelWorkspaceOriginIdentity(origin), undefined, origin);
  }
});

test("maps each host to its auth root domain", () => {
  // Unlike the workspace checks, this lookup ignores a final dot.
  assert.equal(getZorbelAuthRootDomainForHostname(`acme.${DEVELOPMENT_ROOT}.`), DEVELOPMENT_ROOT);
  // The regional host is in the reserved set too, but being an authority exempts it from the
  // refusal that documentation hosts get.
  assert.equal(getZorbelAuthRootDomainForHostname(REGIONAL_AUTHORITY), PRODUCTION_ROOT);
  assert.equal(getZorbelAuthRootDomainForHostname(names.DOCUMENTATION_HOSTS[0]), undefined);
  assert.equal(getZorbelAuthRootDomainForHostname(SIBLING_ROOT), undefined);
  assert.equal(getZorbelAuthRootDomainForProductRoot(SIBLING_ROOT), PRODUCTION_ROOT);
  assert.equal(getZorbelAuthRootDomainForProductRoot("localhost"), PRODUCTION_ROOT);
  assert.equal(getZorbelAuthRootDomainForProductRoot(`x.${DEVELOPMENT_ROOT}`), DEVELOPMENT_ROOT);
  assert.ok(hostnameMatchesDomain(`Acme.${PRODUCTION_ROOT}.`, PRODUCTION_ROOT));
  // The text ends with the root domain, but a match needs a dot before it.
  assert.ok(!hostnameMatchesDomain(`evil-${PRODUCTION_ROOT}`, PRODUCTION_ROOT));
});

test("accepts only a bare https or loopback URL as a server authority", () => {
  const authorities = {
    [PRODUCTION_ROOT]: `https://${PRODUCTION_ROOT}/`,
    [`HTTPS://${PRODUCTION_ROOT}:443/`]: `https://${PRODUCTION_ROOT}/`,
    "http://localhost:3000": "http://localhost:3000/",
    "127.0.0.1:8443": "https://127.0.0.1:8443/",
  };
  for (const [value, href] of Object.entries(authorities)) {
    assert.equal(parseWorkspaceServerAuthority(value)?.href, href);
  }
  for (const value of [
    `http://${PRODUCTION_ROOT}`,
    `${PRODUCTION_ROOT}:8443`,
    `${PRODUCTION_ROOT}/path`,
    `https://me@${PRODUCTION_ROOT}`,
    "ftp://localhost",
    "",
  ]) {
    assert.equal(parseWorkspaceServerAuthority(value), undefined, value);
  }
  assert.ok(hasRequiredProductionWorkspaceAuthorityBinding(exception, PRODUCTION_ROOT));
  assert.ok(!hasRequiredProductionWorkspaceAuthorityBinding(exception, `https://${DEVELOPMENT_ROOT}`));
  // A missing server URL is parsed as empty text, which yields no authority, so an excepted label
  // is refused. Other labels pass without a server.
  assert.ok(!hasRequiredProductionWorkspaceAuthorityBinding(exception));
  assert.ok(hasRequiredProductionWorkspaceAuthorityBinding("acme"));
});
