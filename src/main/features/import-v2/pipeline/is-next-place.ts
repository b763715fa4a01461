import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { CHROMIUM_BOOKMARKS } from "../../../../../shared/datasources/sources/chromium-bookmarks.ts";
import { IMESSAGE } from "../../../../../shared/datasources/sources/imessage.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { isGone } from "../shared/source-files/place-of.ts";
import { isMessage } from "./gate/place-messages.ts";
import { isFromElsewhere } from "./gate/places-of-entries.ts";
import { titleOf } from "./pairing/pair-entries.ts";

/** The name of a block of either state. */
type Sql = (block: string) => string;

const isEntry: Sql = (block) => `${block}.is_entry`;
const uidOf: Sql = (block) => `${block}.source_uid`;

// Chats that are as before haven't been read. Of more than a hundred entries, the last hundred count as well: who began with
// a copy of them may have gone another way since. Bookmarks that go from one browser to another by a list lose parts of a
// second.
const compare = (isCounted: Sql, keyOf: Sql) => `
  WITH known AS MATERIALIZED (
    SELECT mtime, ${keyOf("old")} IN (SELECT ${keyOf("new")} FROM new_state AS new)
      OR coalesce(container, '') IN (SELECT name FROM source_part WHERE kind = 'block' AND state = 'unchanged') AS is_there
    FROM previous_state AS old
    WHERE ${isCounted("old")} AND iif(is_entry, source_uid, container) NOT IN (
      SELECT source_uid FROM previous_state AS entry WHERE is_entry AND ${isFromElsewhere("entry")})
  )
  SELECT max(mtime) / 1000 > (SELECT max(mtime) / 1000 FROM new_state) AS isOlder,
    avg(is_there) > 0.5 AND (
      SELECT avg(is_there) > 0.5 FROM (SELECT is_there FROM known ORDER BY mtime DESC LIMIT 100)) AS hasMost
  FROM known`;

/**
 * Whether a source that a program keeps on this computer goes on where a person had it read now: its home has moved, or there
 * is a new phone or browser, which has most of what the former one had. An older copy never leads, but of coding sessions:
 * these are read only once this is settled.
 */
export function isNextPlace(own: string, path: string, { refs, tempDb }: PipelineContext): boolean {
  const isOfBrowser = refs.datasourceName === CHROMIUM_BOOKMARKS.id;
  const isCounted = refs.datasourceName === IMESSAGE.id ? isMessage : isEntry;
  // Each browser gives its bookmarks ids of its own.
  const sql = compare(isCounted, isOfBrowser ? titleOf : uidOf);
  const { isOlder, hasMost } = tempDb.get<{ isOlder: number | null; hasMost: number | null }>(sql)!;
  if (isOlder) return false;
  // While the drive with somebody's backups is away, another one's phone doesn't take their place.
  if (!existsSync(own)) return hasMost === 1 || isOlder === null || isGone(own);
  // A Mac's own notes and messages go on beside the backup of its phone.
  return hasMost === 1 && (isOfBrowser || [own, path].every(isPhone));
}

const isPhone = (place: string): boolean =>
  basename(place) === "Manifest.db" || existsSync(join(place, "Manifest.db"));
