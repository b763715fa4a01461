/*
 * Finds which other files the notes in a folder or archive refer to. Each note's beginning is read
 * and decoded, its links are pulled out as text, and an index of all places resolves them relative
 * to that note. Only targets that exist among the listed files and aren't notes themselves are
 * collected, by path.
 */
import { decodeText } from "../../../../../shared/decode-text.ts";
import { FolderIndex } from "../plugins/markdown/references/folder-index.ts";
import { scanLinks } from "../plugins/markdown/source/scan-links.ts";
import { scanPictures } from "../plugins/markdown/source/scan-pictures.ts";
import { withoutCode } from "../plugins/markdown/source/without-code.ts";
import { type ExportNode, listFiles } from "./export-node.ts";
import { openFileHeads } from "./file-heads.ts";

const NOTE = /\.(?:md|markdown)$/i;
const PATIENCE_MS = 2_000;
const WIKI_LINK = /\[\[([^[\]\n|]+)/g;
/**
 * Takes all after the colon, so `[sea]: <sea view.png> "The sea"` still carries brackets and
 * title, which listLinks strips.
 */
const DEFINITION = /^[ \t>]*\[[^[\]\n]+\]:[ \t]*(.+)/gm;

/** The paths of the files that notes show or link to: these come in with them. Undefined when there is too much to read. */
export async function findShownFiles(chosen: ExportNode): Promise<ReadonlySet<string> | undefined> {
  const files = listFiles(chosen);
  const notes = files.filter(({ name }) => NOTE.test(name));
  const shown = new Set<string>();
  // An empty set means that nothing is shown, unlike undefined, which means that the search was
  // given up.
  if (notes.length === 0 || notes.length === files.length) return shown;
  // Cuts off the chosen folder and one separator: below "/a/b", "/a/b/c/d.md" becomes "c/d.md".
  const placeOf = ({ path }: ExportNode) => path.slice(chosen.path.length + 1).replaceAll("\\", "/");
  const byPlace = new Map(files.map((file) => [placeOf(file), file]));
  const index = new FolderIndex(byPlace.keys());
  const end = performance.now() + PATIENCE_MS;
  const { readHead, close } = await openFileHeads(chosen);
  try {
    for (const note of notes) {
      // Checked between notes only, so a slow read can overrun the limit. What was found until
      // then is dropped, since a partial set would look complete.
      if (performance.now() > end) return undefined;
      const head = await readHead(note.path).catch(() => undefined);
      for (const link of head ? listLinks(decodeText(head)) : []) {
        const file = byPlace.get(index.find(link, placeOf(note)) ?? "");
        if (file && !NOTE.test(file.name)) shown.add(file.path);
      }
    }
  } finally {
    close();
  }
  return shown;
}

/**
 * Code is removed first, so that links in examples don't count. `[[sea.png|300]]` yields
 * "sea.png"; where the bar is escaped, as in tables, the backslash left at the end goes too.
 */
function* listLinks(written: string): Generator<string> {
  const text = withoutCode(written);
  for (const [, link = ""] of text.matchAll(WIKI_LINK)) yield link.replace(/\\$/, "").trim();
  const targets = [...scanPictures(text), ...scanLinks(text, { kind: "link" })].map(({ target }) => target);
  for (const target of [...targets, ...Array.from(text.matchAll(DEFINITION), ([, each = ""]) => each)]) {
    // A title may follow: `<sea view.png> "The sea"`.
    yield /^\s*(?:<([^<>]*)>|(.*?)(?:\s+["'(].*)?$)/s.exec(target)?.slice(1).find(Boolean) ?? target;
  }
}
