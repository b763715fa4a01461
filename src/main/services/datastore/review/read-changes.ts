/*
 * Turns the records of an event's diff CSV into a page of changes that people can read.
 * readChanges locates the CSV, collects what a record doesn't tell alone, and lets findChanges
 * scan forward until the page is full or enough has been read. On the way changesOf finds what
 * changed in a record and describeChange puts it into words. addPlaces then looks up in the vault
 * where each text stands. Cursors are positions in one version of the CSV, so they are good for
 * that version alone.
 */
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readDatabase } from "../../../database/vault/probe-vault-database.ts";
import { TABLE_ROW } from "../../../database/vault/readable-content.ts";
import {
  type ChangedBlock,
  isNoticeable,
  listNoticeable,
} from "../../../features/import-v2/blocks/is-noticeable.ts";
import type { PropertyChange } from "../../../features/import-v2/framework/property-change.ts";
import type { DiffRecord } from "../../../features/import-v2/packages/history/diff-page.ts";
import { locateDiffCsv } from "../../../features/import-v2/packages/history/locate-diff-csv.ts";
import { PackageCsv } from "../../../features/import-v2/packages/history/package-csv.ts";
import {
  IS_LEFT_BEHIND,
  type LeftBehind,
} from "../../../features/import-v2/pipeline/pairing/moved-entries.ts";
import { isRepair } from "../../../features/import-v2/pipeline/repairs/repair-mark.ts";
import { compareTexts } from "./compare-texts.ts";
import { LastingBlocks } from "./lasting-blocks.ts";
import { repeatsTextsBelow } from "./repeats-texts-below.ts";
import type { BlockChange, ChangesPage, GetChangesRequest } from "./review-records.ts";
import { RewrittenTexts } from "./rewritten-texts.ts";
import { BRIEF, shortenParts, type TextLimits, WHOLE } from "./shorten-parts.ts";
import { parseChanges, type RecordedText, toReadable, undoChanges } from "./to-readable.ts";

export interface ChangesTask extends Omit<GetChangesRequest, "vaultId" | "limit"> {
  readonly vaultDbPath: string;
  readonly datastoreGuid: string;
  readonly datastoreDir: string;
  readonly limit: number;
}

type DescribedChange = Omit<BlockChange, "place" | "cursor">;
/**
 * container and goneEntry serve addPlaces, which takes them out again.
 */
type FoundChange = Omit<BlockChange, "place"> & {
  readonly container: string | undefined;
  /** The name of what went with it. */
  readonly goneEntry: string | undefined;
};

/** A page ends after so many, so that whoever looks for a few among a million sees that the search goes on. */
const MOST_SCANNED_RECORDS = 100_000;
const TITLE_CHARS = 120;
/**
 * Ends the climb from container to container, which would otherwise never stop if blocks contained
 * each other.
 */
const MOST_LEVELS = 100;

/**
 * A record whose type isn't listed here is left out by describeChange.
 */
const KINDS: Readonly<Record<string, BlockChange["kind"]>> = {
  added: "added",
  modified: "changed",
  deleted: "removed",
};
/**
 * Content is missing because its change is shown in the text itself. Properties that are not
 * listed don't count as a change that people see.
 */
const OTHERS: Readonly<Record<string, BlockChange["others"][number]>> = {
  container: "place",
  folder: "place",
  sequence: "place",
  ctime: "time",
  mtime: "time",
  additional_dates: "time",
  structure_type: "details",
  is_boundary: "details",
  is_entry: "details",
  metadata: "details",
};

const DATES: readonly string[] = ["ctime", "additional_dates"];

/** Where a block is, and the conversation, note or the like that it belongs to. */
const SELECT_PLACE = `
  WITH RECURSIVE above (_id, container, is_entry, distance) AS (
    SELECT _id, container, is_entry, 0 FROM block
    WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?) AND source_uid = ?
    UNION ALL
    SELECT block._id, block.container, block.is_entry, distance + 1 FROM above
    JOIN block ON block._id = above.container WHERE above.is_entry IS NOT 1 AND distance < ${MOST_LEVELS}
  )
  SELECT own._id AS blockId, coalesce(own.root_id, own._id) AS rootId, entry._id AS entryId,
    substr(entry.content, 1, ${TITLE_CHARS}) AS title
  FROM above CROSS JOIN block AS entry ON entry._id = above._id
  CROSS JOIN block AS own ON own._id = (SELECT _id FROM above WHERE distance = 0 LIMIT 1)
  ORDER BY distance DESC LIMIT 1`;

const SELECT_DATASOURCE = `
  SELECT datasource.name FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datastore.guid = ?`;

