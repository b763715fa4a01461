/*
 * Writes the lines that follow the content of an ENEX note, from the facts of its root row and
 * from the attributes that the import kept. Values are escaped on the way, and what is absent gets
 * no element.
 */
import { isRecord, type PlainRecord, parseRecord } from "../../../../../../shared/values.ts";
import { type DatedRow, readEntryFacts } from "../entry-facts.ts";
import { escapeHtml } from "./escape-html.ts";

/** What follows the text of a note: when it was written, its tags, and what else its source told of it. */
export function describeEnexNote(root: DatedRow): string[] {
  const metadata = parseRecord(root.metadata);
  const { created, updated, tags, author, url } = readEntryFacts(root, metadata);
  const { original } = metadata ?? {};
  // Kept attributes win as a whole: author and url are not merged into them. Without them, authors
  // "A" and "B" become "A, B".
  const attributes =
    isRecord(original) && isRecord(original.noteAttributes)
      ? original.noteAttributes
      : { ...(author && { author: [author].flat().join(", ") }), ...(url && { sourceUrl: url }) };
  const details = writeAttributes(attributes);
  return [
    ...writeTime("created", created),
    ...writeTime("updated", updated),
    ...(tags ?? []).map((tag) => writeElement("tag", tag)),
    ...(details.length > 0 ? ["<note-attributes>", ...details, "</note-attributes>"] : []),
  ];
}

function writeTime(name: string, time: string | undefined): string[] {
  // 2024-03-05T09:30:00.000Z becomes 20240305T093000Z. The time has to be one that Date can read,
  // as toISOString throws otherwise.
  return time ? [writeElement(name, new Date(time).toISOString().replace(/[-:]|\.\d+/g, ""))] : [];
}

/** Imports keep them under their names in camel case. */
function writeAttributes(attributes: PlainRecord): string[] {
  return Object.entries(attributes).flatMap(([name, value]) => {
    const element = name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
    // The name goes into the tag unescaped. So sourceUrl passes as source-url, while a name with a
    // digit or a colon is left out.
    if (!/^[a-z-]+$/.test(element)) return [];
    if (!Array.isArray(value)) return writeElement(element, value);
    // A list gives one element for each record in it, with its key as an attribute.
    return value
      .filter(isRecord)
      .map(
        (entry) =>
          `<${element} key="${escapeHtml(String(entry.key))}">${escapeHtml(String(entry.value))}</${element}>`,
      );
  });
}

const writeElement = (name: string, value: unknown) => `<${name}>${escapeHtml(String(value))}</${name}>`;
