import { toBrowserPolicy } from "./schemes.ts";

/**
 * A page's policy as the browser gets it: with the application's schemes under their alias, and with leave for
 * one script. Electron's `executeInMainWorld` is above any policy; here its function comes as a script element,
 * which the policy has to know by its nonce. Everything else stays as strict as it is.
 */
export function preparePolicy(policy: string, nonce: string): string {
  return toBrowserPolicy(policy)
    .split(",")
    .map((single) => admitNonce(single, nonce))
    .join(",");
}

function admitNonce(policy: string, nonce: string): string {
  const directives = policy
    .split(";")
    .map((directive) => directive.trim().split(/\s+/))
    .filter(([name]) => name);
  const find = (name: string) => directives.find((directive) => directive[0]!.toLowerCase() === name);
  const deciding = find("script-src-elem") ?? find("script-src");
  if (deciding) admit(deciding, nonce);
  else {
    const fallback = find("default-src");
    if (fallback) directives.push(admit(["script-src", ...fallback.slice(1)], nonce));
  }
  return directives.map((directive) => directive.join(" ")).join("; ");
}

function admit(directive: string[], nonce: string): string[] {
  const sources = directive.slice(1).filter((source) => source.toLowerCase() !== "'none'");
  // Beside a nonce the browser ignores a general leave for inline scripts, which covers ours too.
  const allowsInline =
    sources.includes("'unsafe-inline'") && !sources.some((source) => /^'(nonce-|sha\d)/.test(source));
  if (!allowsInline) sources.push(`'nonce-${nonce}'`);
  directive.splice(1, directive.length, ...sources);
  return directive;
}
