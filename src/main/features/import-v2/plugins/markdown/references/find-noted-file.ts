import { posix } from "node:path";
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import { type ComponentEntityProperties, componentEntitiesOf } from "../../../parsing/component-entity.ts";
import { isLinkToFile } from "../../../shared/documents/find-linked-file.ts";
import { listReferences } from "./references-in.ts";

interface NamingBlock {
  readonly content: string;
  readonly metadata: PlainRecord;
}

/** By the facts of their blocks: a table may link to a thousand files, and each of its links is asked about. */
const KNOWN = new WeakMap<PlainRecord, NotedFiles>();

/** The stored file that a block means by a link, as its import has told beside the text. */
export function findNotedFile(link: string, block: NamingBlock): ComponentEntityProperties | undefined {
  const files = KNOWN.get(block.metadata) ?? new NotedFiles(block);
  KNOWN.set(block.metadata, files);
  return files.find(link);
}

class NotedFiles {
  readonly #block: NamingBlock;
  readonly #byLink: ReadonlyMap<string | undefined, ComponentEntityProperties>;
  /** Older imports didn't tell by which links a text names its files. */
  readonly #byName: ReadonlyMap<string, readonly ComponentEntityProperties[]>;
  #links: ReadonlyMap<string, readonly string[]> | undefined;

  constructor(block: NamingBlock) {
    this.#block = block;
    const files = componentEntitiesOf(block.metadata)
      .map(({ entity_properties }) => entity_properties ?? {})
      .filter(({ resource_uri }) => typeof resource_uri === "string");
    // Of several for the same link, the first one holds.
    this.#byLink = new Map(files.toReversed().map((file) => [file.asset_uri, file]));
    this.#byName = Map.groupBy(
      files.filter(({ asset_uri }) => !asset_uri),
      ({ filename }) => toKey(filename ?? ""),
    );
  }

  find(link: string): ComponentEntityProperties | undefined {
    const noted = this.#byLink.get(link);
    return noted || this.#byName.size === 0 || !isLinkToFile(link) ? noted : this.#findByOrder(link);
  }

  /** "2023/Invoice.pdf" and "2024/Invoice.pdf" are known by their order then, unless one of them leads nowhere. */
  #findByOrder(link: string): ComponentEntityProperties | undefined {
    const name = toKey(nameInLink(link));
    const files = this.#byName.get(name);
    if (!files) return undefined;
    this.#links ??= Map.groupBy(
      Array.from(listReferences(this.#block), (reference) => reference.link).filter(
        (each) => !this.#byLink.has(each),
      ),
      (each) => toKey(nameInLink(each)),
    );
    const links = [...new Set([...(this.#links.get(name) ?? []), link])];
    return links.length === files.length ? files[links.indexOf(link)] : undefined;
  }
}

/** Behind the name may stand a place within the file. */
export function nameInLink(link: string): string {
  const path = link.replace(/#.*$/s, "").replaceAll("\\", "/");
  try {
    return posix.basename(decodeURIComponent(path));
  } catch {
    return posix.basename(path);
  }
}

/** Importers find files whatever the case. */
const toKey = (name: string): string => name.normalize("NFC").toLowerCase();
