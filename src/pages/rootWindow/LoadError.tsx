/*
 * Draws the notice for a page that failed to load or crashed, and asks the parent to try again
 * through `onReload`. The button, a countdown and the browser's `online` event all end in the same
 * `reload` function. The countdown runs only while the notice is shown and stops after three
 * automatic attempts, but the button and the `online` event still work after that. The attempt
 * count is component state, so it lasts only as long as the parent keeps this component mounted.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { t } from "../../i18n/translate.shared.ts";
import { CloudOffIcon } from "../icons.tsx";

export type LoadFailure = "load" | "crash";

const RELOAD_COUNTDOWN_SECONDS = 60;
const CRASH_FIRST_RETRY_SECONDS = 2;
const MAX_AUTO_RELOADS = 3;
const RELOADING_STATE_MS = 4000;
const ONLINE_RETRY_MIN_DELAY_MS = 300;
const ONLINE_RETRY_MAX_DELAY_MS = 1500;

const TEXTS = {
  load: {
    title: "loadingError.announcement",
    retrying: "loadingError.title",
    exhausted: "loadingError.exhausted",
  },
  crash: {
    title: "loadingError.crashAnnouncement",
    retrying: "loadingError.crashTitle",
    exhausted: "loadingError.crashExhausted",
  },
} as const;

interface LoadErrorProps {
  readonly failure: LoadFailure;
  readonly isShown: boolean;
  onReload(): void;
}

/** Stays until the page has loaded. While somebody sees it, it tries again by itself, a few times. */
export function LoadError({ failure, isShown, onReload }: LoadErrorProps) {
  // Only the first retry after a crash comes quickly. `reload` sets the count to 60 for both kinds
  // of failure.
  const [seconds, setSeconds] = useState(
    failure === "crash" ? CRASH_FIRST_RETRY_SECONDS : RELOAD_COUNTDOWN_SECONDS,
  );
  const [attempts, setAttempts] = useState(0);
  const [isReloading, setReloading] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const isExhausted = attempts >= MAX_AUTO_RELOADS;
  const texts = TEXTS[failure];

  // Leaves `attempts` alone, so reloads from the button or the `online` event don't use up the
  // automatic ones.
  const reload = () => {
    setReloading(true);
    setSeconds(RELOAD_COUNTDOWN_SECONDS);
    onReload();
  };
  // An effect event sees the latest `seconds` and `attempts`, so the interval need not restart at
  // each tick. Starting from 2, the first tick sets 1 and the second reloads.
  const countDown = useEffectEvent(() => {
    if (seconds > 1) {
      setSeconds(seconds - 1);
      return;
    }
    setAttempts(attempts + 1);
    reload();
  });
  useReloadWhenOnline(isShown, reload);

  useEffect(() => {
    if (!isShown || isExhausted) return;
    const timer = setInterval(countDown, 1000);
    return () => clearInterval(timer);
  }, [isShown, isExhausted]);

  useEffect(() => {
    if (!isReloading) return;
    // Brings the button back if the notice is still here after four seconds. The countdown goes on
    // meanwhile.
    const timer = setTimeout(() => setReloading(false), RELOADING_STATE_MS);
    return () => clearTimeout(timer);
  }, [isReloading]);

  useEffect(() => {
    // Takes the focus only if no other element has it. This runs again when the button returns,
    // because removing a focused button leaves the focus on the body.
    const isFocusFree = !document.activeElement || document.activeElement === document.body;
    if (isShown && !isReloading && isFocusFree) button.current?.focus({ preventScroll: true });
  }, [isShown, isReloading]);

  return (
    <section className="notice">
      <CloudOffIcon />
      <div role="alert">
        <h1>{t(texts.title)}</h1>
        <p>{t(isExhausted ? texts.exhausted : texts.retrying)}</p>
      </div>
      {isReloading ? (
        <p role="status">{t("loadingError.reloading")}</p>
      ) : (
        <button ref={button} type="button" className="button" data-primary onClick={reload}>
          {isExhausted ? t("loadingError.reload") : <ReloadCountdown seconds={seconds} />}
        </button>
      )}
    </section>
  );
}

function ReloadCountdown({ seconds }: { readonly seconds: number }) {
  // The translated text marks the number with `countdown` tags. Splitting at both tags drops them
  // and leaves three parts: "In <countdown>5</countdown> s" gives "In ", "5" and " s".
  const [before, countdown, after] = t("loadingError.reloadCountdown", { seconds }).split(/<\/?countdown>/);
  return (
    <>
      {before}
      <span className="countdown">{countdown}</span>
      {after}
    </>
  );
}

/** The pages that nobody looks at come after the one on screen, and not all at once. */
function useReloadWhenOnline(isShown: boolean, reload: () => void): void {
  const reloadNow = useEffectEvent(reload);
  // Zero for the page on screen, otherwise a random delay from 300 ms to just under 1500 ms. It is
  // read when the event arrives, so it follows the current `isShown` although the listener is
  // added only once.
  const getDelay = useEffectEvent(() =>
    isShown
      ? 0
      : ONLINE_RETRY_MIN_DELAY_MS + Math.random() * (ONLINE_RETRY_MAX_DELAY_MS - ONLINE_RETRY_MIN_DELAY_MS),
  );
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const schedule = () => {
      // A second `online` event replaces the waiting timer, so a flapping connection causes one
      // reload and not several.
      clearTimeout(timer);
      timer = setTimeout(reloadNow, getDelay());
    };
    addEventListener("online", schedule);
    return () => {
      removeEventListener("online", schedule);
      clearTimeout(timer);
    };
  }, []);
}
