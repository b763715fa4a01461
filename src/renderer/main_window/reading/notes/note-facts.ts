type Fields = Readonly<Record<string, unknown>>;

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
  const fields = (properties ?? {}) as Fields;
  const isEvernote = fields.platform === "evernote";
  if (type !== "Note" || (!isEvernote && subtype !== "apple-notes-note")) return null;
  const { tags, source_url, place_name, reminder_time, reminder_done_time } = fields;
  const time = textOf(reminder_time);
  return {
    // Those of Apple Notes stand in the text.
    tags: isEvernote && Array.isArray(tags) ? tags.map(String) : [],
    address: textOf(source_url),
    place: textOf(place_name),
    reminder: time ? { time, isDone: textOf(reminder_done_time) !== "" } : null,
  };
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
