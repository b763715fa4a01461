import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import type { AppleContact } from "../../shared/address-book/apple-contact.ts";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import { buildContactStem, ROOT_SOURCE_UID } from "./contact-blocks.ts";
import type { LoadedContact } from "./merge-contacts.ts";

/** As blocks keep it. */
type KnownContact = BlockMetadata & { readonly normalized?: AppleContact };

/**
 * Each address book has numbers of its own. Whom the vault has from another one, with a card that says the same, keeps the
 * name from there.
 */
export function nameContacts(
  contacts: readonly LoadedContact[],
  knownBlocks: KnownBlocks | undefined,
): readonly string[] {
  const uids = new NumberedUids();
  const names = contacts.map(({ contact }) => uids.next(buildContactStem(contact)).uid);
  const left = new Set(knownBlocks?.childrenOf(ROOT_SOURCE_UID).map(({ uid }) => uid));
  const isKnown = names.map((name) => left.delete(name));
  if (left.size === 0 || !isKnown.includes(false)) return names;
  const alike = new Map<string, string>();
  for (const name of left) {
    const { normalized }: KnownContact = knownBlocks!.metadataOf(name) ?? {};
    const card = normalized && describeCard(normalized);
    if (card) alike.set(card, name);
  }
  return names.map((name, index) => {
    const card = isKnown[index] ? undefined : describeCard(contacts[index]!.contact);
    const known = card && alike.get(card);
    if (!known) return name;
    alike.delete(card);
    return known;
  });
}

/** Nothing for a card that says no more than a name: several people can have it. */
function describeCard(contact: AppleContact): string | undefined {
  const { fullName, nickname, organization, jobTitle, department, phones, emails } = contact;
  if (phones.length + emails.length === 0) return undefined;
  const numbers = phones.map(({ number, label }) => `${label}: ${number}`).sort();
  const addresses = emails.map(({ address, label }) => `${label}: ${address}`).sort();
  return JSON.stringify([fullName, nickname, organization, jobTitle, department, numbers, addresses]);
}
