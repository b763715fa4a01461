import { isRecord, recordOf } from "../values.ts";
import { withoutWikiLinks } from "./text/link-notes.ts";

/** A name with its value. */
export type NoteProperty = readonly [name: string, value: string];

/** The properties at the top of a note that say something, as people read them. None for any other text. */
export function notePropertiesOf(metadata: unknown): readonly NoteProperty[] {
  const { blockType, parsed } = recordOf(metadata);
  if (blockType !== "frontmatter" || !isRecord(parsed)) return [];
  return Object.entries(parsed)
    .map(([name, value]): NoteProperty => [name, write(value)])
    .filter(([, value]) => value !== "");
}

/** Those that pass the test, each with its name: "tags: paint, done". All of them where none does. */
export function tellNoteProperties(
  metadata: unknown,
  isFound: (line: string) => boolean = () => true,
): readonly string[] {
  const lines = notePropertiesOf(metadata).map(([name, value]) => `${name}: ${withoutWikiLinks(value)}`);
  const found = lines.filter(isFound);
  return found.length > 0 ? found : lines;
}

function write(value: unknown): string {
  if (Array.isArray(value)) return value.map(write).filter(Boolean).join(", ");
  if (typeof value === "boolean") return value ? "Yes" : "No";
  if (!isRecord(value)) return String(value ?? "");
  return Object.entries(value)
    .map(([name, part]) => `${name}: ${write(part)}`)
    .join(", ");
}
