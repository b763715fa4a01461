import { type AnnotatedContent, BLOCK_MARKER } from "../../content/content-tree.ts";
import { addressAround, addressOfNote } from "../../content/links/internal-address.ts";

type Fields = Readonly<Record<string, unknown>>;

/** What a note refers to: another one, or a file that it shows. Neither, when nobody has written it yet. */
interface Target {
  readonly address?: string;
  readonly file?: Fields;
}

interface Edit {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

const WIKI_LINK = /!?\[\[([^[\]\n|]+)(?:\|([^[\]\n]*))?\]\]/g;

/** For a text that can hold no links, such as a title. */
export const withoutWikiLinks = (text: string): string => text.replace(WIKI_LINK, nameOf);

/** For the line of a list. Only an importer can tell links from code such as `[[ -f x ]]`. */
export function nameLinkedNotes(text: string, metadata: Fields): string {
  const entities = Array.isArray(metadata.component_entities) ? metadata.component_entities : [];
  return readTargets(entities).size > 0 ? withoutWikiLinks(text) : text;
}

/**
 * Has links between notes lead on, and puts files in their places, by what the importer has found out about them. Links
 * within a note need the number of the text that they stand in.
 */
export function linkNotes(
  { text, blocks, marks }: AnnotatedContent,
  entities: readonly Fields[],
  ownId?: number,
): AnnotatedContent {
  const ownMarks = ownId === undefined ? marks : marks.map((mark) => leadWithin(mark as Fields, ownId));
  return linkOthers({ text, blocks, marks: ownMarks }, entities);
}

function linkOthers(content: AnnotatedContent, entities: readonly Fields[]): AnnotatedContent {
  const targets = readTargets(entities);
  if (targets.size === 0) return content;
  const edits: Edit[] = [];
  const links: Fields[] = [];
  const blocks = [...content.blocks];
  let movedBy = 0;
  for (const { 0: written, 1: link = "", 2: alias, index: start } of content.text.matchAll(WIKI_LINK)) {
    const target = targets.get(toPlainLink(link));
    if (!target) continue;
    const text = target.file ? BLOCK_MARKER : nameOf(written, link, alias);
    const place = start + movedBy;
    if (target.file)
      insertFile(blocks, countMarkers(content.text, start) + edits.filter(isFile).length, target.file);
    if (target.address) {
      links.push({
        type: "link",
        range: `[${place}..${place + text.length})`,
        attributes: { url: target.address },
      });
    }
    edits.push({ start, end: start + written.length, text });
    movedBy += text.length - written.length;
  }
  const marks = content.marks.map((mark) => moveMark(leadOn(mark as Fields, targets), edits));
  const shown = blocks.map((block) => showFile(block as Fields, targets));
  return { text: applyEdits(content.text, edits), blocks: shown, marks: [...marks, ...links] };
}

/** What a link is called in its text. Behind the name of a picture stands how wide it is. */
function nameOf(written: string, link: string, alias = ""): string {
  const ownName = written.startsWith("!") ? "" : alias.trim();
  return ownName || toPlainLink(link).replace(/^#/, "").replaceAll("#", " › ");
}

/** In a table, a backslash stands before the alias. */
const toPlainLink = (link: string): string => link.replace(/\\$/, "").trim();

function readTargets(entities: readonly Fields[]): ReadonlyMap<unknown, Target> {
  const targets = new Map<unknown, Target>();
  for (const { entity_subtype, entity_properties, relationship } of entities) {
    const { asset_uri: link, ...file } = (entity_properties ?? {}) as Fields;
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

function insertFile(blocks: unknown[], index: number, attributes: Fields): void {
  const { type, parents, selfClosing } = (blocks[index - 1] ?? { selfClosing: true }) as Fields;
  const around = Array.isArray(parents) ? parents : [];
  const file = {
    type: "media",
    selfClosing: true,
    parents: selfClosing ? around : [...around, type],
    attributes,
  };
  blocks.splice(index, 0, file);
}

/** To a heading of the same note. */
function leadWithin(mark: Fields, ownId: number): Fields {
  const { url, ...attributes } = (mark.attributes ?? {}) as Fields;
  const [, heading] = (mark.type === "link" && /^#(.+)$/s.exec(String(url))) || [];
  return heading ? { ...mark, attributes: { ...attributes, url: addressAround(ownId, heading) } } : mark;
}

/** Links in the form of markdown are marked already, with the path of the other note. */
function leadOn(mark: Fields, targets: ReadonlyMap<unknown, Target>): Fields {
  const attributes = (mark.attributes ?? {}) as Fields;
  const address = mark.type === "link" ? targets.get(attributes.url)?.address : undefined;
  return address ? { ...mark, attributes: { ...attributes, url: address } } : mark;
}

/** Pictures in the form of markdown are known by their links. Where the vault has a copy, that is told already. */
function showFile(block: Fields, targets: ReadonlyMap<unknown, Target>): Fields {
  const attributes = (block.attributes ?? {}) as Fields;
  const file = block.type === "media" ? targets.get(attributes.src)?.file : undefined;
  return file?.target_uid ? { ...block, attributes: { ...attributes, ...file } } : block;
}

function moveMark(mark: Fields, edits: readonly Edit[]): Fields {
  if (edits.length === 0) return mark;
  return {
    ...mark,
    range: String(mark.range).replace(/\d+/g, (place) => String(move(Number(place), edits))),
  };
}

function move(place: number, edits: readonly Edit[]): number {
  let moved = place;
  for (const { start, end, text } of edits) {
    if (place >= end) moved += text.length - (end - start);
    else if (place > start) moved -= place - start;
  }
  return moved;
}

function applyEdits(text: string, edits: readonly Edit[]): string {
  let edited = "";
  let from = 0;
  for (const edit of edits) {
    edited += text.slice(from, edit.start) + edit.text;
    from = edit.end;
  }
  return edited + text.slice(from);
}
