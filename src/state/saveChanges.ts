import { app, dialog } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { getState, subscribeState } from "../store/store.shared.ts";
import {
  getPersistableSnapshot,
  type PersistableSnapshot,
  selectPersistableValues,
} from "./persistableState.ts";
import { persistValues, persistValuesSoon } from "./persistence.ts";
import { subscribePersistedAtoms } from "./settings/settings.shared.ts";

const logger = createLogger("app/data");

/** Saves the state now and after every later change. */
export function saveEveryChange(): void {
  recordSave(persistValues(getPersistableSnapshot()));
  subscribePersistableSnapshot((snapshot) => persistValuesSoon(snapshot, recordSave));
}

/** Calls the listener only when persisted state changes. Returns an unsubscribe function. */
function subscribePersistableSnapshot(listener: (snapshot: PersistableSnapshot) => void): () => void {
  let slices = selectPersistableValues(getState());
  const undoState = subscribeState(() => {
    const next = selectPersistableValues(getState());
    if (next === slices) return;
    slices = next;
    listener(getPersistableSnapshot());
  });
  const undoAtoms = subscribePersistedAtoms(() => listener(getPersistableSnapshot()));
  return () => {
    undoState();
    undoAtoms();
  };
}

const PERSIST_FAILURES_BEFORE_WARNING = 3;

let consecutiveFailures = 0;
let hasWarned = false;

function recordSave(isSaved: boolean): void {
  consecutiveFailures = isSaved ? 0 : consecutiveFailures + 1;
  if (consecutiveFailures < PERSIST_FAILURES_BEFORE_WARNING || hasWarned) return;
  hasWarned = true;
  warnAboutPersistFailures().catch((error) => {
    logger.error("Failed to show the saved-data write warning:", error);
  });
}

async function warnAboutPersistFailures(): Promise<void> {
  await dialog.showMessageBox({
    type: "warning",
    title: t("dialog.savedDataWriteFailed.title"),
    message: t("dialog.savedDataWriteFailed.message"),
    detail: t("dialog.savedDataWriteFailed.detail", { path: app.getPath("userData") }),
    buttons: [t("dialog.savedDataWriteFailed.ok")],
    noLink: true,
  });
}
