import { useEffect } from "react";
import { startupFailure } from "../../i18n/en/startupFailure.shared.ts";
import { Button } from "../kit/Button.tsx";
import { hideWorkspaceViews } from "./panes/viewRequests.ts";

/** Reads its strings directly from the catalogue, because the translator may be what failed to start. */
export function StartupFailure({ onMounted }: { readonly onMounted: () => void }) {
  useEffect(hideWorkspaceViews, []);
  useEffect(onMounted, [onMounted]);
  return (
    <main className="notice" role="alert">
      <h1>{startupFailure.title}</h1>
      <p>{startupFailure.detail}</p>
      <Button onClick={() => location.reload()}>{startupFailure.reload}</Button>
    </main>
  );
}
