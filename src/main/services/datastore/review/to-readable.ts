import { readText } from "../../../../../shared/reading/read-text.ts";
import { writeText } from "../../../../../shared/reading/write-text.ts";
import type { PropertyChange } from "../../../features/import-v2/framework/property-change.ts";
import { parseImportedText } from "../../../features/import-v2/parsing/parsing-stage.ts";

/** What an event has stored of a text. */
export interface RecordedText {
  readonly content?: string | undefined;
  /** As JSON text. */
  readonly metadata?: string | undefined;
}

/** As one reads it. What is crossed out in the row of a table only its cells know, so it is empty. */
export function toReadable({ content = "", metadata = "" }: RecordedText, datasourceName: string): string {
  const source = { refs: {}, input: { datasourceName } };
  const { parsed, metadata: fields } = parseImportedText(source, { content, metadata });
  const { text, blocks, marks } = parsed;
  const annotations = { annotations_text: text, annotations_blocks: blocks, annotations_marks: marks };
  return writeText(readText({ content, ...annotations, metadata: fields })).trim();
}

/** The text as it was before these changes. */
export function undoChanges(record: RecordedText, changes: readonly PropertyChange[]): RecordedText {
  const formerOf = (name: keyof RecordedText) => {
    const change = changes.find(({ property }) => property === name);
    return change ? String(change.oldValue ?? "") : record[name];
  };
  return { content: formerOf("content"), metadata: formerOf("metadata") };
}

/** A block that was only parsed anew is listed with two empty values. */
export function parseChanges(json = "[]"): readonly PropertyChange[] {
  try {
    const changes: unknown = JSON.parse(json || "[]");
    return Array.isArray(changes) ? changes.filter(({ oldValue, newValue }) => oldValue !== newValue) : [];
  } catch {
    // The file is damaged here. What the text is now can be told all the same.
    return [];
  }
}
