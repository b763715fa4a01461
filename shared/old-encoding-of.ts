/**
 * Finds the encoding by script first, then by language, and falls back to windows-1252. The order
 * matters for languages with two scripts: "sr" is completed to Cyrillic and gives windows-1251,
 * while "sr-Latn" gets windows-1250 by its language.
 */
const BY_SCRIPT: Readonly<Record<string, string>> = {
  Arab: "windows-1256",
  Cyrl: "windows-1251",
  Grek: "windows-1253",
  Hans: "gbk",
  Hant: "big5",
  Hebr: "windows-1255",
  Jpan: "shift_jis",
  Kore: "euc-kr",
  Thai: "windows-874",
};
const BY_LANGUAGE: Readonly<Record<string, string>> = {
  ...nameEach("windows-1250", ["bs", "cs", "hr", "hu", "pl", "ro", "sk", "sl", "sq", "sr"]),
  ...nameEach("windows-1254", ["az", "tr", "uz"]),
  ...nameEach("windows-1257", ["et", "lt", "lv"]),
  vi: "windows-1258",
};

/** In which encoding Windows wrote texts of a language before there was Unicode. */
export function oldEncodingOf(locale: string): string {
  // Adds the likely script: "zh-TW" becomes Hant, thus big5. A malformed locale throws a
  // RangeError.
  const { script = "", language } = new Intl.Locale(locale).maximize();
  return BY_SCRIPT[script] ?? BY_LANGUAGE[language] ?? "windows-1252";
}

function nameEach(encoding: string, languages: readonly string[]): Record<string, string> {
  return Object.fromEntries(languages.map((language) => [language, encoding]));
}
