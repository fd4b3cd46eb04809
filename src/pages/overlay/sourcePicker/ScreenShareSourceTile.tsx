/*
 * Draws one capture source as a radio button with a preview, a name and, for a display, its size.
 * The surrounding radio group owns the selection and knows the source by its id; the tile itself
 * reports only double clicks.
 */
import { Radio } from "react-aria-components";
import { t } from "../../../i18n/translate.shared.ts";
import type { DisplayInfo, ScreenSource } from "../../../ipc/contracts/rootWindowContracts.shared.ts";
import { CheckIcon } from "../../kit/icons.tsx";
import { getDisplayName } from "./sourceSelection.ts";

interface ScreenShareSourceTileProps {
  readonly source: ScreenSource;
  readonly onShare: (source: ScreenSource) => void;
}

/** One choice of the picker. A double click shares it at once. */
export function ScreenShareSourceTile({ source, onShare }: ScreenShareSourceTileProps) {
  const { id, thumbnailDataURL, appIconDataURL, display } = source;
  const name = getDisplayName(source);
  return (
    <Radio className="source" value={id} aria-label={name} onDoubleClick={() => onShare(source)}>
      <span className="source-preview" title={name}>
        {thumbnailDataURL ? <img src={thumbnailDataURL} alt="" /> : "–"}
        <span className="source-check">
          <CheckIcon />
        </span>
      </span>
      <span className="source-caption">
        {appIconDataURL && <img src={appIconDataURL} alt="" />}
        <span className="source-name own-direction" title={name}>
          {name}
        </span>
        {display?.isPrimary && <span className="source-badge">{t("screenSharing.primaryDisplay")}</span>}
      </span>
      {display && <Resolution {...display} />}
    </Radio>
  );
}

/**
 * Shows the size in logical pixels and keeps the native size for the tooltip.
 */
function Resolution({ width, height, scaleFactor }: DisplayInfo) {
  // A factor that is not above 0 counts as 1, which avoids dividing by zero. With a factor of 2,
  // 2880 x 1800 becomes 1440 x 900; with 1.5, a width of 2560 becomes 1707.
  const toLogical = (pixels: number) => Math.round(pixels / (scaleFactor > 0 ? scaleFactor : 1));
  const size = { width: toLogical(width), height: toLogical(height) };
  return (
    <span className="source-size quiet" title={t("screenSharing.nativeResolution", { width, height })}>
      {t("screenSharing.resolution", size)}
    </span>
  );
}
