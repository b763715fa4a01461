import type { AppleContact } from "../../shared/address-book/apple-contact.ts";

export type AddressBookFlavor = "macos-addressbook" | "backup-addressbook";

export interface LoadedContact {
  readonly contact: AppleContact;
  readonly dbFlavor: AddressBookFlavor;
}

/**
 * Makes one card of those that several address books have of a person: the fullest of them. Only who has the same name
 * and the same addresses, or else numbers, is the same person.
 */
export function mergeContacts(loaded: readonly LoadedContact[]): LoadedContact[] {
  const kept = new Map<string, LoadedContact>();
  for (const newcomer of loaded) {
    const key = buildContactDedupKey(newcomer.contact);
    const held = kept.get(key);
    if (!held || shouldPreferLoadedContact(newcomer, held)) kept.set(key, newcomer);
  }
  return [...kept.values()];
}

function buildContactDedupKey({ fullName, emails, phones, sourceId }: AppleContact): string {
  const name = normalizeTextForKey(fullName);
  const addresses = listForKey(emails.map(({ address }) => normalizeTextForKey(address)));
  if (addresses) return `email:${name}\0${addresses}`;
  const numbers = listForKey(phones.map(({ number }) => normalizePhoneForKey(number)));
  if (numbers) return `phone:${name}\0${numbers}`;
  return `source:${normalizeTextForKey(sourceId)}\0${name}`;
}

function listForKey(values: readonly string[]): string {
  return [...new Set(values.filter(Boolean))].sort().join("|");
}

function normalizeTextForKey(text: string): string {
  return text.trim().toLowerCase().replace(/\s+/g, " ");
}

function normalizePhoneForKey(number: string): string {
  const digits = number.replace(/\D/g, "");
  return digits && number.trim().startsWith("+") ? `+${digits}` : digits;
}

function shouldPreferLoadedContact(newcomer: LoadedContact, held: LoadedContact): boolean {
  const difference = scoreContactForDedupe(newcomer.contact) - scoreContactForDedupe(held.contact);
  if (difference !== 0) return difference > 0;
  if (newcomer.dbFlavor !== held.dbFlavor) return newcomer.dbFlavor === "macos-addressbook";
  const timeOf = ({ contact }: LoadedContact) => contact.modifiedAt?.getTime() ?? 0;
  return timeOf(newcomer) > timeOf(held);
}

function scoreContactForDedupe(contact: AppleContact): number {
  const { firstName, lastName, nickname, organization, jobTitle, department } = contact;
  const { createdAt, modifiedAt, phones, emails } = contact;
  const facts = [firstName, lastName, nickname, organization, jobTitle, department, createdAt, modifiedAt];
  return facts.filter(Boolean).length + 2 * (phones.length + emails.length);
}
