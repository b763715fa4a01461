import type { AppleContact } from "../../../shared/address-book/apple-contact.ts";
import { buildContactLookup } from "../../../shared/address-book/contact-lookup.ts";

/**
 * Gives the people of an address book the ids that they have in the vault. Phones only count their cards, and the Mac has
 * other ids for the same people. These are the same if they have the same name and share a number or an address.
 */
export function nameContacts(read: readonly AppleContact[], known: readonly AppleContact[]): AppleContact[] {
  const knownById = new Map(known.map((card) => [card.sourceId, card]));
  const knownByHandle = buildContactLookup(known);
  const knownWithoutHandle = known.filter((card) => handlesOf(card).length === 0);
  const isIn = (handle: string, card: AppleContact) => knownByHandle.get(handle)?.includes(card) === true;
  const hasKeptId = (card: AppleContact) => {
    const namesake = knownById.get(card.sourceId);
    if (!namesake) return false;
    return nameOf(card) === nameOf(namesake) || handlesOf(card).some((handle) => isIn(handle, namesake));
  };
  const kept = new Set(read.filter(hasKeptId));
  const taken = new Set(Array.from(kept, ({ sourceId }) => sourceId));
  return read.map((card) => {
    if (kept.has(card)) return card;
    const handles = handlesOf(card);
    const alike =
      handles.length === 0
        ? knownWithoutHandle
        : handles.flatMap((handle) => knownByHandle.get(handle) ?? []);
    const same = alike.find((other) => nameOf(other) === nameOf(card) && !taken.has(other.sourceId));
    let sourceId = same?.sourceId ?? card.sourceId;
    for (let count = 2; !same && (knownById.has(sourceId) || taken.has(sourceId)); count += 1) {
      sourceId = `${card.sourceId}-${count}`;
    }
    taken.add(sourceId);
    return { ...card, sourceId };
  });
}

const handlesOf = (card: AppleContact): string[] => [...buildContactLookup([card]).keys()];

/** Only phones tell middle names. */
const nameOf = ({ firstName, lastName, fullName, nickname }: AppleContact): string =>
  ([firstName, lastName].filter(Boolean).join(" ") || fullName || nickname || "").normalize().toLowerCase();