/** One page of what an event did to the texts of its datastore. */
export async function readChanges(task: ChangesTask): Promise<ChangesPage> {
  const { datastoreDir, eventSequence, cursor } = task;
  const located = await locateDiffCsv(datastoreDir, eventSequence);
  if (!located.found) {
    return { found: false, reason: located.reason === "csv-missing" ? "cleaned-up" : "nothing-kept" };
  }
  const { path, size, fileVersion, isInitialFallback } = located;
  // A cursor such as "v1@2048" holds the file version and the position, so a version must not
  // contain an "@". Without a cursor the page begins at the start of the current file.
  const [version, position] = cursor?.split("@") ?? [fileVersion, undefined];
  // In another version of the file the same position could lie at another record, or in the middle
  // of one.
  if (version !== fileVersion) return { found: false, reason: "changed-meanwhile" };
  // The first event changed nothing.
  await using lasting = isInitialFallback
    ? undefined
    : await LastingBlocks.find(path, fileVersion, (place) => hasEntryAt(place, task));
  const rewritten = await RewrittenTexts.find(path, size, lasting);
  // Opened separately from the file that lasting reads, because that one jumps to earlier records
  // while this position must only move on.
  const csv = await PackageCsv.open(path);
  try {
    // A position that isn't a number counts as the start.
    if (position !== undefined) csv.seek(Number(position) || 0);
    const found = await findChanges(
      csv,
      fileVersion,
      { datasourceName: findDatasource(task), lasting, rewritten },
      task,
    );
    // Has to be noted before the next line, which takes a record only to see whether one follows
    // and so moves the position past it. A page may have no changes and still a next cursor, if
    // the scan reached its limit first.
    const nextCursor = `${fileVersion}@${csv.position}`;
    const isAtEnd = (await csv.take(1)).length === 0;
    return {
      found: true,
      isFirst: isInitialFallback,
      changes: addPlaces(found, task),
      nextCursor: isAtEnd ? null : nextCursor,
    };
  } finally {
    await csv.close();
  }
}

const findDatasource = ({ vaultDbPath, datastoreGuid }: ChangesTask): string =>
  readDatabase(vaultDbPath, (database) => {
    const vault = new QueryConnection(database);
    return vault.get<{ name: string }>(SELECT_DATASOURCE, datastoreGuid)?.name ?? "";
  });

/**
 * Answers for LastingBlocks.find whether the vault has an entry at such a place in this datastore.
 * The fields of the place become named parameters of the query.
 */
function hasEntryAt(place: LeftBehind, { vaultDbPath, datastoreGuid }: ChangesTask): boolean {
  const sql = `
    SELECT 1 FROM block
    WHERE ${IS_LEFT_BEHIND} AND datastore = (SELECT _id FROM datastore WHERE guid = :datastoreGuid) LIMIT 1`;
  return readDatabase(vaultDbPath, (database) =>
    Boolean(new QueryConnection(database).get(sql, { ...place, datastoreGuid })),
  );
}

/**
 * Whatever is left out or undefined here is worked out from the record. findChanges hands over
 * both for a block that the package calls added but that is told as changed.
 */
interface Telling {
  readonly limits: TextLimits;
  readonly datasourceName: string;
  /** Those of the record without it. */
  readonly changes?: readonly PropertyChange[] | undefined;
  /** What the text was before these. */
  readonly before?: RecordedText | undefined;
}

/** What a record of a package says in words that people read; nothing when they would see no difference. */
export function describeChange(
  record: DiffRecord,
  {
    limits,
    datasourceName,
    changes = parseChanges(record.changes),
    before = undoChanges(record, changes),
  }: Telling,
): DescribedChange | undefined {
  const { sourceUid = "", diff_type = "added" } = record;
  const kind = KINDS[diff_type];
  if (!kind) return undefined;
  // A block that came or went is a single piece, with nothing to compare.
  if (kind !== "changed") {
    const text = toReadable(record, datasourceName);
    const piece = { kind: kind === "added" ? "new" : "old", text } as const;
    return { sourceUid, kind, parts: shortenParts([piece], limits), others: [] };
  }
  // A set names each kind once: ctime and mtime together give a single "time".
  const others = new Set(changes.flatMap(({ property }) => OTHERS[property] ?? []));
  if (others.size === 0 && !changes.some(({ property }) => property === "content")) return undefined;
  // Both sides are made readable first, so a difference that doesn't show in the readable text
  // isn't marked. If just a date changed, all parts may be the same.
  const pieces = compareTexts(toReadable(before, datasourceName), toReadable(record, datasourceName));
  return { sourceUid, kind, parts: shortenParts(pieces, limits), others: [...others] };
}

/** What the records of an event don't tell by themselves. */
interface Relations {
  /**
   * For the first event lasting is undefined, and the checks that use it don't apply.
   */
  readonly datasourceName: string;
  readonly lasting: LastingBlocks | undefined;
  readonly rewritten: RewrittenTexts;
}

