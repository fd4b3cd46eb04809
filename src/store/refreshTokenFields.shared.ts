/**
 * Refresh tokens stay in the main process. These fields are stripped from messages to pages, and actions from
 * pages that set them are rejected.
 */
const REFRESH_TOKEN_FIELD_NAMES: ReadonlySet<string> = new Set(["refreshToken", "refresh_token"]);

const MAX_DEPTH = 12;

export function omitRefreshTokenFields<Value>(value: Value, depth = 0): Value {
  if (depth > MAX_DEPTH || !value || typeof value !== "object") return value;
  if (Array.isArray(value)) return value.map((item) => omitRefreshTokenFields(item, depth + 1)) as Value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !REFRESH_TOKEN_FIELD_NAMES.has(name))
      .map(([name, item]) => [name, omitRefreshTokenFields(item, depth + 1)]),
  ) as Value;
}

export function containsNonEmptyRefreshTokenField(value: unknown, depth = 0): boolean {
  if (depth > MAX_DEPTH || !value || typeof value !== "object") return false;
  return Object.entries(value).some(
    ([name, item]) =>
      (REFRESH_TOKEN_FIELD_NAMES.has(name) && typeof item === "string" && item !== "") ||
      containsNonEmptyRefreshTokenField(item, depth + 1),
  );
}
