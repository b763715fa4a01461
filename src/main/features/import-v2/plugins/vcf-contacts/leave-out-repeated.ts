import type { VcfContact } from "./parser/vcf-records.ts";
import type { VcfSourceFile } from "./source/vcf-source.ts";

export interface FoundContact {
  readonly contact: VcfContact;
  readonly file: VcfSourceFile;
}

/**
 * Takes each card from one of the files alone: Google hands out a file for each label, with the same card in all whose
 * label it bears. Those that the vault has from several files stay.
 */
export function leaveOutRepeated(
  found: readonly FoundContact[],
  isKnown: (contact: FoundContact) => boolean,
): FoundContact[] {
  const alike = Map.groupBy(found, ({ contact }) => contact.fingerprint);
  const filesByCard = new Map(
    [...alike].map(([fingerprint, cards]) => {
      const files = new Set(cards.map(({ file }) => file));
      const known = files.size > 1 ? cards.filter(isKnown).map(({ file }) => file) : [];
      return [fingerprint, new Set(known.length > 0 ? known : [...files].slice(0, 1))];
    }),
  );
  return found.filter(({ contact, file }) => filesByCard.get(contact.fingerprint)!.has(file));
}
