import { textOf } from "../../../../../shared/values.ts";

type Fields = Readonly<Record<string, unknown>>;

/** Of these, the tags stand in the text. */
const TAGGED_IN_TEXT: readonly unknown[] = ["apple-notes-note", "roam-page", "roam-block"];

/** What a program for notes keeps beside a note. */
export interface NoteFacts {
  readonly tags: readonly string[];
  /** The page from which it was taken. */
  readonly address: string;
  readonly place: string;
  /** When it reminds of itself, and whether that is done. */
  readonly reminder: { readonly time: string; readonly isDone: boolean } | null;
}

export function readNoteFacts({ type, subtype, properties }: Fields): NoteFacts | null {
  if (type !== "Note") return null;
  const { tags, source_url, place_name, reminder_time, reminder_done_time } = (properties ?? {}) as Fields;
  const time = textOf(reminder_time);
  return {
    tags: Array.isArray(tags) && !TAGGED_IN_TEXT.includes(subtype) ? [...new Set(tags.map(String))] : [],
    address: textOf(source_url),
    place: textOf(place_name),
    reminder: time ? { time, isDone: textOf(reminder_done_time) !== "" } : null,
  };
}
