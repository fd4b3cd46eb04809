/*
 * Finishes a sign-in in the browser by calling the loopback address that the link carries in its
 * data attributes. The answer is reduced to one outcome, which picks the title and text and
 * decides whether the link is shown. Without a loopback address nothing is fetched, and the page
 * opens the link itself.
 */
import { isLoopbackAnswerGenuine } from "./loopbackProof.shared.ts";

const MESSAGES = {
  accepted: ["You’re signed in", "Zorbel is finishing. You can close this tab."],
  "in-flight": ["Almost there", "Zorbel is already finishing this sign-in. You can close this tab."],
  "app-link": ["Continue in Zorbel", "If Zorbel did not come to the front, open it here."],
  refused: ["Sign-in did not complete", "Return to Zorbel to try again."],
  unreachable: ["Zorbel did not answer", "It may have been restarted. Open it to finish signing in."],
  unverified: ["That was not Zorbel", "Another program answered in its place. Start again from Zorbel."],
} as const;

type Outcome = keyof typeof MESSAGES;

const appLink = document.querySelector("a")!;
const { loopback = "", fingerprint = "" } = appLink.dataset;

async function callLoopback(): Promise<Outcome> {
  // A redirect rejects here just as a failed connection does, so both count as "unreachable".
  const answer = await fetch(loopback, { credentials: "omit", redirect: "error" }).catch(() => undefined);
  if (!answer) return "unreachable";
  if (answer.status !== 200 && answer.status !== 202) return "refused";
  const state = new URL(loopback).searchParams.get("state")!;
  // The state comes from the called URL, not from the answer, so the signature must match this
  // very sign-in.
  if (!(await isLoopbackAnswerGenuine(answer, state, fingerprint))) return "unverified";
  return answer.status === 200 ? "accepted" : "in-flight";
}

const outcome = loopback ? await callLoopback() : "app-link";
const [title, text] = MESSAGES[outcome];
document.title = title;
document.querySelector("h1")!.textContent = title;
document.querySelector("[role=status]")!.textContent = text;
document.body.dataset.outcome = outcome;
// The link stays only where opening it by hand can still help. After "refused" or "unverified",
// for example, it is hidden.
appLink.hidden = outcome !== "app-link" && outcome !== "unreachable";
if (outcome === "app-link") location.href = appLink.href;
