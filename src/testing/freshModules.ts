import { registerHooks } from "node:module";

/*
 * Gives a test its own instances of our modules, as a new process would have. Node caches a module by its
 * URL, so each set of instances has a query of its own, which the hook passes on to everything those modules
 * import.
 */

export interface FreshModulesOptions {
  /** Limits the new instances to the module URLs that match. All other modules are shared with the test. */
  readonly only?: RegExp;
  /** URL of the module that the new instances get when they import "electron". */
  readonly electron?: string;
}

/** Imports a module into one set of instances. Loading the same module twice returns the same instance. */
export type LoadModule = <Module>(specifier: string) => Promise<Module>;

const FRESH_QUERY = /\?fresh=\d+$/;

const optionsByQuery = new Map<string, FreshModulesOptions>();

const isOurModule = (url: string) => url.startsWith("file:") && !url.includes("/node_modules/");

registerHooks({
  resolve(specifier, context, nextResolve) {
    const query = FRESH_QUERY.exec(context.parentURL ?? "")?.[0];
    if (!query) return nextResolve(specifier, context);
    const { only, electron } = optionsByQuery.get(query) ?? {};
    // There is one stand-in for the whole test process, so that the test can observe and control it.
    if (specifier === "electron") {
      return electron ? { url: electron, shortCircuit: true } : nextResolve(specifier, context);
    }
    const resolved = nextResolve(specifier, context);
    const isFresh = isOurModule(resolved.url) && (only?.test(resolved.url) ?? true);
    return isFresh ? { ...resolved, url: resolved.url + query } : resolved;
  },
});

/** Starts a new set of module instances. Relative specifiers resolve against `base`, the caller's URL. */
export function freshModules(base: string, options: FreshModulesOptions = {}): LoadModule {
  const query = `?fresh=${optionsByQuery.size + 1}`;
  optionsByQuery.set(query, options);
  return (specifier) => import(`${new URL(specifier, base)}${query}`);
}
