import i18next, { type FormatterModule } from "i18next";
import { catalogue } from "./catalogue.shared.ts";

type Leaves<Texts, Path extends string = ""> = {
  [Name in keyof Texts & string]: Texts[Name] extends string
    ? `${Path}${Name}`
    : Leaves<Texts[Name], `${Path}${Name}.`>;
}[keyof Texts & string];

type Leaf = Leaves<typeof catalogue>;
type CountedText<Key extends string> = Key extends `${infer Name}_one` ? Name : never;

/** A catalogue key. For plurals, omit the `_one` or `_other` suffix and pass a `count`. */
export type TextKey = Leaf | CountedText<Leaf>;

export type TextValues = Readonly<Record<string, string | number | Date>>;

/** Formats placeholders like `{{day, date}}`: a `Date` in the UI language, anything else with `String`. */
const dateFormatter: FormatterModule = {
  type: "formatter",
  init() {},
  add() {},
  addCached() {},
  format: (value, _format, language) =>
    value instanceof Date && !Number.isNaN(value.getTime())
      ? new Intl.DateTimeFormat(language).format(value)
      : String(value),
};

const translator = i18next.createInstance().use(dateFormatter);

/**
 * Initialises synchronously, so `t` works as soon as this returns. `language` only affects plurals and dates,
 * because the catalogue is English only.
 */
export function setUpTranslator(language = "en"): Promise<void> {
  return translator
    .init({
      lng: language,
      fallbackLng: "en",
      resources: { en: { translation: catalogue } },
      initAsync: false,
      interpolation: { escapeValue: false },
    })
    .then(() => undefined);
}

export function t(key: TextKey, values?: TextValues): string {
  return translator.t(key, values ?? {});
}

/** Translates a key that is built at run time. Uses `defaultValue` if the catalogue has no such key. */
export function translateOr(defaultValue: string, key: string, values: TextValues = {}): string {
  return translator.t(key, { ...values, defaultValue });
}

export function getUiLanguage(): string {
  return translator.language;
}

/** Returns the language that the texts are written in, for the `lang` attribute of a generated page. */
export function getCatalogueLanguage(): string {
  return translator.resolvedLanguage ?? translator.language ?? "en";
}

export function getWritingDirection(): "ltr" | "rtl" {
  return translator.dir();
}

export async function changeUiLanguage(language: string): Promise<void> {
  await translator.changeLanguage(language);
}

/** Returns the canonical tag of an English locale (e.g. "en-GB"), or "en" for any other language. */
export function toUiLanguage(locale: string | undefined): string {
  if (!locale || !/^en(?:[-_]|$)/i.test(locale)) return "en";
  try {
    return Intl.getCanonicalLocales(locale.replaceAll("_", "-"))[0] ?? "en";
  } catch {
    return "en";
  }
}
