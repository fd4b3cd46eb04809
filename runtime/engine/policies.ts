import { toBrowserPolicy, unboundSources } from "./schemes.ts";

const META = /<meta\b[^>]*http-equiv\s*=\s*["']?content-security-policy["']?[^>]*>/gi;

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

/** The same for the policies that a document brings in itself. */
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
  admitUnbound(directives);
  const find = (name: string) => directives.find((directive) => directive[0]!.toLowerCase() === name);
  const deciding = find("script-src-elem") ?? find("script-src");
  if (deciding) admit(deciding, nonce);
  else {
    const fallback = find("default-src");
    if (fallback) directives.push(admit(["script-src", ...fallback.slice(1)], nonce));
  }
  return directives.map((directive) => directive.join(" ")).join("; ");
}

/** Some of the application's schemes are above every policy; pages reach them by fetching. */
function admitUnbound(directives: string[][]): void {
  const sources = unboundSources();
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
  // Beside a nonce the browser ignores a general leave for inline scripts, which covers ours too.
  const allowsInline =
    sources.includes("'unsafe-inline'") && !sources.some((source) => /^'(nonce-|sha\d)/.test(source));
  if (!allowsInline) sources.push(`'nonce-${nonce}'`);
  directive.splice(1, directive.length, ...sources);
  return directive;
}
