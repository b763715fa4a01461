/*
 * Walks the blocks that refer to other files and adds the address of the exported copy to each
 * embedded picture. findCopies asks the caller's bring for the addresses and keeps them by link;
 * withCopy then puts them into the annotations and the entities, so both name the same copy. Notes
 * without a copy aren't written.
 */
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

interface NoteRow {
  readonly _id: number;
  readonly metadata: string;
  readonly annotations_blocks: string | null;
}

const PAGE_ROWS = 500;
const FIND_NOTES = `
  SELECT _id, metadata, annotations_blocks FROM source_blocks
  WHERE _id > ? AND instr(metadata, '"target_uid"') ORDER BY _id LIMIT ${PAGE_ROWS}`;
const UPDATE_NOTE = "UPDATE source_blocks SET metadata = ?, annotations_blocks = ? WHERE _id = ?";

/**
 * The notes in an imported folder show pictures that lie beside them. Has them show the copies that come along: `bring`
 * answers the address of one, if the file is still there.
 */
export function showFilesInPlace(
  { tempDb, cancellationToken }: Pick<ExportStageContext, "tempDb" | "cancellationToken">,
  bring: (fileUid: string) => string | undefined,
): void {
  const findAfter = (id: number) => tempDb.execute<NoteRow>(FIND_NOTES, [id]);
  // Updating a row leaves its _id alone, so paging by _id neither skips nor repeats a note while
  // the table is being changed.
  for (let rows = findAfter(0); rows.length > 0; rows = findAfter(rows.at(-1)!._id)) {
    for (const row of rows) {
      cancellationToken.throwIfCancelled();
      // Metadata that isn't a record counts as empty, which yields no copies and leaves the row as
      // it is.
      const metadata = parseRecord(row.metadata) ?? {};
      const copies = findCopies(metadata, bring);
      if (copies.size === 0) continue;
      const shown = parseList(row.annotations_blocks).map((block) =>
        withCopy(block, "attributes", "src", copies),
      );
      const component_entities = listOf(metadata.component_entities).map((entity) =>
        withCopy(entity, "entity_properties", "asset_uri", copies),
      );
      const changed = [JSON.stringify({ ...metadata, component_entities }), JSON.stringify(shown), row._id];
      tempDb.execute(UPDATE_NOTE, changed);
    }
  }
}

/** By the links in the text. */
function findCopies(
  { component_entities }: PlainRecord,
  bring: (fileUid: string) => string | undefined,
): ReadonlyMap<unknown, string> {
  const copies = new Map<unknown, string>();
  for (const entity of listOf(component_entities)) {
    if (!isRecord(entity) || entity.relationship !== "embedded" || !isRecord(entity.entity_properties))
      continue;
    const { asset_uri: link, target_uid: uid } = entity.entity_properties;
    // An empty or missing link is never stored. A record without a link therefore finds nothing in
    // withCopy, where its lookup is for undefined.
    const address = link && typeof uid === "string" ? bring(uid) : undefined;
    if (address !== undefined) copies.set(link, address);
  }
  return copies;
}

function withCopy(
  record: unknown,
  part: string,
  linkName: string,
  copies: ReadonlyMap<unknown, string>,
): unknown {
  const facts = isRecord(record) ? record[part] : undefined;
  const resource_uri = isRecord(facts) ? copies.get(facts[linkName]) : undefined;
  return resource_uri === undefined
    ? record
    : { ...(record as object), [part]: { ...(facts as object), resource_uri } };
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

/**
 * A note without annotations gives an empty list, so its entities can still be updated.
 */
function parseList(json: string | null): readonly unknown[] {
  try {
    return listOf(JSON.parse(json ?? "[]"));
  } catch {
    return [];
  }
}
