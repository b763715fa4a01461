import { posix } from "node:path";
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import { type ComponentEntityProperties, componentEntitiesOf } from "../../../parsing/component-entity.ts";
import { isLinkToFile } from "../../../shared/documents/find-linked-file.ts";
import { listReferences } from "./references-in.ts";

interface NamingBlock {
  readonly content: string;
  readonly metadata: PlainRecord;
}

/** The stored file that a block means by a link, as its import has told beside the text. */
export function findNotedFile(link: string, block: NamingBlock): ComponentEntityProperties | undefined {
  const files = componentEntitiesOf(block.metadata)
    .map(({ entity_properties }) => entity_properties ?? {})
    .filter(({ resource_uri }) => typeof resource_uri === "string");
  const noted = files.find(({ asset_uri }) => asset_uri === link);
  return noted || files.length === 0 || !isLinkToFile(link) ? noted : findByOrder(link, files, block);
}

/**
 * Older imports didn't tell by which links a text names its files. "2023/Invoice.pdf" and "2024/Invoice.pdf" are known by
 * their order then, unless one of them leads nowhere.
 */
function findByOrder(
  link: string,
  files: readonly ComponentEntityProperties[],
  block: NamingBlock,
): ComponentEntityProperties | undefined {
  const name = toKey(nameInLink(link));
  const named = files.filter(({ asset_uri, filename }) => !asset_uri && filename && toKey(filename) === name);
  if (named.length === 0) return undefined;
  const written = Array.from(listReferences(block), (reference) => reference.link);
  const others = written.filter((each) => toKey(nameInLink(each)) === name && !isNoted(each, files));
  const links = [...new Set([...others, link])];
  return links.length === named.length ? named[links.indexOf(link)] : undefined;
}

const isNoted = (link: string, files: readonly ComponentEntityProperties[]): boolean =>
  files.some(({ asset_uri }) => asset_uri === link);

/** Behind the name may stand a place within the file. */
export function nameInLink(link: string): string {
  const path = link.replace(/#.*$/s, "");
  try {
    return posix.basename(decodeURIComponent(path));
  } catch {
    return posix.basename(path);
  }
}

/** Importers find files whatever the case. */
const toKey = (name: string): string => name.normalize("NFC").toLowerCase();
