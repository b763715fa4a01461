/*
 * Turns a transcript that is already cut into pieces into blocks for the import: one for the
 * meeting, then one for each piece, linked to the meeting by its uid. The blocks are generated one
 * at a time, and the meeting has to come first, as it is the container of the others. All of them
 * share one time, which comes from the date in the file name and not from the times beside the
 * speakers. Who speaks is read from the first line of each piece.
 */
import { posix } from "node:path";
import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../framework/source-time-or-epoch.ts";
import type { ComponentEntity } from "../../parsing/component-entity.ts";
import { toISOString } from "../../shared/to-iso-string.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { ChatShapes } from "../../shared/vocabulary/shapes.ts";
import { withoutLong } from "../claude/without-long.ts";
import { parseDateFromFilename, readSpeakerLine } from "./parse-transcript.ts";

/** A transcript whose text is cut into pieces. */
export interface Transcript {
  /** Its path from the chosen folder down, without the ending. */
  readonly uid: string;
  /**
   * Title and date are both derived from it.
   */
  readonly fileName: string;
  readonly text: string;
  /**
   * Their order is kept: the position of a piece becomes its sequence and the end of its uid.
   */
  readonly pieces: readonly string[];
  /** What the pieces are. */
  readonly structureType: string;
}

/**
 * Leaves out what buildTranscriptBlocks fills in alike for every block.
 */
type BlockFields = Omit<PluginBlockOutput, "ctime" | "mtime" | "structure_type">;

const URL_PATTERN = /https?:\/\/\S+/g;
const PLATFORM = "otter";

/** The meeting, and below it what was said. */
export function* buildTranscriptBlocks(transcript: Transcript): Generator<PluginBlockOutput> {
  const date = dateOf(transcript);
  const time = sourceTimeOrEpoch(date);
  const complete = (fields: BlockFields): PluginBlockOutput => ({
    ctime: time,
    mtime: time,
    structure_type: "sequence",
    ...fields,
  });
  yield complete(buildMeetingBlock(transcript, date));
  for (const index of transcript.pieces.keys()) yield complete(buildSegmentBlock(transcript, index, date));
}

/**
 * The block's content is only the title; the whole text is kept in original.string. The sequence
 * of -1 puts it before the first piece, which has 0. Without pieces it is still built, as the
 * variant "empty".
 */
function buildMeetingBlock(transcript: Transcript, date: Date | undefined): BlockFields {
  const { uid, text, pieces } = transcript;
  const title = titleOf(transcript);
  // Stays undefined without a date, whereas ctime and mtime always get a value from
  // sourceTimeOrEpoch.
  const time = toISOString(date) ?? undefined;
  return {
    source_uid: uid,
    content: title,
    is_boundary: true,
    is_entry: true,
    container: null,
    sequence: -1,
    metadata: {
      entity: {
        type: EntityType.Conversation,
        subtype: "transcribed-speech",
        properties: {
          conversation_id: uid,
          title,
          created_at: time,
          updated_at: time,
          turn_count: pieces.length,
          participants: [],
          has_attachments: false,
          platform: PLATFORM,
          variant: pieces.length === 0 ? "empty" : "transcript",
        },
      },
      shape: ChatShapes.container.transcript(),
      propertyFlags: DEFAULT_PROPERTY_FLAGS,
      original: {
        uid,
        title,
        parent: null,
        string: withoutLong(text),
        order: null,
        ...originalPlace(transcript, date, { rowType: "file", blockType: "file", level: 0 }),
      },
      processed_data: { blockType: "transcription", segment_count: pieces.length },
    },
  };
}

