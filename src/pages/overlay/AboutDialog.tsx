/*
 * Shows the app's mark, name, version and release date in the shared dialog frame. The version
 * comes from an atom, the date from a build-time constant.
 */
import { getUiLanguage, t } from "../../i18n/translate.shared.ts";
import { appVersionAtom } from "../../state/live/appVersion.shared.ts";
import { ZorbelMark } from "../kit/icons.tsx";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { OverlayDialog } from "./OverlayDialog.tsx";
import { formatReleaseDate } from "./releaseDate.ts";

const ZORBEL_APP_NAME = "Zorbel";

/** Defined at build time. */
declare const APP_RELEASE_DATE: string;

export function AboutDialog() {
  const version = useAtomValue(appVersionAtom);
  // Undefined unless the constant is a real YYYY-MM-DD date; the line is then left out, as is the
  // version line while there is no version.
  const releaseDate = formatReleaseDate(APP_RELEASE_DATE, getUiLanguage());
  return (
    <OverlayDialog dialog="about" title={t("menus.about", { appName: ZORBEL_APP_NAME })} isTitleHidden>
      <ZorbelMark />
      <p className="wordmark">{ZORBEL_APP_NAME}</p>
      {version && <p className="selectable">{t("dialog.about.version", { version })}</p>}
      {releaseDate && <p className="selectable quiet">{t("dialog.about.released", { date: releaseDate })}</p>}
    </OverlayDialog>
  );
}
