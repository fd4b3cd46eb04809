/** Releases the connection of a response whose body is not needed. Never fails and does not wait. */
export function discardBody({ body }: Partial<Pick<Response, "body">>): void {
  body?.cancel().catch(() => {});
}
