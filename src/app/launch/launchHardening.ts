import path from "node:path";
import { resolveTrustedWindowsRoot } from "../../platform/windowsSystem.ts";

/** Switches that weaken web security, the sandbox or the protection against debugging. */
export const FORBIDDEN_PACKAGED_SWITCHES: ReadonlySet<string> = new Set([
  "allow-file-access-from-files",
  "allow-insecure-localhost",
  "allow-running-insecure-content",
  "auth-negotiate-delegate-allowlist",
  "auth-negotiate-delegate-whitelist",
  "auth-server-allowlist",
  "auth-server-whitelist",
  "browser-subprocess-path",
  "disable-blink-features",
  "disable-features",
  "disable-gpu-sandbox",
  "disable-setuid-sandbox",
  "disable-site-isolation-trials",
  "disable-web-security",
  "enable-blink-features",
  "enable-experimental-web-platform-features",
  "enable-features",
  "gpu-launcher",
  "host-resolver-rules",
  "host-rules",
  "ignore-certificate-errors",
  "ignore-certificate-errors-spki-list",
  "inspect",
  "inspect-brk",
  "js-flags",
  "load-extension",
  "log-net-log",
  "net-log-capture-mode",
  "no-sandbox",
  "no-zygote",
  "proxy-pac-url",
  "proxy-server",
  "remote-debugging-address",
  "remote-debugging-pipe",
  "remote-debugging-port",
  "renderer-cmd-prefix",
  "single-process",
  "ssl-key-log-file",
  "unsafely-treat-insecure-origin-as-secure",
  "utility-cmd-prefix",
]);

/** Any non-empty value points the sandbox at a development helper or disables it. */
const FORBIDDEN_PACKAGED_ENVIRONMENT_KEYS = ["CHROME_DEVEL_SANDBOX", "ELECTRON_DISABLE_SANDBOX"];

/** Variables that alter the behaviour of child processes or point them at credentials. */
const UNSAFE_CHILD_ENVIRONMENT_KEYS = [
  "BASH_ENV",
  "CLOUDSDK_CONFIG",
  "CURL_CA_BUNDLE",
  "DOCKER_CONFIG",
  "DYLD_FALLBACK_FRAMEWORK_PATH",
  "DYLD_FALLBACK_LIBRARY_PATH",
  "DYLD_FRAMEWORK_PATH",
  "DYLD_INSERT_LIBRARIES",
  "DYLD_LIBRARY_PATH",
  "ENV",
  "GIT_ASKPASS",
  "GIT_CONFIG_COUNT",
  "GIT_CONFIG_PARAMETERS",
  "GIT_SSH_COMMAND",
  "GPG_AGENT_INFO",
  "JAVA_TOOL_OPTIONS",
  "JDK_JAVA_OPTIONS",
  "LD_AUDIT",
  "LD_DEBUG",
  "LD_LIBRARY_PATH",
  "LD_PRELOAD",
  "KUBECONFIG",
  "OPENSSL_CONF",
  "OPENSSL_MODULES",
  "PERL5LIB",
  "PERL5OPT",
  "PYTHONHOME",
  "PYTHONINSPECT",
  "PYTHONPATH",
  "PYTHONSTARTUP",
  "RUBYLIB",
  "RUBYOPT",
  "SSLKEYLOGFILE",
  "SSL_CERT_DIR",
  "SSL_CERT_FILE",
  "SSH_AUTH_SOCK",
  "ZDOTDIR",
  "_JAVA_OPTIONS",
  "CHROME_LOG_FILE",
  "ELECTRON_ENABLE_LOGGING",
  "ELECTRON_ENABLE_STACK_DUMPING",
  "ELECTRON_LOG_FILE",
  "ELECTRON_OVERRIDE_DIST_PATH",
  "ELECTRON_RUN_AS_NODE",
  "V8_LOGFILE",
  "NODE_EXTRA_CA_CERTS",
  "NODE_OPTIONS",
  "NODE_PATH",
  "NODE_TLS_REJECT_UNAUTHORIZED",
];

const SENSITIVE_ENVIRONMENT_KEY =
  /(?:^|_)(?:API_KEY|APIKEY|AUTH|TOKEN|SECRET|PASSWORD|PRIVATE_KEY|PRIVATEKEY|CREDENTIALS?)(?:_|$)/i;

/** Returns a switch's name in lower case, or undefined for a link, a path or any other plain argument. */
export function getPackagedCommandLineSwitchName(argument: string): string | undefined {
  const mark = process.platform === "win32" ? /^(?:--|-|\/)/ : /^(?:--|-)/;
  // Chromium also ignores whitespace around an argument.
  const [text = ""] = argument.trim().split("=", 1);
  return mark.test(text) ? text.replace(mark, "").toLowerCase() : undefined;
}

function safeRuntimePath(): string {
  if (process.platform === "linux") return "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin";
  if (process.platform !== "win32") return "/usr/bin:/bin:/usr/sbin:/sbin";
  const root = resolveTrustedWindowsRoot();
  return [
    path.win32.join(root, "System32"),
    root,
    path.win32.join(root, "System32", "Wbem"),
    path.win32.join(root, "System32", "WindowsPowerShell", "v1.0"),
  ].join(";");
}

/**
 * Throws if a packaged launch would weaken renderer security. Otherwise cleans the environment that child
 * processes inherit. The environment is unchanged if it throws.
 */
export function sanitizePackagedRuntimeEnvironment(packaged: boolean): void {
  if (!packaged) return;
  if (
    process.argv
      .slice(1)
      .some((argument) => FORBIDDEN_PACKAGED_SWITCHES.has(getPackagedCommandLineSwitchName(argument) ?? ""))
  ) {
    throw new Error("Zorbel refused an unsafe packaged command-line switch");
  }
  if (FORBIDDEN_PACKAGED_ENVIRONMENT_KEYS.some((key) => process.env[key])) {
    throw new Error("Zorbel refused an unsafe packaged sandbox override");
  }
  for (const key of UNSAFE_CHILD_ENVIRONMENT_KEYS) delete process.env[key];
  for (const key of Object.keys(process.env)) {
    if (SENSITIVE_ENVIRONMENT_KEY.test(key)) delete process.env[key];
  }
  delete process.env.ZORBEL_DEV_BUNDLE;
  process.env.NODE_ENV = "production";
  if (process.platform === "win32") {
    const root = resolveTrustedWindowsRoot();
    process.env.SystemRoot = root;
    process.env.WINDIR = root;
  }
  process.env.PATH = safeRuntimePath();
}
