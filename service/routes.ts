export interface Route<Endpoint> {
  readonly endpoint: Endpoint;
  /** The decoded values of the path's ":name" segments. */
  readonly parameters: Readonly<Record<string, string>>;
}

/** Returns a function that finds a "METHOD /path/:name" entry for a request. The first match wins. */
export function createRouteFinder<Endpoint>(routes: Readonly<Record<string, Endpoint>>) {
  const patterns = Object.entries(routes).map(([route, endpoint]) => ({
    endpoint,
    pattern: new RegExp(`^${route.replaceAll(/:(\w+)/g, "(?<$1>[^/]+)")}$`),
  }));
  return ({ method, url }: Pick<Request, "method" | "url">): Route<Endpoint> | undefined => {
    for (const { endpoint, pattern } of patterns) {
      const match = pattern.exec(`${method} ${new URL(url).pathname}`);
      if (!match) continue;
      const parameters = Object.entries(match.groups ?? {}).map(([name, value]) => [
        name,
        decodeURIComponent(value),
      ]);
      return { endpoint, parameters: Object.fromEntries(parameters) };
    }
    return undefined;
  };
}
