import { type PlainRecord, recordOf } from "../../values.ts";
import { type AnnotatedText, attributesOf, BLOCK_MARKER } from "../annotated-text.ts";
import { type Edit, editText } from "./edit-text.ts";
import { readRange } from "./range.ts";

/** What a note refers to: another one, or a file that it shows. Neither, when nobody has written it yet. */
interface Target {
  readonly address?: string;
  readonly file?: PlainRecord;
}

const WIKI_LINK = /!?\[\[([^[\]\n|]+)(?:\|([^[\]\n]*))?\]\]/g;

/** For a text that can hold no links, such as a title. */
export const withoutWikiLinks = (text: string): string => text.replace(WIKI_LINK, nameOf);

/** For the line of a list. Only an importer can tell links from code such as `[[ -f x ]]`. */
export function nameLinkedNotes(text: string, metadata: unknown): string {
  const { component_entities } = recordOf(metadata);
  const entities = Array.isArray(component_entities) ? component_entities.map(recordOf) : [];
  return readTargets(entities).size > 0 ? withoutWikiLinks(text) : text;
}

/**
 * Has links between notes lead on, and puts files in their places, by what the importer has found out about them. What
 * stood there is the attribute `written` of each: "[[Kyoto|the city]]", or the path of the other note.
 */
export function linkNotes(content: AnnotatedText, entities: readonly PlainRecord[]): AnnotatedText {
  const targets = readTargets(entities);
  if (targets.size === 0) return content;
  const edits: Edit[] = [];
  const links: PlainRecord[] = [];
  const blocks = [...content.blocks];
  const code = content.marks
    .filter(({ type }) => type === "code_inline")
    .map(({ range }) => readRange(range));
  let movedBy = 0;
  for (const { 0: written, 1: link = "", 2: alias, index: start } of content.text.matchAll(WIKI_LINK)) {
    const target = targets.get(toPlainLink(link));
    if (!target || code.some((each) => each.start <= start && start < each.end)) continue;
    const text = target.file ? BLOCK_MARKER : nameOf(written, link, alias);
    const place = start + movedBy;
    if (target.file) {
      const index = countMarkers(content.text, start) + edits.filter(isFile).length;
      const alt = written.startsWith("!") ? "" : alias?.trim();
      insertFile(blocks, index, { ...target.file, ...(alt && { alt }), written });
    } else {
      const attributes = { ...(target.address && { url: target.address }), written };
      links.push({ type: "link", range: `[${place}..${place + text.length})`, attributes });
    }
    edits.push({ start, end: start + written.length, text });
    movedBy += text.length - written.length;
  }
  const marks = content.marks.map((mark) => leadOn(mark, targets));
  const edited = editText({ ...content, marks }, edits);
  const shown = blocks.map((block) => showFile(block, targets));
  return { ...edited, blocks: shown, marks: [...edited.marks, ...links] };
}

/** Leads to a note by the id that its source gives it, and to the heading that a link names behind "#". */
function addressOfNote(uid: string, link: string): string {
  const [, heading] = /#(.+)$/s.exec(link) ?? [];
  const address = `kestrune://internal/0/block/${encodeURIComponent(uid)}`;
  return heading ? `${address}#${encodeURIComponent(decode(heading))}` : address;
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** What a link is called in its text. Behind the name of a picture stands how wide it is. */
function nameOf(written: string, link: string, alias = ""): string {
  const ownName = written.startsWith("!") ? "" : alias.trim();
  return ownName || toPlainLink(link).replace(/^#/, "").replaceAll("#", " › ");
}

/** In a table, a backslash stands before the alias. */
const toPlainLink = (link: string): string => link.replace(/\\$/, "").trim();

function readTargets(entities: readonly PlainRecord[]): ReadonlyMap<unknown, Target> {
  const targets = new Map<unknown, Target>();
  for (const { entity_subtype, entity_properties, relationship } of entities) {
    const { asset_uri: link, ...file } = recordOf(entity_properties);
    const { target_uid: uid, resource_uri, url } = file;
    if (entity_subtype === "markdown-note") {
      targets.set(link, uid === undefined ? {} : { address: addressOfNote(String(uid), String(link)) });
    } else if (entity_subtype === "worddoc-link" && uid) {
      targets.set(url, { address: addressOfNote(String(uid), "") });
    } else if (relationship === "embedded" && link && (resource_uri || uid)) {
      targets.set(link, { file });
    }
  }
  return targets;
}

const isFile = ({ text }: Edit): boolean => text === BLOCK_MARKER;

const countMarkers = (text: string, end: number): number => text.slice(0, end).split(BLOCK_MARKER).length - 1;

function insertFile(blocks: PlainRecord[], index: number, attributes: PlainRecord): void {
  const { type, parents, selfClosing } = blocks[index - 1] ?? { selfClosing: true };
  const around = Array.isArray(parents) ? parents : [];
  const file = {
    type: "media",
    selfClosing: true,
    parents: selfClosing ? around : [...around, type],
    attributes,
  };
  blocks.splice(index, 0, file);
}

/** Links in the form of markdown are marked already, with the path of the other note. */
function leadOn(mark: PlainRecord, targets: ReadonlyMap<unknown, Target>): PlainRecord {
  const attributes = attributesOf(mark);
  const address = mark.type === "link" ? targets.get(attributes.url)?.address : undefined;
  if (!address) return mark;
  return { ...mark, attributes: { ...attributes, url: address, written: attributes.url } };
}

/** Pictures in the form of markdown are known by their links. Where the vault has a copy, that is told already. */
function showFile(block: PlainRecord, targets: ReadonlyMap<unknown, Target>): PlainRecord {
  const attributes = attributesOf(block);
  const file = block.type === "media" ? targets.get(attributes.src)?.file : undefined;
  return file?.target_uid ? { ...block, attributes: { ...attributes, ...file } } : block;
}
