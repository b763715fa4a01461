import { decodeText } from "../../../../../shared/decode-text.ts";
import { type ExportNode, listFiles } from "./export-node.ts";
import { openFileHeads } from "./file-heads.ts";

const NOTE = /\.(?:md|markdown)$/i;
const PATIENCE_MS = 2_000;
/** What stands around the name of a file in a note: "![](pictures/tea.png)", "![[tea.png|200]]". */
const AROUND_NAMES = /[/\\[\]()<>"|#?\n]+/;

/**
 * The names of the files that notes show or link to, in lower case: these come in with them. Undefined when there is too much
 * to read.
 */
export async function findShownFiles(chosen: ExportNode): Promise<ReadonlySet<string> | undefined> {
  const files = listFiles(chosen);
  const notes = files.filter(({ name }) => NOTE.test(name));
  if (notes.length === 0 || notes.length === files.length) return new Set();
  const names = new Set(files.filter(({ name }) => !NOTE.test(name)).map(({ name }) => simplify(name)));
  // Names with such signs in them are looked for one by one.
  const oddNames = [...names].filter((name) => AROUND_NAMES.test(name));
  const shown = new Set<string>();
  const end = performance.now() + PATIENCE_MS;
  const { readHead, close } = await openFileHeads(chosen);
  try {
    for (const { path } of notes) {
      if (performance.now() > end) return undefined;
      const head = await readHead(path).catch(() => undefined);
      if (!head) continue;
      const text = simplify(withoutCodes(decodeText(head)));
      for (const piece of text.split(AROUND_NAMES)) if (names.has(piece.trim())) shown.add(piece.trim());
      for (const name of oddNames) if (text.includes(name)) shown.add(name);
    }
  } finally {
    close();
  }
  return shown;
}

const simplify = (text: string): string => text.normalize("NFC").toLowerCase();

/** "my%20tea.png" is "my tea.png". */
const withoutCodes = (text: string): string =>
  text.replace(/(?:%[0-9a-f]{2})+/gi, (codes) => {
    try {
      return decodeURIComponent(codes);
    } catch {
      return codes;
    }
  });
