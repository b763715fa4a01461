import { type PlainRecord, recordOf, textOf } from "../../values.ts";
import { type AnnotatedText, attributesOf } from "../annotated-text.ts";

/** Of chats between people, and with assistants. */
const MESSAGES: readonly unknown[] = ["Message", "Turn"];
const NAMELESS_IN_TEXT: readonly unknown[] = [...MESSAGES, "Note"];

/** By the attributes of its place in a text. */
export const nameFile = ({ filename, alt }: PlainRecord): string =>
  `![[${textOf(filename) || textOf(alt) || "File"}]]`;

/** What `nameFile` calls the files in a note or a message, whose text doesn't name them. */
export function listFileNames({ entity, component_entities }: PlainRecord): string[] {
  if (!NAMELESS_IN_TEXT.includes(recordOf(entity).type) || !Array.isArray(component_entities)) return [];
  // What lies in the paragraphs below, they name themselves.
  const files = component_entities.map(recordOf).filter(({ source }) => source !== "below");
  return files
    .map(({ entity_properties }) => recordOf(entity_properties))
    .map(({ filename, file_name }) => textOf(filename) || textOf(file_name))
    .filter(Boolean);
}

/** Of some files only the text is there, which has blocks of its own: they name the file, too. */
export function withoutFilesBelow(
  files: readonly PlainRecord[],
  { component_entities }: PlainRecord,
): PlainRecord[] {
  const entities: readonly unknown[] = Array.isArray(component_entities) ? component_entities : [];
  const names = entities
    .map((entity) => recordOf(recordOf(entity).entity_properties))
    .filter(({ has_extracted_text, resource_uri }) => has_extracted_text === true && !resource_uri)
    .map(({ file_name }) => file_name);
  return files.filter(({ filename, sha256 }) => sha256 || !names.includes(filename));
}

/** Files that somebody sent with a message, or instead of one: its text doesn't have them. */
export function nameSentFiles({ blocks }: AnnotatedText, metadata: PlainRecord): string[] {
  if (!MESSAGES.includes(recordOf(metadata.entity).type)) return [];
  const files = blocks.filter(({ type }) => type === "media").map(attributesOf);
  const sent = files.filter(({ source }) => source === "metadata");
  return withoutFilesBelow(sent, metadata).map(nameFile);
}
