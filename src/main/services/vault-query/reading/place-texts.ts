import { documentOf } from "../../../../../shared/reading/document-of.ts";
import { readSpeakerAbove } from "../../../../../shared/reading/speaker.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import { writeSpeaker } from "../../../../../shared/reading/write-speaker.ts";
import { type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { describeAppointment } from "./describe-appointment.ts";
import { folderOfMail, senderOf } from "./describe-mail.ts";
import { findAnswered } from "./find-answered.ts";
import { findQuoted } from "./find-quoted.ts";
import { readSpeakerForModels } from "./speaker-for-models.ts";
import { NOTHING_READS_ON, tellPart } from "./tell-part.ts";
import { writeLocalTime } from "./write-local-time.ts";

/** In characters. Beside each text that was found, there is no room for all the changed dates of a long series. */
const LONGEST_APPOINTMENT = 1000;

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

/** What is known of found texts besides themselves. */
interface Surroundings {
  readonly reader: ReadingScope;
  /** What messages answer, by their ids. */
  readonly answered: ReadonlyMap<number, string>;
  /** What mails quote. */
  readonly quoted: ReadonlySet<number>;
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

/**
 * Tells of found texts what somebody sees beside them: whose words they are, when, and in which document. The terms are
 * those that were searched for.
 */
export function placeTexts(
  db: QueryConnection,
  blockIds: readonly number[],
  reader: ReadingScope,
  terms?: readonly string[],
): ReadonlyMap<number, PlacedHit> {
  const lines = db.all<{ blockId: number; _id: number }>(PATHS, JSON.stringify(blockIds));
  const ids = [...new Set(lines.map(({ _id }) => _id))];
  const stored = db.all<StoredBlock>(BLOCKS, JSON.stringify(ids));
  const read = withReadableContent(db.raw, stored, { mostCharacters: READ_CHARACTERS, isLine: true });
  const blocks = new Map(read.map((block) => [block._id, toPathBlock(block)]));
  const paths = Map.groupBy(lines, ({ blockId }) => blockId);
  const answered = findAnswered(db, stored, reader);
  const surroundings = { reader, answered, quoted: findQuoted(db, blockIds, terms) };
  return new Map(
    [...paths].map(([blockId, path]) => {
      const line = path.map(({ _id }) => blocks.get(_id)!);
      return [blockId, describePath(line, surroundings)];
    }),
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

function describePath(path: readonly PathBlock[], surroundings: Surroundings): PlacedHit {
  const document = documentOf(path);
  const appointment = path.map(({ metadata }) => describeAppointment(metadata)).findLast(Boolean);
  const { speaker, notes } = path.map((block) => tellSpeaker(block, surroundings)).findLast(Boolean) ?? {};
  const isQuoted = surroundings.quoted.has(path.at(-1)!._id);
  const folder = path.map(({ metadata }) => folderOfMail(metadata)).findLast(Boolean);
  // A part often has no time of its own, such as a file of a mail.
  const date = appointment?.start ?? writeLocalTime(path.at(-1)!.ctime || document.ctime);
  return {
    documentId: document._id,
    title: titleOf(document),
    ...(speaker && { speaker: isQuoted ? `quoted by ${speaker}` : speaker }),
    ...(date && { date }),
    ...(notes && { notes }),
    ...(folder && { folder }),
    ...(appointment && {
      appointment: tellPart(appointment.time.join("\n"), {
        most: LONGEST_APPOINTMENT,
        readsOn: NOTHING_READS_ON,
      }),
    }),
  };
}

function tellSpeaker({ _id, metadata }: PathBlock, { reader, answered }: Surroundings) {
  const said = readSpeakerForModels(metadata);
  if (!said) {
    const speaker = readSpeakerAbove(metadata) || senderOf(metadata, reader);
    return speaker ? { speaker } : undefined;
  }
  const lines = writeSpeaker(said, { owner: reader.isUser ? "You" : "User", answered: answered.get(_id) });
  const notes = [lines.answer && `Answer ${lines.answer}`, lines.reactions].filter(Boolean).join("\n");
  return { speaker: lines.name, notes };
}
