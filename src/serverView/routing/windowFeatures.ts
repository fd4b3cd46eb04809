/* Parses the features argument of `window.open`. The page chooses it, so every part is bounded. */

const MAX_WINDOW_FEATURES_LENGTH = 2048;
const MAX_WINDOW_FEATURE_PARTS = 32;
const MAX_WINDOW_FEATURE_KEY_LENGTH = 64;
const MAX_WINDOW_FEATURE_VALUE_LENGTH = 128;

const POPUP_FEATURES = [
  "popup",
  "width",
  "height",
  "left",
  "top",
  "toolbar",
  "menubar",
  "location",
  "status",
];
/**
 * Matches a whole feature name, with or without a value: `width=5, noopener` and `noreferrer=1`
 * match, `mynoopener` doesn't.
 */
const NO_OPENER_PATTERN = /(?:^|,)\s*(?:noopener|noreferrer)\s*(?:[=,]|$)/i;

export type WindowFeatureMap = ReadonlyMap<string, string>;

/** An overlong string is ignored as a whole. */
function getBoundedWindowFeatures(features: string): string {
  return features.length > MAX_WINDOW_FEATURES_LENGTH ? "" : features;
}

export function parseWindowFeatureMap(features: string): WindowFeatureMap {
  const map = new Map<string, string>();
  // The split limit drops every part after the 32nd.
  for (const part of getBoundedWindowFeatures(features).split(",", MAX_WINDOW_FEATURE_PARTS)) {
    const [rawKey = "", ...rawValue] = part.split("=");
    const key = rawKey.trim().toLowerCase();
    // Joins the rest again, so `a=b=c` keeps the value `b=c`. A bare `popup` gets the value `yes`.
    const value = rawValue.join("=").trim() || "yes";
    if (
      key &&
      key.length <= MAX_WINDOW_FEATURE_KEY_LENGTH &&
      value.length <= MAX_WINDOW_FEATURE_VALUE_LENGTH
    ) {
      // A repeated key keeps its last value.
      map.set(key, value);
    }
  }
  return map;
}

export function getWindowFeatureInt(
  map: WindowFeatureMap,
  key: string,
  fallback: number,
  minimum: number,
  maximum: number,
): number {
  // A missing key parses to NaN and takes the fallback, which is clamped as well. With limits 200
  // and 1000, `width=50` gives 200 and `width=640px` gives 640.
  const value = Number.parseInt(map.get(key) ?? "", 10);
  return Math.min(maximum, Math.max(minimum, Number.isNaN(value) ? fallback : value));
}

export function hasNoOpenerFeature(features: string): boolean {
  return NO_OPENER_PATTERN.test(getBoundedWindowFeatures(features));
}

export function hasPopupWindowFeatures(features: string): boolean {
  // Only the presence of a key counts, so `width=800` alone is enough.
  const map = parseWindowFeatureMap(features);
  return POPUP_FEATURES.some((key) => map.has(key));
}
