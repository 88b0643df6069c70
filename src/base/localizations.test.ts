import assert from "node:assert/strict";
import { test } from "node:test";
import {
  AppLocalizations,
  localeForLanguageTag,
  NimbrelDriveLocalizations,
  NimbrelPagesLocalizations,
} from "./localizations.ts";

test("each area shows the nearest language that it has", () => {
  const cases: [locale: Intl.Locale, pages: string, drive: string][] = [
    [localeForLanguageTag("zh-Hant"), "30 秒後重發", "2 项没删掉：x"],
    [localeForLanguageTag("zh-Hans"), "30 秒后重发", "2 项没删掉：x"],
    [new Intl.Locale("zh-TW"), "30 秒后重发", "2 项没删掉：x"],
    [localeForLanguageTag("en"), "Resend in 30s", "2 items were not deleted: x"],
  ];
  for (const [locale, pages, drive] of cases) {
    assert.equal(NimbrelPagesLocalizations.delegate.load(locale).resendIn(30), pages);
    assert.equal(NimbrelDriveLocalizations.delegate.load(locale).itemsNotDeleted(2, "x"), drive);
  }
});

test("a language without texts is refused by name", () => {
  const french = new Intl.Locale("fr");
  assert.equal(AppLocalizations.delegate.isSupported(french), false);
  assert.throws(
    () => AppLocalizations.delegate.load(french),
    /^RangeError: AppLocalizations.* unsupported locale "fr"\./,
  );
});
