/** Returns a message for any caught value: an error's message, else `fallback`, else the value as text. */
export function getErrorMessage(error: unknown, fallback?: string): string {
  if (error instanceof Error) return error.message || fallback || "";
  return fallback ?? stringifyValue(error);
}

export function stringifyValue(value: unknown): string {
  switch (typeof value) {
    case "string":
      return value;
    case "symbol":
      return value.description ?? "";
    case "function":
      return value.name ? `[Function: ${value.name}]` : "[Function]";
    case "object":
      return value === null ? "null" : stringifyObject(value);
    default:
      return String(value);
  }
}

function stringifyObject(value: object): string {
  try {
    const json: string | undefined = JSON.stringify(value);
    if (json !== undefined) return json;
  } catch {
    // A circular reference, a nested bigint, or a `toJSON` that throws.
  }
  return Object.prototype.toString.call(value);
}

export function toError(reason: unknown, prefix = ""): Error {
  return reason instanceof Error ? reason : new Error(prefix + stringifyValue(reason));
}

/** Callers tell such errors apart by their name. */
export function createNamedError(name: string, message: string): Error {
  return Object.assign(new Error(message), { name });
}

/** Callers recognise a cancellation by the error's name alone. */
export function createAbortError(message: string): Error {
  return createNamedError("AbortError", message);
}
