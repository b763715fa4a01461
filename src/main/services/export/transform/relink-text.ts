import { posix } from "node:path";
import { applyEdits } from "../../../../../shared/reading/text/edit-text.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import {
  referencesIn,
  type WrittenReference,
} from "../../../features/import-v2/plugins/markdown/references/references-in.ts";
import { mimeTypeOfExtension } from "../../../features/import-v2/shared/known-file-types.ts";
import { writtenTextOf } from "../../../features/import-v2/shared/markdown/written-text-of.ts";
import type { ExportedTarget, LinkTarget, WrittenLink } from "./link-target.ts";
import { encodePath, escapePath } from "./write-target.ts";

interface WrittenBlock {
  readonly content: string;
  readonly metadata: PlainRecord;
}

const NOTE = /\.(?:md|markdown)$/i;
const ALIAS = /^\s*\\?\|/;

/**
 * The text of a block as its source wrote it, in Markdown. Only links to what lies elsewhere by now, or had to get another
 * name, lead there.
 */
export function relinkText(
  block: WrittenBlock,
  find: (written: WrittenLink) => LinkTarget | undefined,
): string {
  const text = writtenTextOf(block);
  const edits = referencesIn(block).flatMap((reference) => {
    const { place, link, isByName } = reference;
    // `[[#May]]` is a place in the same note.
    const target = place && !link.startsWith("#") ? find({ link, isByName }) : undefined;
    if (!place || (target?.kind !== "document" && target?.kind !== "file") || target.isFound) return [];
    const written = isByName
      ? writeName(reference, target, {
          isTable: block.metadata.blockType === "table",
          rest: text.slice(place.end),
        })
      : writeAddress(reference, target, text.slice(place.start, place.end));
    return written === undefined ? [] : { ...place, text: written };
  });
  return applyEdits(
    text,
    edits.sort((one, other) => one.start - other.start),
  );
}

/** `[[What is love?]]`, which finds a note or a file wherever it lies. */
function writeName(
  { link, isEmbedded }: WrittenReference,
  { kind, place }: ExportedTarget,
  { isTable, rest }: { readonly isTable: boolean; readonly rest: string },
): string {
  const [, name = "", heading = ""] = /^([^#]*)(.*)$/s.exec(link) ?? [];
  const newPlace = place.replace(NOTE, "");
  // "Plan" can be the name of another note, unlike "Plan.pdf".
  const isFile = kind === "file" || mimeTypeOfExtension(posix.extname(name).slice(1)) !== undefined;
  const newName = isFile || name.includes("/") ? newPlace : posix.basename(newPlace);
  // What shows the note itself has no text of its own.
  const needsAlias = !isEmbedded && !ALIAS.test(rest);
  return newName + heading + (needsAlias ? `${isTable ? "\\|" : "|"}${link}` : "");
}

function writeAddress(
  { link, isExplained }: WrittenReference,
  { kind, path: newPath }: ExportedTarget,
  written: string,
): string | undefined {
  const path = newPath.replace(/^\.\//, "");
  const heading = /#.*$/s.exec(link)?.[0] ?? "";
  // A note is led to where the text explains the link.
  if (isExplained) return kind === "file" ? `(${encodePath(path)})` : undefined;
  return written.startsWith("<") ? `<${escapePath(path)}${heading}>` : encodePath(path) + heading;
}
