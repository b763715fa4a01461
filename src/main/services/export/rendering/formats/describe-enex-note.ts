import { isRecord, type PlainRecord, parseRecord } from "../../../../libs/parse-record.ts";
import { escapeHtml } from "./escape-html.ts";

/** What follows the text of a note: when it was written, its tags, and what else its source told of it. */
export function describeEnexNote(metadata: string | null): string[] {
  const { entity, original } = parseRecord(metadata) ?? {};
  const properties = isRecord(entity) && isRecord(entity.properties) ? entity.properties : {};
  const { created_at, updated_at, tags } = properties;
  const attributes = isRecord(original) && isRecord(original.noteAttributes) ? original.noteAttributes : {};
  const details = writeAttributes(attributes);
  return [
    ...writeTime("created", created_at),
    ...writeTime("updated", updated_at),
    ...(Array.isArray(tags) ? tags : []).map((tag) => writeElement("tag", tag)),
    ...(details.length > 0 ? ["<note-attributes>", ...details, "</note-attributes>"] : []),
  ];
}

function writeTime(name: string, value: unknown): string[] {
  const time = new Date(typeof value === "string" ? value : Number.NaN);
  // Imports write the beginning of 1970 for a time that nobody knows.
  if (!time.getTime()) return [];
  return [writeElement(name, time.toISOString().replace(/[-:]|\.\d+/g, ""))];
}

/** Imports keep them under their names in camel case. */
function writeAttributes(attributes: PlainRecord): string[] {
  return Object.entries(attributes).flatMap(([name, value]) => {
    const element = name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
    if (!/^[a-z-]+$/.test(element)) return [];
    if (!Array.isArray(value)) return writeElement(element, value);
    return value
      .filter(isRecord)
      .map(
        (entry) =>
          `<${element} key="${escapeHtml(String(entry.key))}">${escapeHtml(String(entry.value))}</${element}>`,
      );
  });
}

const writeElement = (name: string, value: unknown) => `<${name}>${escapeHtml(String(value))}</${name}>`;
