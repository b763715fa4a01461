/*
 * Reads from a block the values of which only the different ones count, such as mail addresses or
 * threads. Each reader returns a list, empty where the block isn't of its kind, so one block can
 * give none, one or many. What makes two values the same is decided apart from that, by the text
 * that identify gives for each.
 */
import { isRecord } from "../../../../../shared/values.ts";
import type { CountedBlock } from "./counted-block.ts";
import { isFilled, isPresent, listElements } from "./readings.ts";
import { isSegment, speakerOf } from "./transcripts.ts";

type Values = (block: CountedBlock) => readonly unknown[];

const NONE: readonly never[] = [];
const ifFilled = (value: unknown): readonly unknown[] => (isFilled(value) ? [value] : NONE);

/** What counts once, in however many blocks it is. */
export const DISTINCT_VALUES = {
  folderPaths: ({ processed }) => ifFilled(processed.folderPathAbs),
  columns: ({ subtype, original }) => (subtype === "csv-row" ? Object.keys(original) : NONE),
  sourceAuthors: ({ type, subtype, properties }) =>
    type === "citation" && subtype === "readwise-source" ? ifFilled(properties.author) : NONE,
  listedParticipants: ({ properties }) => listElements(properties.participants),
  emailAddresses: ({ type, properties }) =>
    type === "email"
      ? [properties.from, properties.to, properties.cc, properties.bcc].flatMap(readAddresses)
      : NONE,
  threads: ({ type, properties, original }) => {
    // The entity's own thread_id wins, and the original's threadId is only asked when that is
    // absent.
    const thread = type === "email" ? (properties.thread_id ?? original.threadId) : undefined;
    return isPresent(thread) ? [thread] : NONE;
  },
  speakers: (block) => (isSegment(block) ? ifFilled(speakerOf(block)) : NONE),
  listedTags: ({ properties }) => listElements(properties.tags),
} as const satisfies Readonly<Record<string, Values>>;

/** The same for all that name the same. */
export function identify(value: unknown): string {
  // "tea " and "tea" are one value, "Tea" is another. Records are compared by their JSON text, so
  // the order of their fields matters.
  return typeof value === "string" ? value.trim() : JSON.stringify(value);
}

function readAddresses(people: unknown): readonly string[] {
  // One person and a list of them both become a flat list here. A name followed by an address in
  // angle brackets gives the address alone, in lower case, so that one mailbox written in two ways
  // counts once.
  return [people ?? NONE].flat().flatMap((person) => {
    const address = isRecord(person) ? person.address : person;
    if (typeof address !== "string" || address.trim() === "") return NONE;
    return (/<([^<>]+)>\s*$/.exec(address)?.[1] ?? address).trim().toLowerCase();
  });
}
