import { z } from "zod";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";

interface PreviewedPage {
  readonly id: string;
  readonly address: string;
}

/** Where to go on. */
const SearchSchema = z.object({
  lastBlockId: z.int(),
  /** Addresses that no block has named until here. */
  unnamed: z.array(z.string()),
});
type Search = z.infer<typeof SearchSchema>;

const ParamsSchema = z.object({ search: SearchSchema.optional() });

export interface LonePreviews {
  readonly ids: readonly string[];
  /** There is more to look through. Until that is done, nobody knows any ids. */
  readonly search?: Search;
}

/** Whoever ends the application waits no longer. */
const SLICE_MS = 500;
const BLOCKS_AT_ONCE = 5000;
/** Wherever a block can name an address: in its text, in a link and among its properties. */
const WORDS =
  "concat_ws(char(10), content, annotations_text, annotations_blocks, annotations_marks, metadata)";
const NAMING_BLOCKS = `
  SELECT ${WORDS} AS words FROM block
  WHERE _id > ? AND _id <= ? AND datastore NOT IN (SELECT _id FROM datastore WHERE status = 'deleting')
    AND (instr(${WORDS}, '://') OR instr(${WORDS}, 'www.'))`;

const BEGINNING = /https?:\/\/|www\./gi;
const ADDRESS = /(?:[^\s"<>\\]|\\[^a-z\d\s"\\])+/iy;
/** Markdown has it before marks that could mean something else. */
const BACKSLASH = /\\/g;
const HOST = /\/\/([\w-]+(?:\.[\w-]+)*)/;
const HAS_FOREIGN_LETTERS = /[^ -~]/;
/** May belong to the address, or to the sentence around it. */
const PUNCTUATION = /[*_~.,;:!?]+$/;
/** May belong to the address, or be markup, behind which other things can follow. */
const LAST_BRACKET = /[()[\]{}'`|][^()[\]{}'`|]*$/;
const MOST_READINGS = 50;

/** The previews of pages that no entry names any more. What is being deleted counts as gone. */
export function findLonePreviews({ db: vault }: WorkerDbClient, params: unknown): LonePreviews {
  const { search } = ParamsSchema.parse(params);
  const previews = listPreviewedPages(vault);
  const { newestId } = vault.get<{ newestId: number }>("SELECT ifnull(max(_id), 0) AS newestId FROM block")!;
  const sliceEnd = performance.now() + SLICE_MS;
  const unnamed = new Set(search?.unnamed ?? previews.map(({ address }) => address));
  let lastBlockId = search?.lastBlockId ?? 0;
  while (unnamed.size > 0 && lastBlockId < newestId) {
    for (const address of findAddresses(vault, lastBlockId, unnamed)) unnamed.delete(address);
    lastBlockId += BLOCKS_AT_ONCE;
    if (performance.now() > sliceEnd) return { ids: [], search: { lastBlockId, unnamed: [...unnamed] } };
  }
  return { ids: previews.flatMap(({ id, address }) => (unnamed.has(address) ? id : [])) };
}

function listPreviewedPages(vault: QueryConnection): PreviewedPage[] {
  const rows = vault.all<{ id: string; url: string }>("SELECT id, source_url AS url FROM link_preview");
  return rows.flatMap(({ id, url }) => {
    const address = readAddress(url) ?? readAddress(`https://${url}`);
    return address ? { id, address } : [];
  });
}

/** Which of the wanted ones stand in the next blocks. */
function findAddresses(
  vault: QueryConnection,
  lastBlockId: number,
  wanted: ReadonlySet<string>,
): ReadonlySet<string> {
  const found = new Set<string>();
  const hosts = new Set([...wanted].map((address) => new URL(address).hostname));
  const blocks = vault.raw
    .prepare<unknown[], { words: string }>(NAMING_BLOCKS)
    .iterate(lastBlockId, lastBlockId + BLOCKS_AT_ONCE);
  for (const { words } of blocks) {
    for (const written of listWritten(words)) {
      const [, host = ""] = HOST.exec(written) ?? [];
      if (!hosts.has(host.toLowerCase()) && !HAS_FOREIGN_LETTERS.test(written)) continue;
      const address = listReadings(written).find((reading) => wanted.has(reading));
      if (address) found.add(address);
    }
  }
  return found;
}

/** One can begin within another, such as that of a link behind that of its picture. */
function listWritten(text: string): string[] {
  return Array.from(text.matchAll(BEGINNING), ({ index }) => {
    ADDRESS.lastIndex = index;
    const written = ADDRESS.exec(text)?.[0].replaceAll("&amp;", "&").replace(BACKSLASH, "") ?? "";
    return /^www/i.test(written) ? `http://${written}` : written;
  });
}

/** The longest first. */
function listReadings(written: string): string[] {
  const readings: string[] = [];
  for (let rest = written; readings.length < MOST_READINGS; ) {
    const address = readAddress(rest);
    if (!address) break;
    readings.push(address);
    const shorter = rest.replace(PUNCTUATION.test(rest) ? PUNCTUATION : LAST_BRACKET, "");
    if (shorter === rest) break;
    rest = shorter;
  }
  return readings;
}

/** In the one form in which previews know it. Places within a page have none of their own. */
function readAddress(text: string): string | undefined {
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  url.hash = "";
  return url.href;
}
