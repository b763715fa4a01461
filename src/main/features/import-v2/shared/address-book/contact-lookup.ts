import type { AppleContact } from "./apple-contact.ts";
import { normalizePhoneToE164, SYSTEM_COUNTRY } from "./normalize-phone-to-e164.ts";

/** The contacts of each phone number, in its E.164 form, and of each e-mail address, in lower case. */
export type ContactLookup = ReadonlyMap<string, readonly AppleContact[]>;

export function buildContactLookup(
  contacts: readonly AppleContact[],
  country = SYSTEM_COUNTRY,
): ContactLookup {
  const lookup = new Map<string, AppleContact[]>();
  const add = (key: string | undefined, contact: AppleContact) => {
    if (key === undefined) return;
    const known = lookup.get(key);
    if (known) known.push(contact);
    else lookup.set(key, [contact]);
  };
  for (const contact of contacts) {
    for (const { number } of contact.phones) add(normalizePhoneToE164(number, country), contact);
    for (const { address } of contact.emails) add(address, contact);
  }
  return lookup;
}

/** The name of whom a phone number or an e-mail address belongs to. The country is that of the lookup. */
export function resolveHandleToName(
  handle: string,
  lookup: ContactLookup,
  country = SYSTEM_COUNTRY,
): string | undefined {
  const key = handle.includes("@") ? handle.trim().toLowerCase() : normalizePhoneToE164(handle, country);
  const contacts = (key && lookup.get(key)) || [];
  return contacts.map(({ fullName, nickname }) => fullName || nickname).find(Boolean);
}
