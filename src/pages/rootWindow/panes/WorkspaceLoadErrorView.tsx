import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { MS_PER_SECOND } from "../../../lang/time.shared.ts";
import { Button } from "../../kit/Button.tsx";
import { ServerIcon } from "../../kit/icons.tsx";
import type { FailureKind } from "./paneLoadState.ts";

const RELOAD_COUNTDOWN_SECONDS = 60;
const CRASH_FIRST_RETRY_SECONDS = 2;
const MAX_AUTO_RELOADS = 3;
const RELOADING_STATE_MS = 4000;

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

interface WorkspaceLoadErrorViewProps {
  readonly failureKind: FailureKind | undefined;
  /** True to leave the reload to the user. */
  readonly isFormAnswer: boolean;
  readonly isVisible: boolean;
  onReload(): void;
}

/**
 * Shown in place of a page that failed to load or crashed. While visible, it reloads automatically up to
 * `MAX_AUTO_RELOADS` times. It stays mounted between failures so that it keeps the attempt count.
 */
export function WorkspaceLoadErrorView(props: WorkspaceLoadErrorViewProps) {
  const { failureKind, isFormAnswer, isVisible, onReload } = props;
  const [seconds, setSeconds] = useState(RELOAD_COUNTDOWN_SECONDS);
  const [attempts, setAttempts] = useState(0);
  const [isReloading, setReloading] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const isShown = isVisible && failureKind !== undefined;
  const isExhausted = attempts >= MAX_AUTO_RELOADS;
  const isCountingDown = isShown && !isExhausted && !isFormAnswer;
  if (isReloading && !failureKind) setReloading(false);

  const reload = () => {
    setReloading(true);
    setSeconds(RELOAD_COUNTDOWN_SECONDS);
    onReload();
  };
  const countDown = useEffectEvent((elapsedSeconds: number) => {
    if (seconds > elapsedSeconds) {
      setSeconds(seconds - elapsedSeconds);
      return;
    }
    setAttempts(attempts + 1);
    reload();
  });

  useLayoutEffect(() => {
    if (failureKind === "crash" && attempts === 0) setSeconds(CRASH_FIRST_RETRY_SECONDS);
  }, [failureKind, attempts]);

  useEffect(() => {
    if (!isCountingDown) return;
    let countedUntil = performance.now();
    // Chromium runs the timers of a page that has been hidden for five minutes only once a minute.
    const timer = setInterval(() => {
      const elapsedSeconds = Math.round((performance.now() - countedUntil) / MS_PER_SECOND);
      countedUntil += elapsedSeconds * MS_PER_SECOND;
      countDown(elapsedSeconds);
    }, MS_PER_SECOND);
    return () => clearInterval(timer);
  }, [isCountingDown]);

  useEffect(() => {
    if (!isReloading) return;
    const timer = setTimeout(() => setReloading(false), RELOADING_STATE_MS);
    return () => clearTimeout(timer);
  }, [isReloading]);

  useEffect(() => {
    const isFocusFree = !document.activeElement || document.activeElement === document.body;
    if (isShown && !isReloading && isFocusFree) button.current?.focus({ preventScroll: true });
  }, [isShown, isReloading]);

  if (!isShown) return null;
  const texts = TEXTS[failureKind];
  const explanation = isExhausted ? texts.exhausted : texts.retrying;
  return (
    <section className="notice">
      <div className="notice-tile">
        <ServerIcon />
      </div>
      <div role="alert">
        <h1>{t(texts.title)}</h1>
        {!isFormAnswer && <p>{t(explanation)}</p>}
      </div>
      {isReloading ? (
        <p role="status">
          <span className="spinner" />
          {t("loadingError.reloading")}
        </p>
      ) : (
        // A fixed name, because screen readers announce each change of the focused button's name.
        <Button ref={button} aria-label={t("loadingError.reload")} onClick={reload}>
          {isCountingDown ? <ReloadCountdown seconds={seconds} /> : t("loadingError.reload")}
        </Button>
      )}
    </section>
  );
}

function ReloadCountdown({ seconds }: { readonly seconds: number }) {
  const [before, countdown, after] = t("loadingError.reloadCountdown", { seconds }).split(/<\/?countdown>/);
  // One element, or the button's flex gap would separate the number from its parentheses.
  return (
    <span>
      {before}
      <span className="countdown">{countdown}</span>
      {after}
    </span>
  );
}
