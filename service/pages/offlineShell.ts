import { handleBeforeDiscard } from "./router.ts";

/* The script of the cacheable shell: waits for the service, then loads the real application. */

const RETRY_MS = 1000;

/** At these paths the service itself answers with the shell, so loading them again would never end. */
const isShellPath = location.pathname === "/start" || location.pathname.includes("/__static");

async function leaveOnceReachable(): Promise<void> {
  const response = await fetch("/version.json", { cache: "no-store" }).catch(() => undefined);
  if (!response?.ok) setTimeout(leaveOnceReachable, RETRY_MS);
  else if (isShellPath) location.replace("/");
  else location.reload();
}

handleBeforeDiscard();
document.documentElement.dataset.zorbelAppRendered = "true";
setTimeout(leaveOnceReachable, RETRY_MS);
