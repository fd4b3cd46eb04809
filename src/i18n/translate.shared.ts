import i18next, { type FormatterModule } from "i18next";
import { catalogue } from "./catalogue.shared.ts";

type Leaves<Texts, Path extends string = ""> = {
  [Name in keyof Texts & string]: Texts[Name] extends string
    ? `${Path}${Name}`
    : Leaves<Texts[Name], `${Path}${Name}.`>;
}[keyof Texts & string];

type Leaf = Leaves<typeof catalogue>;
type CountedText<Key extends string> = Key extends `${infer Name}_one` ? Name : never;

/** A text of the catalogue. Counted texts are looked up without their `_one` and `_other`, with a `count`. */
export type TextKey = Leaf | CountedText<Leaf>;

export type TextValues = Readonly<Record<string, string | number | Date>>;

/** A placeholder that names a format shows a date as its language writes dates, and all else as plain text. */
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
 * Texts can be looked up as soon as this returns. The language decides about plurals and dates alone: the
 * catalogue is English.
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

/** For keys that are put together at run time: the default stands in where the catalogue has no such text. */
export function translateOr(defaultValue: string, key: string, values: TextValues = {}): string {
  return translator.t(key, { ...values, defaultValue });
}

export function isTranslatorReady(): boolean {
  return Boolean(translator.isInitialized);
}

export function getUiLanguage(): string {
  return translator.language;
}

export function getWritingDirection(): "ltr" | "rtl" {
  return translator.dir();
}

export async function changeUiLanguage(language: string): Promise<void> {
  await translator.changeLanguage(language);
}

/** The variant of English that a locale asks for; "en" for every other language. */
export function toUiLanguage(locale: string | undefined): string {
  if (!locale || !/^en(?:[-_]|$)/i.test(locale)) return "en";
  try {
    return Intl.getCanonicalLocales(locale.replaceAll("_", "-"))[0] ?? "en";
  } catch {
    return "en";
  }
}
