import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { toPlainName } from "../../shared/to-plain-name.ts";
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
  const groups = [...Map.groupBy(cards, ({ contact }) => contact.fingerprint).values()].map((alike) => {
    const { contact } = alike[0]!;
    const files = [...new Set(alike.map(({ file }) => file))];
    // Of one that was chosen together with others before, the contacts keep the names that they got then.
    const own = files.flatMap((file) => {
      const stem = buildContactStem(contact, file, "multi_file");
      return known?.take(stem) ? [{ file, stem }] : [];
    });
    return { alike, contact, files, own };
  });
  // Only now it is known which names are left for those of other files.
  const contacts = groups.flatMap(({ alike, contact, files, own }) => {
    const cardsOf = (file: VcfSourceFile, holders: FoundContact["files"], stem: string) =>
      alike.filter((card) => card.file === file).map((card) => ({ ...card, files: holders, stem }));
    const [first] = own;
    if (own.length > 1) return own.flatMap(({ file, stem }) => cardsOf(file, [file], stem));
    if (first) return cardsOf(first.file, files, first.stem);
    const [file] = files;
    const stem = buildContactStem(contact, file!, sourceMode);
    return cardsOf(file!, files, known?.take(stem) ? stem : (known?.takeLike(contact, file!) ?? stem));
  });
  const places = new Map(cards.map(({ contact }, index) => [contact, index]));
  contacts.sort((one, other) => places.get(one.contact)! - places.get(other.contact)!);
  return known ? joinShared(contacts, known) : contacts;
}

/**
 * One of the files may be older than the others, and say something else of a contact that the vault has from all of them.
 * It stays one, and the card that was read last counts.
 */
function joinShared(contacts: readonly FoundContact[], known: KnownContacts): FoundContact[] {
  const groups = Map.groupBy(contacts, (found) => known.findShared(found) ?? found);
  return [...groups].flatMap(([name, group]) => {
    const files = group.flatMap((found) => found.files);
    const isOfEachFile = new Set(files).size === files.length;
    if (typeof name !== "string" || group.length === 1 || !isOfEachFile) return group;
    return { ...group.at(-1)!, files, stem: name };
  });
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

  /** The name of the contact in the vault that all of these files have, if it has an identifier. */
  findShared({ contact, file, files, stem }: FoundContact): string | undefined {
    if (!contact.uid) return undefined;
    const alike = this.#alike.get(buildContactStem(contact, file, "single_file")) ?? [];
    const name = this.#names.has(stem) ? stem : alike.find((each) => this.#isSame(each, contact));
    const holders = name && this.#knownBlocks.metadataOf(name)?.sourceFile;
    if (!Array.isArray(holders)) return undefined;
    const names = holders.map(toPlainName);
    return files.every(({ relativePath }) => names.includes(toPlainName(relativePath))) ? name : undefined;
  }

  /** The end of an identifier can look like what tells files apart. */
  #isSame(name: string, { uid, fingerprint }: VcfContact): boolean {
    const { original, processed_data } = this.#knownBlocks.metadataOf(name) ?? {};
    return uid ? original?.uid === uid : processed_data?.fingerprint === fingerprint;
  }
}
