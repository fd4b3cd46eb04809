import { settings } from "./worldSettings.ts";

/** The value of an expression in the page's world. The page's policy knows the script by its nonce. */
export function evaluate(expression: string): unknown {
  const script = document.createElement("script");
  script.nonce = settings.nonce;
  script.textContent = `globalThis[${JSON.stringify(settings.nonce)}] = (${expression})`;
  // At the document's start there is nothing yet that could hold it.
  (document.documentElement ?? document).append(script);
  script.remove();
  const results = globalThis as unknown as Record<string, unknown>;
  const value = results[settings.nonce];
  delete results[settings.nonce];
  return value;
}
