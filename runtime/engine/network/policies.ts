import { cspBypassSources, toBrowserPolicy } from "./schemes.ts";

const META = /<meta\b[^>]*http-equiv\s*=\s*["']?content-security-policy["']?[^>]*>/gi;

/**
 * Rewrites a Content Security Policy for Chromium: replaces custom schemes with their https aliases and
 * allows scripts with the stand-in's nonce. Electron's `executeInMainWorld` bypasses CSP, but here it injects
 * a script element, which needs the nonce.
 */
export function preparePolicy(policy: string, nonce: string): string {
  return toBrowserPolicy(policy)
    .split(",")
    .map((single) => admitNonce(single, nonce))
    .join(",");
}

/** Applies `preparePolicy` to the CSP `<meta>` elements in a document. */
export function preparePoliciesIn(html: string, nonce: string): string {
  return html.replaceAll(META, (element) =>
    element.replace(/(content\s*=\s*)("[^"]*"|'[^']*')/i, (_whole, name: string, quoted: string) => {
      const mark = quoted[0]!;
      return name + mark + preparePolicy(quoted.slice(1, -1), nonce) + mark;
    }),
  );
}

function admitNonce(policy: string, nonce: string): string {
  const directives = policy
    .split(";")
    .map((directive) => directive.trim().split(/\s+/))
    .filter(([name]) => name);
  admitBypassSources(directives);
  const find = (name: string) => directives.find((directive) => directive[0]!.toLowerCase() === name);
  const deciding = find("script-src-elem") ?? find("script-src");
  if (deciding) admit(deciding, nonce);
  else {
    const fallback = find("default-src");
    if (fallback) directives.push(admit(["script-src", ...fallback.slice(1)], nonce));
  }
  return directives.map((directive) => directive.join(" ")).join("; ");
}

/** Adds the schemes with the `bypassCSP` privilege to `connect-src`, so that pages can fetch from them. */
function admitBypassSources(directives: string[][]): void {
  const sources = cspBypassSources();
  const named = directives.find(([name]) => name!.toLowerCase() === "connect-src");
  const fallback = directives.find(([name]) => name!.toLowerCase() === "default-src");
  if (sources.length === 0 || (!named && !fallback)) return;
  const present = (named ?? fallback)!.slice(1).filter((source) => source.toLowerCase() !== "'none'");
  const connect = ["connect-src", ...present, ...sources];
  if (named) named.splice(0, named.length, ...connect);
  else directives.push(connect);
}

function admit(directive: string[], nonce: string): string[] {
  const sources = directive.slice(1).filter((source) => source.toLowerCase() !== "'none'");
  // Adding a nonce would disable 'unsafe-inline', which already allows the stand-in's script.
  const allowsInline =
    sources.includes("'unsafe-inline'") && !sources.some((source) => /^'(nonce-|sha\d)/.test(source));
  if (!allowsInline) sources.push(`'nonce-${nonce}'`);
  directive.splice(1, directive.length, ...sources);
  return directive;
}
