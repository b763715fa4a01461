import { posix } from "node:path";
import { isRecord, parseRecord } from "../../../../../../shared/values.ts";
import { mimeTypeOfExtension } from "../../../../features/import-v2/shared/known-file-types.ts";
import { safeFileName } from "../../packaging/safe-file-name.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import type { ExportedTree } from "../exported-tree.ts";

// Other files of an imported folder become notes.
const SELECT_RENAMED = `
  WITH note AS (
    SELECT documents.path, folders.path || '/' || content AS file, source_uid
    FROM documents CROSS JOIN source_blocks AS root ON root._id = documents.root_id
    LEFT JOIN folders ON folders._id = folder AND instr(metadata, '"subtype":"filesystem"')
  )
  SELECT coalesce(file, source_uid) AS source, path FROM note
  WHERE source <> path AND (file IS NOT NULL OR source_uid LIKE '%.md' OR source_uid LIKE '%.markdown')`;

const NOTE = /\.(?:md|markdown)$/i;
const CODE = String.raw`(?<ticks>\x60+)(?!\x60).*?(?<!\x60)\k<ticks>(?!\x60)`;
const WIKILINK = String.raw`(?<embed>!?)\[\[(?<name>[^[\]\n|#]+?)(?<place>#[^[\]\n|]*?)?(?<alias>\\?\|[^[\]\n]*)?\]\]`;
const LINK = String.raw`(?<start>\]\(\s*|^ {0,3}\[[^\]\n]+\]:[ \t]*)(?:<(?<bracketed>[^<>\n]+)>|(?<plain>[^\s()<>]+))`;
const LINKS = new RegExp([CODE, WIKILINK, LINK].join("|"), "gms");

type LinkParts = Readonly<Record<string, string | undefined>>;

/** A note from the folder that is exported. */
interface MovedNote {
  /** Where it lay. */
  readonly source: string;
  /** Where it lies now. */
  readonly path: string;
}

/** Some systems refuse names that others allow. Links to notes that had to get another one lead there. */
export class RenamedNotes {
  readonly #paths = new Map<string, string>();
  readonly #names = new Map<string, string>();
  readonly #sources = new Map<string, string>();

  constructor(notes: Iterable<MovedNote>) {
    for (const { source: written, path } of notes) {
      const source = written.normalize("NFC");
      // What shows a picture would show a text in its place.
      if (source === path || isMedia(source)) continue;
      this.#paths.set(source, path);
      this.#sources.set(path, source);
      const name = toName(source);
      const newName = toName(path);
      // "Plan" can be the name of another note, unlike "Plan.pdf".
      if (name !== newName) this.#names.set(toKey(name), NOTE.test(source) ? newName : withoutEnding(path));
    }
  }

  static readFrom(tempDb: ExportTempDatabase): RenamedNotes {
    return new RenamedNotes(tempDb.execute<{ source: string; path: string }>(SELECT_RENAMED));
  }

  /** The text of the note that lies there. */
  linkFrom(tree: ExportedTree, path: string): ExportedTree {
    if (this.#paths.size === 0) return tree;
    return { ...tree, rows: this.#linkRows(tree, { source: this.#sources.get(path) ?? path, path }) };
  }

  *#linkRows({ root, rows }: ExportedTree, note: MovedNote): Generator<DocumentRow> {
    for (const row of rows) yield row === root ? row : this.linkIn(row, note);
  }

  /** The same row for one without such links. */
  linkIn(row: DocumentRow, note: MovedNote): DocumentRow {
    if (!/\]\(|\[\[|\]:/.test(row.content)) return row;
    const metadata = parseRecord(row.metadata) ?? {};
    if (metadata.blockType === "code") return row;
    const separator = metadata.blockType === "table" ? "\\|" : "|";
    const link = (text: string) => this.#replaceLinks(text, note, separator);
    const { transformed_content: transformed } = row;
    const { rawContent } = metadata;
    // Callouts are written as they were.
    const isChanged = typeof rawContent === "string" && link(rawContent) !== rawContent;
    return {
      ...row,
      content: link(row.content),
      transformed_content: transformed && link(transformed),
      ...(isChanged && { metadata: JSON.stringify({ ...metadata, rawContent: link(rawContent) }) }),
    };
  }

  #replaceLinks(text: string, note: MovedNote, separator: string): string {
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
    const path = this.#paths.get(`${name}.md`.normalize("NFC"));
    const newName = path === undefined ? this.#names.get(toKey(name)) : withoutEnding(path);
    if (newName === undefined) return undefined;
    // What shows the note itself has no text of its own.
    const shown = alias ?? (embed ? "" : `${separator}${name}${place}`);
    return `${embed}[[${newName}${place}${shown}]]`;
  }

  #replaceTarget({ start, bracketed, plain }: LinkParts, { source, path }: MovedNote): string | undefined {
    const [target = "", place = ""] = (bracketed ?? plain ?? "").split(/(?=#)/, 2);
    const wanted = decode(target).normalize("NFC");
    const beside = this.#paths.get(posix.join(posix.dirname(source), wanted));
    const newPath =
      beside === undefined ? this.#paths.get(wanted) : posix.relative(posix.dirname(path), beside);
    if (newPath === undefined || newPath === posix.normalize(wanted)) return undefined;
    if (bracketed !== undefined) return `${start}<${newPath}${place}>`;
    return start + newPath.replace(/[%#\s()]/g, toEscape) + place;
  }
}

const withoutEnding = (path: string): string => path.replace(NOTE, "");
const toName = (path: string): string => withoutEnding(posix.basename(path));

/** Whoever links to a note needn't write its name exactly. Names that could stay may differ in nothing else. */
function toKey(name: string): string {
  const key = name.normalize("NFC");
  return safeFileName(key) === key ? key : key.toLowerCase();
}

const isMedia = (path: string): boolean =>
  /^(?:image|audio|video)\//.test(mimeTypeOfExtension(posix.extname(path).slice(1).toLowerCase()) ?? "");

const toEscape = (sign: string): string => ({ "(": "%28", ")": "%29" })[sign] ?? encodeURIComponent(sign);

function decode(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    return target;
  }
}
