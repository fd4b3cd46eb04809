import { useEffect, useEffectEvent, useState } from "react";
import { t } from "../../i18n/translate.shared.ts";
import { CloudOffIcon } from "../icons.tsx";
import { invoke } from "./invoke.ts";

export type LoadFailure = "load" | "crash";

const FIRST_RETRY_SECONDS = 5;

interface LoadErrorProps {
  readonly failure: LoadFailure;
  readonly onReload: () => void;
}

/** Tries again by itself when the countdown ends or the network is back. */
export function LoadError({ failure, onReload }: LoadErrorProps) {
  const [seconds, setSeconds] = useState(FIRST_RETRY_SECONDS);
  const reload = useEffectEvent(onReload);

  // Workspace pages lie over this one: it can be seen only when they are out of the way.
  useEffect(() => {
    void invoke("wcv/hide-all");
    const timer = setInterval(() => setSeconds((left) => left - 1), 1000);
    addEventListener("online", reload);
    return () => {
      clearInterval(timer);
      removeEventListener("online", reload);
    };
  }, []);

  useEffect(() => {
    if (seconds <= 0) reload();
  }, [seconds]);

  const [before, countdown, after] = t("loadingError.reloadCountdown", {
    seconds: Math.max(seconds, 0),
  }).split(/<\/?countdown>/);
  return (
    <section className="notice" role="alert">
      <CloudOffIcon />
      <h1>{t(failure === "load" ? "loadingError.announcement" : "loadingError.crashAnnouncement")}</h1>
      <p>{t(failure === "load" ? "loadingError.title" : "loadingError.crashTitle")}</p>
      <button type="button" className="button" data-primary onClick={onReload}>
        {before}
        <span className="countdown">{countdown}</span>
        {after}
      </button>
    </section>
  );
}
