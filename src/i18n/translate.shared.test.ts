/*
 * Checks the translator against the real English strings, so rewording a string used here makes a
 * test fail until the expected text is changed too. A hook sets the translator up once, and the
 * tests then share that state and only read from it. Together they cover lookup by key, plural
 * choice, literal insertion of values, fallback for unknown keys, date formatting and the mapping
 * of system locales to UI languages.
 */
import assert from "node:assert/strict";
import { before, test } from "node:test";
import {
  setUpTranslator,
  type TextKey,
  type TextValues,
  t,
  toUiLanguage,
  translateOr,
} from "./translate.shared.ts";

// The language is fixed to British English because the date test expects the day before the month.
// The returned promise is dropped, not awaited, so the tests rely on lookups working as soon as
// the call returns; if set-up began loading strings asynchronously, this hook would have to wait
// for it.
before(() => {
  void setUpTranslator("en-GB");
});

/**
 * Each row is a key, its values and the exact text expected. The plural rows give the key without
 * a suffix: count 1 must pick `message_one`, and count 0 must pick `message_other`, since English
 * uses the plural for zero. The protocol row covers a placeholder with a space before its closing
 * braces. Markup must come through unescaped both with the dash, as in `{{- email}}`, and without
 * it, as in `{{name}}`, or names containing "&" would show as entities.
 */
const lookups: [TextKey, TextValues | undefined, string][] = [
  ["dialog.clipRecovery.message", { count: 1 }, "A clip recording wasn’t saved"],
  ["dialog.clipRecovery.message", { count: 0 }, "0 clip recordings weren’t saved"],
  [
    "dialog.remoteSignOutIncomplete.credential-rejected",
    undefined,
    "Signed out here, but the server session is still active. End it from account settings on another device.",
  ],
  [
    "dialog.openingExternalProtocol.message",
    { protocol: "meet:" },
    "meet: link requires an external application.",
  ],
  ["dialog.disconnectAccount.message", { email: "<b>a</b>" }, "Disconnect <b>a</b>?"],
  ["jumpList.openWorkspace", { name: "a & <i>b</i>" }, "Open a & <i>b</i>"],
  // A user-chosen workspace name is inserted literally: `$t()` and placeholders in it are not expanded.
  ["jumpList.openWorkspace", { name: "$t(common.close) {{count}}" }, "Open $t(common.close) {{count}}"],
];

// One test is registered per row while the module loads, but `t` runs inside the callback, after
// the `before` hook has set up the translator; calling it in the loop body would be too early. The
// `?? {}` serves only the test's name, so `t` still receives `undefined` for the row without
// values.
for (const [key, values, text] of lookups) {
  test(`${key} ${JSON.stringify(values ?? {})}`, () => assert.equal(t(key, values), text));
}

// The default text comes first and the key second in `translateOr`. The key here has no string, so
// the default is used and its placeholders are filled from `values`. Plain `t` has no default to
// offer and returns the key itself, which keeps a mistyped key visible on screen; the cast is
// there to let a key outside the known set reach it.
test("falls back to the interpolated default, or to the key, when a string is missing", () => {
  const values = { chosenLabel: "Desk mic", usedName: "Laptop" };
  assert.equal(
    translateOr(
      "{{- chosenLabel}} didn’t open. Recording from {{- usedName}}.",
      "nativeCard.microphoneFallback.failed",
      values,
    ),
    "Desk mic didn’t open. Recording from Laptop.",
  );
  assert.equal(t("dialog.nothingOfTheKind" as TextKey), "dialog.nothingOfTheKind");
});

// Months count from zero in `Date`, so `(2026, 1, 3)` is 3 February, and British English writes it
// as "03/02/2026". Building it from local parts keeps the day the same in whatever time zone the
// test runs. `name` asks for the date format too but holds a string, which must pass through
// unchanged as "x" and not throw or print an invalid date.
test("formats a date for the UI language when the placeholder has a format", () => {
  const values = { day: new Date(2026, 1, 3), name: "x" };
  assert.equal(translateOr("{{day, date}} {{name, date}}", "no.such.text", values), "03/02/2026 x");
});

// The cases fix how loosely a locale may be written: an underscore counts as a hyphen and letter
// case is normalised, so `en_gb` becomes "en-GB" and `EN-us` becomes "en-US". `english` guards
// against matching on the first two letters alone, and `en-` against keeping a hyphen with no
// region after it. The locale is passed as the assertion message so that a failure names the case
// that broke.
test("toUiLanguage keeps English variants and maps all other locales to en", () => {
  const cases = {
    en: "en",
    en_gb: "en-GB",
    "EN-us": "en-US",
    english: "en",
    "fr-FR": "en",
    "en-": "en",
    "": "en",
  };
  for (const [locale, language] of Object.entries(cases))
    assert.equal(toUiLanguage(locale), language, locale);
});
