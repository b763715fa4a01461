import { documentOf } from "../../../../../shared/reading/document-of.ts";
import { readSpeakerAbove } from "../../../../../shared/reading/speaker.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import { type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { describeAppointment } from "./describe-appointment.ts";
import { folderOfMail, senderOf } from "./describe-mail.ts";
import { nameSpeaker } from "./name-speaker.ts";
import { writeLocalTime } from "./write-local-time.ts";

interface StoredBlock {
  readonly _id: number;
  /** The beginning of it. */
  readonly content: string;
  readonly metadata: string | null;
  readonly ctime: number;
  readonly isBoundary: number;
  readonly isEntry: number;
}

interface PathBlock {
  readonly _id: number;
  readonly content: string;
  readonly metadata: PlainRecord;
  readonly ctime: number;
  readonly isBoundary: boolean;
  readonly isEntry: boolean;
}

const MOST_LEVELS = 100;
const READ_CHARACTERS = 1000;

const PATHS = `
  WITH RECURSIVE path (blockId, _id, container, height) AS (
    SELECT _id, _id, container, 0 FROM block WHERE _id IN (SELECT value FROM json_each(?))
    UNION ALL
    SELECT blockId, block._id, block.container, height + 1
    FROM path JOIN block ON block._id = path.container WHERE height < ${MOST_LEVELS})
  SELECT blockId, _id FROM path ORDER BY height DESC`;

const BLOCKS = `
  SELECT _id, substr(content, 1, ${READ_CHARACTERS}) AS content, metadata, ctime,
    is_boundary AS isBoundary, is_entry AS isEntry
  FROM block WHERE _id IN (SELECT value FROM json_each(?))`;

/** Tells of found texts what somebody sees beside them: whose words they are, when, and in which document. */
export function placeTexts(db: QueryConnection, blockIds: readonly number[]): ReadonlyMap<number, PlacedHit> {
  const lines = db.all<{ blockId: number; _id: number }>(PATHS, JSON.stringify(blockIds));
  const ids = [...new Set(lines.map(({ _id }) => _id))];
  const stored = db.all<StoredBlock>(BLOCKS, JSON.stringify(ids));
  const read = withReadableContent(db.raw, stored, { mostCharacters: READ_CHARACTERS, isLine: true });
  const blocks = new Map(read.map((block) => [block._id, toPathBlock(block)]));
  const paths = Map.groupBy(lines, ({ blockId }) => blockId);
  return new Map(
    [...paths].map(([blockId, path]) => [blockId, describePath(path.map(({ _id }) => blocks.get(_id)!))]),
  );
}

function toPathBlock({ content, metadata, isBoundary, isEntry, ...block }: StoredBlock): PathBlock {
  return {
    ...block,
    content: typeof content === "string" ? content : "",
    metadata: parseRecord(metadata) ?? {},
    isBoundary: isBoundary !== 0,
    isEntry: isEntry !== 0,
  };
}

function describePath(path: readonly PathBlock[]): PlacedHit {
  const document = documentOf(path);
  const appointment = path.map(({ metadata }) => describeAppointment(metadata)).findLast(Boolean);
  const speaker = path
    .map(({ metadata }) => nameSpeaker(metadata) || readSpeakerAbove(metadata) || senderOf(metadata))
    .findLast(Boolean);
  const folder = path.map(({ metadata }) => folderOfMail(metadata)).findLast(Boolean);
  // A part often has no time of its own, such as a file of a mail.
  const date = appointment?.start ?? writeLocalTime(path.at(-1)!.ctime || document.ctime);
  return {
    documentId: document._id,
    title: titleOf(document),
    ...(speaker && { speaker }),
    ...(date && { date }),
    ...(folder && { folder }),
    ...(appointment && { appointment: appointment.time.join("\n") }),
  };
}
