/*
 * Pairs reports to the main process with their answers, which arrive as document events, through a
 * random id under which each promise's resolver waits in a shared map.
 */
import { report } from "./reportSender.ts";
import { type Report, settings } from "./worldSettings.ts";

type RequestReport = Extract<Report, { id: string }>;
type WithoutId<Request> = Request extends unknown ? Omit<Request, "id"> : never;

const waiting = new Map<string, (answer: never) => void>();

document.addEventListener(settings.answer, (event) => {
  const { id, answer } = (event as CustomEvent<{ id: string; answer: never }>).detail;
  waiting.get(id)?.(answer);
  waiting.delete(id);
});

/** Sends a report that the main process answers, and resolves to the answer. */
export function requestFromMain<Answer>(request: WithoutId<RequestReport>): Promise<Answer> {
  const id = `${Math.random()}`;
  return new Promise((resolve) => {
    // Stored before the report goes out, so an answer cannot arrive ahead of its resolver.
    waiting.set(id, resolve);
    report({ ...request, id } as RequestReport);
  });
}
