import * as z from "zod/mini";

/** Thrown to refuse a request. `key` is the error key that the client sees. */
export class Refusal extends Error {
  readonly status: number;
  readonly key: string;

  constructor(status: number, key: string, message: string) {
    super(message);
    this.status = status;
    this.key = key;
  }
}

const NOT_CACHED = { "cache-control": "no-store" };

export function createSuccess(data: object, status = 200): Response {
  return Response.json({ success: true, data }, { status, headers: NOT_CACHED });
}

export function createFailure({
  status,
  key,
  message,
}: Pick<Refusal, "status" | "key" | "message">): Response {
  return Response.json({ success: false, errors: [{ key, message }] }, { status, headers: NOT_CACHED });
}

/** Parses input by a schema, and refuses the request if it does not fit. */
export function parseInput<T>(schema: z.ZodMiniType<T>, input: unknown): T {
  const result = z.safeParse(schema, input);
  if (result.success) return result.data;
  const names = result.error.issues.flatMap((issue) =>
    issue.code === "unrecognized_keys" ? issue.keys : issue.path.join("."),
  );
  throw new Refusal(400, "INVALID_REQUEST", `Missing, unknown or malformed: ${names.join(", ") || "body"}`);
}

/** Returns undefined for text that is not JSON, which no schema accepts. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function parseQuery<T>(schema: z.ZodMiniType<T>, { searchParams }: URL): T {
  const doubled = [...searchParams.keys()].find((name) => searchParams.getAll(name).length > 1);
  if (doubled !== undefined) throw new Refusal(400, "INVALID_REQUEST", `Given more than once: ${doubled}`);
  return parseInput(schema, Object.fromEntries(searchParams));
}

export async function parseJsonBody<T>(schema: z.ZodMiniType<T>, request: Request): Promise<T> {
  if (request.headers.get("content-type")?.split(";")[0] !== "application/json")
    throw new Refusal(415, "UNSUPPORTED_MEDIA_TYPE", "The body must be sent as application/json");
  return parseInput(schema, parseJson(await request.text()));
}

export function refuseCookies({ headers }: Request): void {
  if (headers.has("cookie"))
    throw new Refusal(400, "COOKIES_NOT_ALLOWED", "This request must carry no cookies");
}

export const readBearerToken = ({ headers }: Request) =>
  /^Bearer (\S+)$/.exec(headers.get("authorization") ?? "")?.[1];

/** Returns every value that the request's cookies have under this name. */
export function readCookies({ headers }: Request, name: string): string[] {
  return (headers.get("cookie") ?? "")
    .split(/;\s*/)
    .filter((pair) => pair.startsWith(`${name}=`))
    .map((pair) => pair.slice(name.length + 1));
}
