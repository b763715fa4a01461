import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { shareChannel } from "../../shared/address-book/share-channel.ts";
import { ROOT_SOURCE_UID } from "./blocks/build-root-block.ts";
import { describeChannels } from "./blocks/contact-details.ts";
import { parseDateValue } from "./blocks/parse-date-value.ts";
import { buildContactStem, hashForSourceUid } from "./contact-stem.ts";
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
  /** The fingerprints of others of the same contact, which don't count. */
  readonly olderCards?: readonly string[];
}

const TELLING_LENGTH = 12;
const FILE_HASH = /-[0-9a-f]{8}$/;

/**
 * Brings each card once: Google hands out a file for each label, with the same card in all whose label it bears. A contact
 * keeps the name that it has in the vault, also if that has it from a file which wasn't chosen this time. What stands there
 * several times stays so.
 */
export function findContacts(
  cards: readonly Card[],
  sourceMode: VcfSource["sourceMode"],
  knownBlocks: KnownBlocks | undefined,
  { areCopies = false }: { readonly areCopies?: boolean } = {},
): FoundContact[] {
  const known = knownBlocks && new KnownContacts(knownBlocks);
  const groups = [...Map.groupBy(cards, ({ contact }) => contact.fingerprint).values()].map((alike) => {
    const { contact } = alike[0]!;
    const files = [...new Set(alike.map(({ file }) => file))];
    // Of one that was chosen together with others before, the contacts keep the names that they got then.
    const own = files.flatMap((file) => {
      const stem = buildContactStem(contact, file, "multi_file");
      return known?.take(stem, contact) ? [{ file, stem }] : [];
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
    return cardsOf(file!, files, known?.findName(contact, file!, stem) ?? stem);
  });
  const places = new Map(cards.map(({ contact }, index) => [contact, index]));
  return joinCards(contacts, known, areCopies).sort(
    (one, other) => places.get(one.contact)! - places.get(other.contact)!,
  );
}

/**
 * One of the files may be older than the others, and say something else of the same contact. The card that was changed last
 * counts. Where they don't tell it, that is the one that neither the vault has nor an earlier update has passed over, but of
 * the copies of earlier imports, the one from which the vault has it.
 */
function joinCards(
  contacts: readonly FoundContact[],
  known: KnownContacts | undefined,
  areCopies: boolean,
): FoundContact[] {
  return [...Map.groupBy(contacts, nameOfOwner).values()].flatMap((group) => {
    const files = group.flatMap((found) => found.files);
    const isOfEachFile = new Set(files).size === files.length;
    const names = group.flatMap(({ stem }) => (known?.has(stem) ? stem : []));
    const [first, ...others] = group;
    const areSame = others.every(({ contact }) =>
      isSamePerson(describePerson(first!.contact), describePerson(contact)),
    );
    if (others.length === 0 || !areSame || !isOfEachFile || names.length > 1) return group;
    const latest = findLatest(group, areCopies, known?.cardsOf(names[0]));
    if (!latest) return group;
    const olderCards = group.flatMap(({ contact }) =>
      contact === latest.contact ? [] : contact.fingerprint,
    );
    const stem = (areCopies ? names[0] : undefined) ?? latest.stem;
    return { ...latest, stem, files, olderCards };
  });
}

const nameOfOwner = ({ contact: { uid, displayName } }: FoundContact): string =>
  uid ? `id ${uid}` : `name ${displayName}`;

/** As the vault has it. */
const describePerson = (contact: VcfContact): PlainRecord => ({
  uid: contact.uid,
  display_name: contact.displayName,
  ...describeChannels(contact),
});

/** Some programs number their contacts anew in each file, so a short identifier alone doesn't tell. */
const isSamePerson = (one: PlainRecord, other: PlainRecord): boolean =>
  (typeof one.uid === "string" &&
    one.uid === other.uid &&
    (one.uid.length >= TELLING_LENGTH || one.display_name === other.display_name)) ||
  shareChannel(one, other);

/** Nothing where nobody knows it. */
function findLatest(
  cards: readonly FoundContact[],
  areCopies: boolean,
  knownCards: readonly unknown[] = [],
): FoundContact | undefined {
  const times = cards.map(({ contact }) => parseDateValue(contact.revision)?.getTime() ?? Number.NaN);
  const latest = cards.filter((_, index) => times[index] === Math.max(...times));
  if (latest.length === 1) return latest[0];
  if (knownCards.length === 0) return undefined;
  const ofVault = cards.find(({ contact }) => contact.fingerprint === knownCards[0]);
  const other = cards.findLast(({ contact }) => !knownCards.includes(contact.fingerprint));
  return areCopies ? (ofVault ?? other) : (other ?? ofVault);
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

  take(name: string, contact: VcfContact): boolean {
    if (!this.#names.has(name) || !this.#isPerson(name, contact)) return false;
    this.#taken.add(name);
    return true;
  }

  /** What is the contact called that would get the name `stem`? */
  findName(contact: VcfContact, file: VcfSourceFile, stem: string): string {
    if (this.take(stem, contact)) return stem;
    const alike = this.#alike.get(buildContactStem(contact, file, "single_file")) ?? [];
    const name = alike.find((each) => !this.#taken.has(each) && this.#isSame(each, contact));
    if (name !== undefined) {
      this.#taken.add(name);
      return name;
    }
    const isOfOther = this.#names.has(stem) && !this.#taken.has(stem);
    return isOfOther ? `${stem}-${hashForSourceUid(contact.displayName)}` : stem;
  }

  has(name: string): boolean {
    return this.#names.has(name);
  }

  /** The fingerprints of the card that the vault has of a contact, and of those that were older. */
  cardsOf(name = ""): readonly unknown[] {
    const { fingerprint, olderCards } = this.#knownBlocks.metadataOf(name)?.processed_data ?? {};
    return [fingerprint ?? [], olderCards ?? []].flat();
  }

  /** The end of an identifier can look like what tells files apart. */
  #isSame(name: string, contact: VcfContact): boolean {
    const { uid, fingerprint } = contact;
    const { original, processed_data } = this.#knownBlocks.metadataOf(name) ?? {};
    return uid
      ? original?.uid === uid && this.#isPerson(name, contact)
      : processed_data?.fingerprint === fingerprint;
  }

  #isPerson(name: string, contact: VcfContact): boolean {
    if (!contact.uid || contact.uid.length >= TELLING_LENGTH) return true;
    const known = this.#knownBlocks.metadataOf(name)?.entity?.properties;
    return known === undefined || isSamePerson(known, describePerson(contact));
  }
}
