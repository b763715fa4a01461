import { basename } from "node:path";
import { isRecord, parseRecord } from "../../../../../../shared/values.ts";
import { toMediaTarget } from "../../transform/media-target.ts";
import type { RestoredFiles } from "../restored-files.ts";

/** A note in an exported folder. */
export interface ExportedNote {
  readonly path: string;
  /** None: all files keep the names that they have in the vault. */
  readonly restoredFiles?: RestoredFiles | undefined;
}

const LINK_TARGET = /(\]\(\s*)(?:<([^<>\n]+)>|([^\s()<>]+))/g;
const HTML_PICTURE = /(<img\s(?:[^<>]*\s)?src\s*=\s*["']?)([^"'<>]+)/gi;
const BY_NAME = /(!?\[([^[\]\n]*)\])(?:\[([^[\]\n]*)\])?(?![(:])/g;
const NAMED_FILE = /(!?)\[\[([^[\]\n|]+)(?:\|([^[\]\n]*))?\]\]/g;

/** Has a text find its files where the export puts them. In a folder of notes, most can lie where they always did. */
export function linkStoredFiles(content: string, metadata: string | null, note?: ExportedNote): string {
  if (!metadata?.includes('"resource_uri"')) return content;
  const targets = findTargets(metadata);
  const wayUp = "../".repeat((note?.path.split("/").length ?? 1) - 1);
  const find = (link: string, isByName: boolean) => {
    const target = targets.get(link) ?? targets.get(basename(decode(link)));
    if (target === undefined) return undefined;
    const isRestored = note?.restoredFiles?.restore(
      { link, isByName, notePath: note.path },
      basename(target),
    );
    return isRestored ? undefined : wayUp + target;
  };
  const definitions = findDefined(metadata, (link) => find(link, false));
  return content
    .replace(BY_NAME, (written, text: string, label: string, name?: string) => {
      const target = definitions.size > 0 && definitions.get((name || label).toLowerCase());
      return target ? `${text}(${target})` : written;
    })
    .replace(HTML_PICTURE, (written, start: string, link: string) => {
      const target = find(link, false);
      return target === undefined ? written : start + target;
    })
    .replace(LINK_TARGET, (written, start: string, bracketed?: string, plain?: string) => {
      const target = find(bracketed ?? plain ?? "", false);
      return target === undefined ? written : `${start}${target}`;
    })
    .replace(NAMED_FILE, (written, sign: string, name: string, alias?: string) => {
      const target = find(name.trim(), true);
      return target === undefined ? written : `${sign}[${alias ?? name}](${target})`;
    });
}

/** The same for a row, whose callout is written as its source had it. */
export function linkFilesOfRow<Row extends LinkedRow>(row: Row, note: ExportedNote): Row {
  const content = linkStoredFiles(row.content, row.metadata, note);
  if (!row.metadata?.includes('"blockType":"callout"')) return { ...row, content };
  const metadata = parseRecord(row.metadata) ?? {};
  const rawContent = linkStoredFiles(String(metadata.rawContent ?? ""), row.metadata, note);
  return { ...row, content, metadata: JSON.stringify({ ...metadata, rawContent }) };
}

interface LinkedRow {
  readonly content: string;
  readonly metadata: string | null;
}

/** Where the names lead that another place of the source explains, as far as those are files that lie elsewhere now. */
function findDefined(metadata: string, find: (link: string) => string | undefined): Map<string, string> {
  const found = new Map<string, string>();
  const { definitions } = parseRecord(metadata) ?? {};
  for (const definition of Array.isArray(definitions) ? definitions : []) {
    const [, name = "", address = ""] = /^\[(.+?)\]: <(.*?)(?<!\\)>/s.exec(String(definition)) ?? [];
    const target = find(address.replace(/\\(.)/g, "$1").replaceAll("&amp;", "&"));
    if (target !== undefined) found.set(name, target);
  }
  return found;
}

/** By the link in the text, and by the name of the file. */
function findTargets(metadata: string): Map<string, string> {
  const targets = new Map<string, string>();
  const { component_entities: entities } = parseRecord(metadata) ?? {};
  for (const entity of Array.isArray(entities) ? entities : []) {
    const { asset_uri, filename, resource_uri } = propertiesOf(entity);
    if (typeof resource_uri !== "string") continue;
    for (const name of [asset_uri, filename]) {
      if (typeof name === "string") targets.set(name, toMediaTarget(resource_uri));
    }
  }
  return targets;
}

function propertiesOf(entity: unknown) {
  return isRecord(entity) && isRecord(entity.entity_properties) ? entity.entity_properties : {};
}

function decode(link: string): string {
  try {
    return decodeURIComponent(link);
  } catch {
    return link;
  }
}
