import { posix } from "node:path";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { mimeTypeOfExtension } from "../../../features/import-v2/shared/known-file-types.ts";
import type { LinkTarget, WrittenLink } from "./link-target.ts";
import { encodePath } from "./write-target.ts";

const CODE = String.raw`(?<ticks>\x60+)(?!\x60).*?(?<!\x60)\k<ticks>(?!\x60)`;
const BY_NAME = String.raw`(?<embed>!?)\[\[(?<name>[^[\]\n|#]*?)(?<place>#[^[\]\n|]*?)?(?<alias>\\?\|[^[\]\n]*)?\]\]`;
const BY_PATH = String.raw`(?<start>\]\(\s*|^ {0,3}\[[^\]\n]+\]:[ \t]*)(?:<(?<bracketed>[^<>\n]+)>|(?<plain>[^\s()<>]+))`;
const PICTURE = String.raw`(?<tag><img\s(?:[^<>]*\s)?src\s*=\s*["']?)(?<source>[^"'<>]+)`;
const EXPLAINED = String.raw`(?<text>!?\[(?<label>[^[\]\n]*)\])(?:\[(?<reference>[^[\]\n]*)\])?(?![(:])`;
const LINKS = new RegExp([CODE, BY_NAME, BY_PATH, PICTURE].join("|"), "gims");
const ALL_LINKS = new RegExp([CODE, BY_NAME, BY_PATH, PICTURE, EXPLAINED].join("|"), "gims");
const MAY_LINK = /\]\(|\]\[|\[\[|\]:|<img\s/i;

const DEFINITION = /^\[(.+?)\]: <(.*?)(?<!\\)>/s;
const NOTE = /\.(?:md|markdown)$/i;

type Parts = Readonly<Record<string, string | undefined>>;
type Find = (written: WrittenLink) => LinkTarget | undefined;

/**
 * A text as its source wrote it, in Markdown or a dialect of it. Only links to what lies elsewhere by now, or had to get
 * another name, lead there. The metadata tell what the text is, and what its links are explained by.
 */
export function relinkText(written: string, metadata: PlainRecord, find: Find): string {
  if (metadata.blockType === "code") return written;
  const definitions = readDefinitions(metadata);
  if (definitions.size === 0 && !MAY_LINK.test(written)) return written;
  const separator = metadata.blockType === "table" ? "\\|" : "|";
  return written.replace(definitions.size > 0 ? ALL_LINKS : LINKS, (found: string, ...matched: unknown[]) => {
    const parts = matched.at(-1) as Parts;
    if (parts.ticks !== undefined) return found;
    if (parts.name !== undefined) return relinkName(parts, separator, find) ?? found;
    if (parts.text !== undefined) return relinkExplained(parts, definitions, find) ?? found;
    return relinkPath(parts, find) ?? found;
  });
}

/** `[[What is love?]]`, which finds the note or the file wherever it lies. */
function relinkName(parts: Parts, separator: string, find: Find): string | undefined {
  const { embed = "", name = "", place = "", alias } = parts;
  // `[[#May]]` is a place in the same note.
  if (name === "") return undefined;
  const target = find({ link: (name + place).trim(), isByName: true });
  if (target?.kind === "file" && !target.isFound) {
    // Behind the name of a picture stands how wide it is.
    const shown = embed ? undefined : alias?.replace(/^\\?\|/, "");
    return `${embed}[${shown || name}](${encodePath(target.path)})`;
  }
  if (target?.kind !== "document" || target.isFound) return undefined;
  const newPlace = target.place.replace(NOTE, "");
  // "Plan" can be the name of another note, unlike "Plan.pdf".
  const isWholePlace = name.includes("/") || mimeTypeOfExtension(posix.extname(name).slice(1)) !== undefined;
  const newName = isWholePlace ? newPlace : posix.basename(newPlace);
  // What shows the note itself has no text of its own.
  const shown = alias ?? (embed ? "" : `${separator}${name}${place}`);
  return `${embed}[[${newName}${place}${shown}]]`;
}

function relinkPath(parts: Parts, find: Find): string | undefined {
  const { start, bracketed, plain, tag, source } = parts;
  const link = bracketed ?? plain ?? source ?? "";
  const path = findNewPath(link, find);
  if (path === undefined) return undefined;
  const place = /#.*$/s.exec(link)?.[0] ?? "";
  return bracketed === undefined ? (start ?? tag) + encodePath(path) + place : `${start}<${path}${place}>`;
}

/** `![the sea][sea]`, which another place of the source explains. A file that lies elsewhere is named here. */
function relinkExplained(
  { text, label = "", reference }: Parts,
  definitions: ReadonlyMap<string, string>,
  find: Find,
): string | undefined {
  const link = definitions.get((reference || label).toLowerCase());
  const target = link === undefined ? undefined : find({ link });
  return target?.kind === "file" && !target.isFound ? `${text}(${encodePath(target.path)})` : undefined;
}

function findNewPath(link: string, find: Find): string | undefined {
  const target = find({ link });
  if (target?.kind !== "document" && target?.kind !== "file") return undefined;
  if (target.isFound) return undefined;
  return target.path.replace(/^\.\//, "");
}

/** The addresses by the names that stand for them in the text. */
function readDefinitions({ definitions }: PlainRecord): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (const definition of Array.isArray(definitions) ? definitions : []) {
    const [, name = "", address = ""] = DEFINITION.exec(String(definition)) ?? [];
    found.set(name, address.replace(/\\(.)/g, "$1").replaceAll("&amp;", "&"));
  }
  return found;
}
