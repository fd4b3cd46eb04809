/*
 * Keeps a stack of card elements in step with the state pushed by the main process, and reports
 * the stack's height back. `show` is subscribed before `ready` is called, so a state sent in
 * response to `ready` finds its listener.
 */
import type { NativeCardApi, NativeCardState } from "../../notifications/cards/nativeCardProtocol.shared.ts";
import { createCard } from "./card.ts";
import "../kit/theme.css";
import "./nativeCard.css";

declare global {
  const nativeCard: NativeCardApi;
}

const root = document.documentElement;
const stack = document.querySelector<HTMLElement>("#stack")!;
const elements = new Map<string, HTMLElement>();

const reportHeight = () => nativeCard.resize(stack.getBoundingClientRect().height);

function show({ cards, theme, lang, dir }: NativeCardState): void {
  root.dataset.colorScheme = theme;
  root.lang = lang;
  root.dir = dir;
  stack.ariaLive = cards.some(({ kind }) => kind === "call") ? "assertive" : "polite";

  const shownIds = new Set(cards.map(({ id }) => id));
  for (const [id, element] of elements) {
    if (shownIds.has(id)) continue;
    element.remove();
    elements.delete(id);
  }
  for (const card of cards) {
    // A card whose id is already shown keeps its element and its place; only a new id creates one,
    // at the end.
    if (elements.has(card.id)) continue;
    const element = createCard(card);
    elements.set(card.id, element);
    stack.append(element);
  }
  reportHeight();
}

// On Linux the window is opaque, so the cards fill it.
root.dataset.platform = new URLSearchParams(location.search).get("platform") ?? "";
new ResizeObserver(reportHeight).observe(stack);
nativeCard.onState(show);
nativeCard.ready();
