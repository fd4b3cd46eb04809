import { settings } from "./worldSettings.ts";

/** Evaluates an expression in the main world, through a script element whose nonce the page's CSP allows. */
export function evaluate(expression: string): unknown {
  const script = document.createElement("script");
  script.nonce = settings.nonce;
  script.textContent = `globalThis[${JSON.stringify(settings.nonce)}] = (${expression})`;
  // `documentElement` does not exist yet at document start.
  (document.documentElement ?? document).append(script);
  script.remove();
  const results = globalThis as unknown as Record<string, unknown>;
  const value = results[settings.nonce];
  delete results[settings.nonce];
  return value;
}
