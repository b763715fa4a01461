import { posix } from "node:path";
import { isRecord, parseRecord } from "../../../../libs/parse-record.ts";
import { safeFileName } from "../../packaging/safe-file-name.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";
import type { DocumentRow } from "../../working-database/rows.ts";

const SELECT_RENAMED = `
  SELECT source_uid, documents.path FROM documents CROSS JOIN source_blocks ON _id = documents.root_id
  WHERE source_uid <> documents.path`;

const NOTE = /\.(?:md|markdown)$/i;
const CODE = String.raw`(?<ticks>\x60+)(?!\x60).*?(?<!\x60)\k<ticks>(?!\x60)`;
const WIKILINK = String.raw`(?<embed>!?)\[\[(?<name>[^[\]\n|#]+?)(?<place>#[^[\]\n|]*?)?(?<alias>\\?\|[^[\]\n]*)?\]\]`;
const LINK = String.raw`(?<start>\]\(\s*|^ {0,3}\[[^\]\n]+\]:[ \t]*)(?:<(?<bracketed>[^<>\n]+)>|(?<plain>[^\s()<>]+))`;
const LINKS = new RegExp([CODE, WIKILINK, LINK].join("|"), "gms");

type LinkParts = Readonly<Record<string, string | undefined>>;

/** A note from the folder that is exported. */
interface LinkingNote {
  /** Where it lay. */
  readonly source: string;
  /** Where it lies now. */
  readonly path: string;
}

/** Some systems refuse names that others allow. Links to notes that had to get another one lead there. */
export class RenamedNotes {
  readonly #paths = new Map<string, string>();
  readonly #names = new Map<string, string>();

  constructor(notes: Iterable<{ readonly source: string; readonly path: string }>) {
    for (const { source, path } of notes) {
      if (!NOTE.test(source) || source.normalize("NFC") === path) continue;
      this.#paths.set(source, path);
      const [name, newName] = [toName(source), toName(path)];
      if (name !== newName) this.#names.set(toKey(name), newName);
    }
  }

  static readFrom(tempDb: ExportTempDatabase): RenamedNotes {
    const rows = tempDb.execute<{ source_uid: string; path: string }>(SELECT_RENAMED);
    return new RenamedNotes(rows.map(({ source_uid: source, path }) => ({ source, path })));
  }

  /** The same row for one without such links. */
  linkIn(row: DocumentRow, note: LinkingNote): DocumentRow {
    if (this.#paths.size === 0 || !/\]\(|\[\[|\]:/.test(row.content)) return row;
    const metadata = parseRecord(row.metadata) ?? {};
    if (metadata.blockType === "code") return row;
    const separator = metadata.blockType === "table" ? "\\|" : "|";
    const link = (text: string) => this.#replaceLinks(text, note, separator);
    const { rawContent } = metadata;
    // Callouts are written as they were.
    const isChanged = typeof rawContent === "string" && link(rawContent) !== rawContent;
    return {
      ...row,
      content: link(row.content),
      ...(isChanged && { metadata: JSON.stringify({ ...metadata, rawContent: link(rawContent) }) }),
    };
  }

  #replaceLinks(text: string, note: LinkingNote, separator: string): string {
    return text.replace(LINKS, (written, ...matched: unknown[]) => {
      const parts = matched.at(-1);
      if (!isRecord(parts) || parts.ticks !== undefined) return written;
      const found = parts as LinkParts;
      return (
        (found.name === undefined ? this.#replaceTarget(found, note) : this.#replaceName(found, separator)) ??
        written
      );
    });
  }

  /** `[[What is love?]]`, which finds the note wherever it lies. */
  #replaceName({ embed, name = "", place = "", alias }: LinkParts, separator: string): string | undefined {
    const path = this.#paths.get(`${name}.md`);
    const newName = path === undefined ? this.#names.get(toKey(name)) : path.replace(NOTE, "");
    if (newName === undefined) return undefined;
    // What shows the note itself has no text of its own.
    const shown = alias ?? (embed ? "" : `${separator}${name}${place}`);
    return `${embed}[[${newName}${place}${shown}]]`;
  }

  #replaceTarget({ start, bracketed, plain }: LinkParts, { source, path }: LinkingNote): string | undefined {
    const [target = "", place = ""] = (bracketed ?? plain ?? "").split(/(?=#)/, 2);
    const wanted = decode(target);
    const beside = this.#paths.get(posix.join(posix.dirname(source), wanted));
    const newPath =
      beside === undefined ? this.#paths.get(wanted) : posix.relative(posix.dirname(path), beside);
    if (newPath === undefined) return undefined;
    if (bracketed !== undefined) return `${start}<${newPath}${place}>`;
    return start + newPath.replace(/[%#\s()]/g, toEscape) + place;
  }
}

const toName = (path: string): string => posix.basename(path).replace(NOTE, "");

/** Whoever links to a note needn't write its name exactly. Names that could stay may differ in nothing else. */
const toKey = (name: string): string => (safeFileName(name) === name ? name : name.toLowerCase());

const toEscape = (sign: string): string => ({ "(": "%28", ")": "%29" })[sign] ?? encodeURIComponent(sign);

function decode(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    return target;
  }
}
