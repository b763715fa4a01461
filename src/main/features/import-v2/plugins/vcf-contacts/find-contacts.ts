import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { ROOT_SOURCE_UID } from "./blocks/build-root-block.ts";
import { buildContactStem } from "./contact-stem.ts";
import type { VcfContact } from "./parser/vcf-records.ts";
import type { VcfSource, VcfSourceFile } from "./source/vcf-source.ts";

interface Card {
  readonly contact: VcfContact;
  readonly file: VcfSourceFile;
}

export interface FoundContact extends Card {
  /** All that hold the same card. */
  readonly files: readonly VcfSourceFile[];
  /** Several contacts can have the same. */
  readonly stem: string;
}

const FILE_HASH = /-[0-9a-f]{8}$/;

/**
 * Brings each card once: Google hands out a file for each label, with the same card in all whose label it bears. A contact
 * keeps the name that it has in the vault, also if that has it from a file which wasn't chosen this time. What the vault has
 * from several files stays so.
 */
export function findContacts(
  cards: readonly Card[],
  sourceMode: VcfSource["sourceMode"],
  knownBlocks: KnownBlocks | undefined,
): FoundContact[] {
  const known = knownBlocks && new KnownContacts(knownBlocks);
  const contacts = [...Map.groupBy(cards, ({ contact }) => contact.fingerprint).values()].flatMap((alike) => {
    const { contact } = alike[0]!;
    const files = [...new Set(alike.map(({ file }) => file))];
    const cardsOf = (file: VcfSourceFile, holders: FoundContact["files"], stem: string) =>
      alike.filter((card) => card.file === file).map((card) => ({ ...card, files: holders, stem }));
    // Of one that was chosen together with others before, the contacts keep the names that they got then.
    const own = files.flatMap((file) => {
      const stem = buildContactStem(contact, file, "multi_file");
      return known?.take(stem) ? [{ file, stem }] : [];
    });
    const [first] = own;
    if (own.length > 1) return own.flatMap(({ file, stem }) => cardsOf(file, [file], stem));
    if (first) return cardsOf(first.file, files, first.stem);
    const [file] = files;
    const stem = buildContactStem(contact, file!, sourceMode);
    return cardsOf(file!, files, known?.take(stem) ? stem : (known?.takeLike(contact, file!) ?? stem));
  });
  const places = new Map(cards.map(({ contact }, index) => [contact, index]));
  return contacts.sort((one, other) => places.get(one.contact)! - places.get(other.contact)!);
}

class KnownContacts {
  readonly #knownBlocks: KnownBlocks;
  readonly #names: ReadonlySet<string>;
  /** By what they would be called if there was only one file. */
  readonly #alike: ReadonlyMap<string, readonly string[]>;
  readonly #taken = new Set<string>();

  constructor(knownBlocks: KnownBlocks) {
    this.#knownBlocks = knownBlocks;
    const names = knownBlocks.childrenOf(ROOT_SOURCE_UID).map(({ uid }) => uid);
    this.#names = new Set(names);
    this.#alike = Map.groupBy(names, (name) => name.replace(FILE_HASH, ""));
  }

  take(name: string): boolean {
    if (!this.#names.has(name)) return false;
    this.#taken.add(name);
    return true;
  }

  takeLike(contact: VcfContact, file: VcfSourceFile): string | undefined {
    const stem = buildContactStem(contact, file, "single_file");
    const name = this.#alike.get(stem)?.find((each) => !this.#taken.has(each) && this.#isSame(each, contact));
    if (name !== undefined) this.#taken.add(name);
    return name;
  }

  /** The end of an identifier can look like what tells files apart. */
  #isSame(name: string, { uid, fingerprint }: VcfContact): boolean {
    const { original, processed_data } = this.#knownBlocks.metadataOf(name) ?? {};
    return uid ? original?.uid === uid : processed_data?.fingerprint === fingerprint;
  }
}
