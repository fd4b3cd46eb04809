/**
 * Refresh tokens stay in the main process. These fields are stripped from messages to pages, and actions from
 * pages that set them are rejected.
 */
const REFRESH_TOKEN_FIELD_NAMES: ReadonlySet<string> = new Set(["refreshToken", "refresh_token"]);

const MAX_DEPTH = 12;

/*
 * IPC keeps shared references, so a small message can reach one object along billions of paths. Both walks
 * therefore visit an object again only if they reach it at a smaller depth.
 */

export function omitRefreshTokenFields<Value>(message: Value): Value {
  const copies = new Map<object, { readonly depth: number; readonly copy: object }>();
  const omit = (value: unknown, depth: number): unknown => {
    if (depth > MAX_DEPTH || !value || typeof value !== "object") return value;
    const known = copies.get(value);
    if (known && known.depth <= depth) return known.copy;
    const copy = Array.isArray(value)
      ? value.map((item) => omit(item, depth + 1))
      : Object.fromEntries(
          Object.entries(value)
            .filter(([name]) => !REFRESH_TOKEN_FIELD_NAMES.has(name))
            .map(([name, item]) => [name, omit(item, depth + 1)]),
        );
    copies.set(value, { depth, copy });
    return copy;
  };
  return omit(message, 0) as Value;
}

export function containsNonEmptyRefreshTokenField(message: unknown): boolean {
  const visitedAt = new Map<object, number>();
  const contains = (value: unknown, depth: number): boolean => {
    if (!value || typeof value !== "object" || depth >= (visitedAt.get(value) ?? MAX_DEPTH + 1)) return false;
    visitedAt.set(value, depth);
    return Object.entries(value).some(
      ([name, item]) =>
        (REFRESH_TOKEN_FIELD_NAMES.has(name) && typeof item === "string" && item !== "") ||
        contains(item, depth + 1),
    );
  };
  return contains(message, 0);
}
