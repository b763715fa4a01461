import { createHash } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { deserialize, serialize } from "node:v8";
import type { TempDatabase } from "../../../../framework/temp-database.ts";
import type { KnownBlocks } from "../../../../pipeline/known-blocks.ts";
import { isFromElsewhere } from "../../../../shared/with-source-file.ts";
import { cardOf } from "../blocks/contact-blocks.ts";
import type { PstContactRecord, PstKind, PstRecord } from "../pst-records.ts";

const TABLE = [
  "DROP TABLE IF EXISTS pst_staged_items",
  `CREATE TABLE pst_staged_items (
    id INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    source_uid TEXT NOT NULL,
    record BLOB NOT NULL
  ) STRICT`,
  "CREATE INDEX idx_pst_staged_items_kind ON pst_staged_items (kind)",
  "CREATE INDEX idx_pst_staged_items_uid ON pst_staged_items (source_uid)",
];

interface StagedRow {
  readonly id: number;
  readonly record: Uint8Array;
}

/** What the vault has from earlier imports, and which archive is read now. */
export interface EarlierItems {
  readonly knownBlocks: Pick<KnownBlocks, "find" | "metadataOf">;
  readonly sourceFile: string;
}

/** Keeps the items of an archive in the import's database, so that only one is in memory at a time. */
export class StagedItems {
  /** Of the added items, those that came before, and their attachments. The import keeps only one of them. */
  readonly copies = { email: 0, calendar: 0, contact: 0, attachments: 0 };
  readonly #database: TempDatabase;
  readonly #earlier: EarlierItems | undefined;

  constructor(database: TempDatabase, earlier?: EarlierItems) {
    this.#database = database;
    this.#earlier = earlier;
  }

  async initialize(): Promise<void> {
    await this.#database.batch(TABLE.map((sql) => ({ sql })));
  }

  add(record: PstRecord): void {
    const sourceUid = this.#nameOf(record);
    if (this.#findFirst(sourceUid)) {
      this.copies[record.kind] += 1;
      this.copies.attachments += record.attachments.length;
    }
    this.#database.run(
      "INSERT INTO pst_staged_items (kind, source_uid, record) VALUES (?, ?, ?)",
      record.kind,
      sourceUid,
      serialize({ ...record, sourceUid }),
    );
  }

  /** In the order in which they were found. */
  *iterate<Kind extends PstKind>(kind: Kind): Generator<Extract<PstRecord, { readonly kind: Kind }>> {
    let id = 0;
    while (true) {
      const row = this.#database.get<StagedRow>(
        "SELECT id, record FROM pst_staged_items WHERE kind = ? AND id > ? ORDER BY id LIMIT 1",
        kind,
        id,
      );
      if (!row) return;
      id = row.id;
      yield deserialize(row.record);
    }
  }

  /** Copies in several folders share a name. Others that would, as contacts with one name, are told apart by what they say. */
  #nameOf(record: PstRecord): string {
    const { sourceUid } = record;
    const first = this.#findFirst(sourceUid);
    if (!first && !this.#earlier) return sourceUid;
    const other: PstRecord | undefined = first && deserialize(first.record);
    const isWhole = other !== undefined && contentOf(other) === contentOf(record);
    const content = contentOf(record, isWhole);
    const own = `${sourceUid}-${createHash("sha256").update(content).digest("hex").slice(0, 12)}`;
    // What was told apart once stays so, also when the other one is gone.
    if (this.#earlier?.knownBlocks.find(own)) return own;
    const isOther = other
      ? contentOf(other, isWhole) !== content
      : record.kind === "contact" && this.#isTakenElsewhere(record);
    return isOther ? own : sourceUid;
  }

  /** Whether the vault has a card that says something else by this name, from another archive. */
  #isTakenElsewhere(contact: PstContactRecord): boolean {
    const { knownBlocks, sourceFile } = this.#earlier!;
    const known = knownBlocks.metadataOf(contact.sourceUid);
    if (!known?.original || !isFromElsewhere(known, sourceFile)) return false;
    const { original } = known;
    return Object.entries(cardOf(contact)).some(
      ([fact, value]) => fact in original && !isDeepStrictEqual(original[fact], value),
    );
  }

  #findFirst(sourceUid: string): StagedRow | undefined {
    return this.#database.get<StagedRow>(
      "SELECT id, record FROM pst_staged_items WHERE source_uid = ? ORDER BY id LIMIT 1",
      sourceUid,
    );
  }
}

/**
 * What an item says, without where it lies and how often it was touched. The rest of a card counts only where nothing else
 * tells it from another.
 */
function contentOf(record: PstRecord, isWhole = false): string {
  const { messageClass, originalFolderPath, ctime, mtime, attachments, digests, ...content } = record;
  // Names are made of this, and have to stay: what was added to records later is left out.
  const ofAppointment = { isAllDay: undefined, recurrence: undefined, recurrenceTimeZone: undefined };
  const added = { ...ofAppointment, recurrenceEnd: undefined, changedDates: undefined };
  const known = { ...content, sourceUid: "", ...added, appointment: undefined, more: undefined };
  const more = isWhole && record.kind === "contact" ? [record.more] : [];
  return JSON.stringify([known, digests, ...more]);
}