function buildSegmentBlock(transcript: Transcript, index: number, date: Date | undefined): BlockFields {
  const { uid: container, pieces, structureType } = transcript;
  const content = pieces[index]!;
  // The first piece of "talks/standup" gets "talks/standup//0". Cutting the same text differently
  // therefore gives the same uid to other content.
  const uid = `${container}//${index}`;
  // A piece may begin with blank space or line breaks, which would hide the speaker line.
  const [firstLine = ""] = content.trimStart().split("\n", 1);
  // A piece that doesn't begin with a speaker line, such as a later paragraph of the same turn,
  // has no speaker and is marked as unknown.
  const { speaker, timestampRaw: timestamp } = readSpeakerLine(firstLine) ?? {};
  // Sets the hasLink flag, too. Without links, component_entities is left out rather than given as
  // an empty list.
  const links = extractUrlComponents(content);
  return {
    source_uid: uid,
    content,
    is_boundary: false,
    is_entry: false,
    container,
    sequence: index,
    metadata: {
      entity: describeTurn(container, index, speaker, date),
      shape: ChatShapes.turn.segment[speaker ? "speakerKnown" : "speakerUnknown"](),
      propertyFlags: { ...DEFAULT_PROPERTY_FLAGS, hasLink: links.length > 0 },
      original: {
        uid,
        title: null,
        parent: container,
        string: withoutLong(content),
        order: String(index),
        ...originalPlace(transcript, date, { rowType: "block", blockType: structureType, level: 1 }),
      },
      ...(links.length > 0 && { component_entities: links }),
      processed_data: { blockType: "segment", ...(speaker && { speaker }), ...(timestamp && { timestamp }) },
    },
  };
}

/**
 * The timestamp here is the date of the meeting, the same for all turns. The time from the speaker
 * line goes into processed_data instead.
 */
function describeTurn(
  meetingUid: string,
  index: number,
  speaker: string | undefined,
  date: Date | undefined,
): BlockMetadata["entity"] {
  const variant = speaker ? "speaker-known" : "speaker-unknown";
  return {
    type: EntityType.Turn,
    subtype: "speaker",
    variant,
    properties: {
      conversation_id: meetingUid,
      turn_index: index,
      role: "user",
      timestamp: toISOString(date) ?? undefined,
      has_code_blocks: false,
      speaker: speaker || undefined,
      platform: PLATFORM,
      variant,
    },
  };
}

/** No absolute path: the copy of the source lies elsewhere. */
function originalPlace({ uid }: Transcript, date: Date | undefined, kind: Readonly<Record<string, unknown>>) {
  const time = sourceTimeOrEpoch(date).toISOString();
  // Uids use forward slashes on every platform. "a/b/talk" gives "a/b", and a file right in the
  // chosen folder gives ".".
  const folderPath = posix.dirname(uid);
  return { "create-time": time, "edit-time": time, metadata: { folderPath, fileExt: "txt", ...kind } };
}

/** The web addresses in a text. */
export function extractUrlComponents(text: string): ComponentEntity[] {
  // Ids start again at comp_url_000 in each text, so they are unique only within one block. The
  // position is the offset of the address in the given text. matchAll requires the global flag and
  // works on a copy of the pattern, so no state is left between calls.
  return Array.from(text.matchAll(URL_PATTERN), ({ 0: url, index: position_in_content }, number) => ({
    component_id: `comp_url_${String(number).padStart(3, "0")}`,
    entity_type: EntityType.Bookmark,
    entity_subtype: "otter-url",
    entity_properties: { url } as ComponentEntity["entity_properties"],
    relationship: "embedded",
    source: "content",
    position_in_content,
    placement: "inline",
    role: "reference",
  }));
}

/**
 * The check keeps a missing date undefined; new Date(undefined) would give an invalid date, which
 * throws once it is written as an ISO string.
 */
function dateOf({ fileName }: Transcript): Date | undefined {
  const date = parseDateFromFilename(fileName);
  return date === undefined ? undefined : new Date(date);
}

/**
 * Takes off only the ending, in upper or lower case; a date in the name stays in the title.
 */
const titleOf = ({ fileName }: Transcript): string => fileName.replace(/\.txt$/i, "");
