import { parseRecord } from "../../../../../../shared/values.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";
import { LinkTargets } from "../links/link-targets.ts";

interface PageLink {
  readonly id: number;
  readonly link: string;
  readonly rootId: number;
  readonly metadata: string | null;
}

const LIST_LINKS = `
  SELECT reference.id, target_block_uid AS link, root_id AS rootId, metadata
  FROM block_references AS reference CROSS JOIN source_blocks AS block ON block._id = source_block_id
  WHERE status = 'PENDING' AND reference_type = 'wikilink'`;
const RESOLVE = `
  UPDATE block_references SET status = 'RESOLVED', resolved_at = ? WHERE id IN (SELECT value FROM json_each(?))`;

/** Sources name their pages by parts of their paths, too, and in other letter cases. Answers how many links lead to one. */
export function findLinkedPages(tempDb: ExportTempDatabase): number {
  const { raw } = tempDb;
  const targets = LinkTargets.of(tempDb);
  const found: number[] = [];
  for (const { id, link, rootId, metadata } of raw.prepare<[], PageLink>(LIST_LINKS).iterate()) {
    const target = targets.find({ link, isByName: true }, { rootId, metadata: parseRecord(metadata) ?? {} });
    if (target?.kind === "document") found.push(id);
  }
  return raw.prepare(RESOLVE).run(Date.now(), JSON.stringify(found)).changes;
}