async function findChanges(
  csv: PackageCsv,
  fileVersion: string,
  relations: Relations,
  { kind, limit, isWhole, withUnnoticed = isWhole }: ChangesTask,
): Promise<FoundChange[]> {
  const { datasourceName, lasting, rewritten } = relations;
  const found: FoundChange[] = [];
  // Records that are skipped count as scanned but not as found, so a page can end with fewer
  // changes than its limit.
  for (let scanned = 0; found.length < limit && scanned < MOST_SCANNED_RECORDS; scanned += 1) {
    // Taken before the record is read, so that it leads to this record and not to the one after
    // it.
    const cursor = `${fileVersion}@${csv.position}`;
    const [record] = await csv.take(1);
    if (!record) break;
    if (!withUnnoticed && isRepair(record.changes)) continue;
    // The added record that the block lives on in tells of it, so its removal would be a second,
    // misleading change.
    if (record.diff_type === "deleted" && (lasting?.has(record) || rewritten.isReplaced(record))) continue;
    // Its table and its cells say the same.
    if (record.metadata?.includes(TABLE_ROW)) continue;
    // Undefined means that the block really came or went. Anything else, even for a record marked
    // as added, makes it a changed one.
    const changes = await changesOf(record, relations);
    if (!changes && repeatsTextsBelow(record)) continue;
    const told = changes ? { ...record, diff_type: "modified" } : record;
    // Filters by what is told, not by what the package says: an added record with an earlier state
    // is found under "changed" and not under "added".
    if (kind && kind !== KINDS[told.diff_type ?? "added"]) continue;
    const flags = { is_boundary: record.is_boundary === "1", is_entry: record.is_entry === "1" };
    // Left undefined when unnoticed changes are wanted too, which turns off both the check below
    // and the selection of changes to tell.
    const block = changes && !withUnnoticed ? { changes, ...flags } : undefined;
    if (block && !isNoticeable(block)) continue;
    // The earlier text is made by undoing all changes, also those that selectTold leaves out. A
    // former text known from a rewrite goes first.
    const change = describeChange(told, {
      limits: isWhole ? WHOLE : BRIEF,
      datasourceName,
      changes: block ? selectTold(block) : changes,
      before: rewritten.formerTextOf(record) ?? (changes && undoChanges(record, changes)),
    });
    const goneEntry = change?.kind === "removed" ? rewritten.goneEntryOf(record) : undefined;
    // The record may name the container as it was called before, while the vault is searched by
    // the present name.
    const container = lasting?.nameNow(record.container) ?? record.container;
    if (change) found.push({ ...change, cursor, container, goneEntry });
  }
  return found;
}

/** A date alone isn't told, but it may be what an appointment has been changed in. */
function selectTold(block: ChangedBlock): readonly PropertyChange[] {
  // The set compares by identity, so listNoticeable must return the very objects of the block.
  const noticeable = new Set(listNoticeable(block));
  // If only the content is noticeable but ctime changed with it, both are told, and the change is
  // marked with "time" as well.
  return block.changes.filter((change) => noticeable.has(change) || DATES.includes(change.property));
}

/** Nothing of a block that came or went. */
async function changesOf(
  record: DiffRecord,
  { lasting, rewritten }: Omit<Relations, "datasourceName">,
): Promise<readonly PropertyChange[] | undefined> {
  if (record.diff_type === "modified") return parseChanges(record.changes);
  // Only added records get here with an earlier state, since findChanges has already skipped the
  // removed ones that live on.
  if (lasting?.has(record)) return lasting.findChanges(record);
  const former = rewritten.formerTextOf(record);
  // A rewritten text is treated as one change of content; without a former text the result is
  // undefined.
  return former && [{ property: "content", oldValue: former.content, newValue: record.content }];
}

/** A text that is gone was where the one above it still is, unless all of that is gone. */
function addPlaces(
  changes: readonly FoundChange[],
  { vaultDbPath, datastoreGuid }: ChangesTask,
): BlockChange[] {
  // One connection serves the lookups of the whole page.
  return readDatabase(vaultDbPath, (database) => {
    const vault = new QueryConnection(database);
    const find = (sourceUid: string | undefined) =>
      sourceUid
        ? vault.get<NonNullable<BlockChange["place"]>>(SELECT_PLACE, datastoreGuid, sourceUid)
        : undefined;
    return changes.map(({ container, goneEntry, ...change }) => {
      // A block that the vault still has is its own best place. After that comes the name of an
      // entry that went with it, and last the container.
      const place = find(change.sourceUid);
      if (place) return { ...change, place };
      const gone = { blockId: null, rootId: null, entryId: null };
      if (goneEntry !== undefined)
        return { ...change, place: { ...gone, title: goneEntry.slice(0, TITLE_CHARS) } };
      // The entry, root and title of the container hold for the missing text too, but its blockId
      // would point to the wrong block. If the container isn't found either, there is no place.
      const above = find(container);
      return { ...change, place: above ? { ...above, blockId: null } : null };
    });
  });
}
