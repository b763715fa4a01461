import libphonenumber from "google-libphonenumber";

const { PhoneNumberFormat, PhoneNumberUtil } = libphonenumber;
const phoneNumbers = PhoneNumberUtil.getInstance();

interface LocaleWithTimeZones extends Intl.Locale {
  getTimeZones(): string[];
}

/** The country of numbers that don't name one. */
export const SYSTEM_COUNTRY = findSystemCountry();

/** Names of chats and companies hold digits, too. */
const LOOKS_LIKE_NUMBER = /^\s*(?:tel:)?[+＋(\p{Nd}]/iu;

/** The one form that all ways to write a number have in common: "+" and the code of its country first. */
export function normalizePhoneToE164(number: string, country = SYSTEM_COUNTRY): string | undefined {
  if (!LOOKS_LIKE_NUMBER.test(number)) return undefined;
  // Most of the world dials 00 for other countries, and people save it so even where that doesn't work.
  return format(number, country) ?? format(number.replace(/^\s*00/, "+"), country);
}

function format(number: string, country: string): string | undefined {
  try {
    const parsed = phoneNumbers.parse(number, country);
    const text = phoneNumbers.format(parsed, PhoneNumberFormat.E164);
    // Until 2019, Mexican mobile numbers had a 1 behind the code of the country.
    if (/^\+521\d{10}$/.test(text)) return text.replace("+521", "+52");
    // A number without its area could be that of many.
    const verdict = phoneNumbers.isPossibleNumberWithReason(parsed);
    return verdict === PhoneNumberUtil.ValidationResult.IS_POSSIBLE ? text : undefined;
  } catch {
    return undefined;
  }
}

/** That of the language settings. Applications that are started by a click often get none: then that of the time zone. */
function findSystemCountry(): string {
  const { locale, timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const { region } = new Intl.Locale(locale);
  if (region && !locale.includes("posix")) return region;
  const hasTimeZone = (each: string) =>
    (new Intl.Locale(`und-${each}`) as LocaleWithTimeZones).getTimeZones().includes(timeZone);
  return phoneNumbers.getSupportedRegions().find(hasTimeZone) ?? "US";
}
