import { isTranslatorReady, type TextValues, translateOr } from "../i18n/translate.shared.ts";

function fillPlaceholders(text: string, values: TextValues): string {
  return text.replace(/\{\{(\w+)\}\}/g, (placeholder, name: string) => String(values[name] ?? placeholder));
}

/** Translates `key`, or fills the placeholders of `defaultText` if the catalogue has no such text. */
export function notifierText(key: string, defaultText: string, values: TextValues = {}): string {
  const text = isTranslatorReady() ? translateOr("", key, values) : "";
  return text && text !== key ? text : fillPlaceholders(defaultText, values);
}
