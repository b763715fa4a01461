/*
 * Generates the same graph as a MessagePack and as an EDN backup and has the Roam plugin measured
 * on each, one format after the other. writePage turns a page number into facts, which writeBackup
 * stores in the form the plugin reads and writeBarePages stores page by page for a plain parser.
 * The sizes that writeBarePages returns tell parsePages where each page ends. Pages come from a
 * generator, so only one page of facts is needed at a time.
 */
import { closeSync, openSync, readSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import { pack, unpack } from "msgpackr";
import { RoamResearchPluginV2 } from "../../../src/main/features/import-v2/plugins/roam-research/roam-research-plugin-v2.ts";
import { benchImporter } from "../importer-bench.ts";
import { makeTemporaryFolder } from "../temporary-folder.ts";
import { seededRandom, ZipfText } from "../zipf-text.ts";

const BLOCKS = 500_000;
const BLOCKS_PER_PAGE = 100;
const CHILDREN_PER_BLOCK = 4;
const USER = 1;
const TRANSACTION = 536_870_912;
const TIME_MS = 1_614_229_626_805;
const MAX_RATIO = 2.5;

const ATTRIBUTES = [
  ":block/uid",
  ":node/title",
  ":block/string",
  ":block/order",
  ":block/open",
  ":block/page",
  ":block/parents",
  ":block/children",
  ":block/refs",
  ":create/time",
  ":create/user",
  ":edit/time",
  ":edit/user",
  ":edit/seen-by",
];

type Fact = readonly [entityId: number, attribute: string, value: unknown];

/** A graph from a backup of each kind. */
export async function benchRoam(blockCount = BLOCKS): Promise<void> {
  const words = new ZipfText(seededRandom(1));
  const texts = Array.from({ length: 2000 }, (_, index) =>
    index % 4 === 0 ? `${words.words(12)} [[${words.words(2)}]] #${words.words(1)}` : words.words(15),
  );
  // Pages are always full: 150 blocks are rounded up to 2 pages, which hold 200.
  const pageCount = Math.ceil(blockCount / BLOCKS_PER_PAGE);
  for (const format of ["msgpack", "edn"] as const) {
    const folder = makeTemporaryFolder();
    const file = join(folder, `graph.${format}`);
    // Called once for each of the two files. writePage uses no randomness, so both get the same
    // facts.
    const pages = function* () {
      for (let page = 0; page < pageCount; page += 1) yield writePage(page, texts);
    };
    writeBackup(file, format, pages(), pageCount);
    const bareFile = join(folder, "bare");
    const pageSizes = writeBarePages(bareFile, format, pages());
    // parsePages reads from this descriptor while the benchmark runs, so it may be closed only
    // afterwards.
    const bareInput = openSync(bareFile, "r");
    console.log(`${blockCount} blocks in ${format}`);
    await benchImporter({
      plugin: new RoamResearchPluginV2(),
      source: { type: "file", path: file, name: `graph.${format}`, size: 0 },
      file,
      conversationCount: pageCount,
      conversations: parsePages(bareInput, pageSizes, format),
      maxRatio: MAX_RATIO,
    });
    closeSync(bareInput);
    rmSync(folder, { recursive: true });
  }
}

/** Each block but the first few stands below another one. */
function writePage(page: number, texts: readonly string[]): Fact[] {
  // A page takes 101 ids, one for itself and 100 for its blocks: page 0 has 10 to 110, page 1 has
  // 111 to 211.
  const pageId = 10 + page * (BLOCKS_PER_PAGE + 1);
  // Places are numbered level by level: place 0 has the children 1 to 4, place 1 has 5 to 8, and
  // place 24 has 97 to 100. From place 25 on the filter leaves none.
  const childrenOf = (place: number) =>
    Array.from({ length: CHILDREN_PER_BLOCK }, (_, index) => place * CHILDREN_PER_BLOCK + index + 1)
      .filter((child) => child <= BLOCKS_PER_PAGE)
      .map((child) => pageId + child);
  const facts: Fact[] = [];
  for (let place = 0; place <= BLOCKS_PER_PAGE; place += 1) {
    const id = pageId + place;
    // An attribute with several values becomes one fact per value, and one without values, such as
    // the children of a leaf, leaves no fact.
    const add = (attribute: string, ...values: readonly unknown[]) =>
      facts.push(...values.map((value) => [id, attribute, value] as const));
    add(":block/uid", `uid${id}`);
    add(":block/children", ...childrenOf(place));
    if (place === 0) add(":node/title", `Page ${page}`);
    else {
      add(":block/string", texts[(page * 7 + place) % texts.length]);
      add(":block/order", (place - 1) % CHILDREN_PER_BLOCK);
      add(":block/open", true);
      add(":block/page", pageId);
      add(":block/parents", ...listAncestors(place).map((ancestor) => pageId + ancestor));
      // Entity 10 is the page with number 0, so this reference has a target in every graph.
      if (place % 4 === 0) add(":block/refs", 10);
    }
    add(":create/time", TIME_MS + id);
    add(":create/user", USER);
    add(":edit/time", TIME_MS + id + 1);
    add(":edit/user", USER);
    add(":edit/seen-by", USER);
  }
  return facts;
}

function listAncestors(place: number): number[] {
  if (place === 0) return [];
  // Reverses the numbering of childrenOf. Place 30 has the parent 7, then 1, then 0, and the
  // result runs from the page downwards: 0, 1, 7.
  const parent = Math.floor((place - 1) / CHILDREN_PER_BLOCK);
  return [...listAncestors(parent), parent];
}

function writeBackup(
  file: string,
  format: "msgpack" | "edn",
  pages: Iterable<Fact[]>,
  pageCount: number,
): void {
  const output = openSync(file, "w");
  if (format === "edn") {
    writeSync(output, "#datascript/DB {:schema {}, :datoms [");
    // Nothing separates two pages, because EDN needs no space between a closing and an opening
    // bracket.
    for (const page of pages) writeSync(output, page.map(toEdn).join(" "));
    writeSync(output, "]}");
  } else {
    // The length of the list precedes its items, so it must be known before any page is written.
    // The number of facts depends on the places alone, not on page or texts, so one sample page is
    // enough.
    const datomCount = writePage(0, [""]).length * pageCount;
    // A map with "db", a map whose last member is the list of all datoms.
    writeSync(output, Buffer.concat([Buffer.from([0x81]), pack("db"), Buffer.from([0x83])]));
    // Keys and values alternate. The last key, "eavt", gets its value from the list header and the
    // pages that follow.
    for (const part of ["attrs", ATTRIBUTES, "schema", "{}", "eavt"]) writeSync(output, pack(part));
    const listStart = Buffer.from([0xdd, 0, 0, 0, 0]);
    listStart.writeUInt32BE(datomCount, 1);
    writeSync(output, listStart);
    // A page has more than 15 and fewer than 65,536 facts, so its array header takes 3 bytes.
    // Cutting it off makes the facts direct items of the one large list.
    for (const page of pages) writeSync(output, toMsgpack(page).subarray(3));
  }
  closeSync(output);
}

const toEdn = ([id, attribute, value]: Fact): string =>
  `[${id} ${attribute} ${JSON.stringify(value)} ${TRANSACTION}]`;

/**
 * Attributes are stored as positions in ATTRIBUTES, so each one that writePage uses must be listed
 * there; a missing one would become -1.
 */
const toMsgpack = (page: readonly Fact[]): Buffer =>
  pack(page.map(([id, attribute, value]) => [id, ATTRIBUTES.indexOf(attribute), value, TRANSACTION]));

/** Writes the datoms of a graph for a bare parser, and answers the bytes of each page. For EDN there is none: it gets JSON. */
function writeBarePages(file: string, format: "msgpack" | "edn", pages: Iterable<Fact[]>): number[] {
  const output = openSync(file, "w");
  const sizes = Array.from(pages, (page) => {
    const json = () => Buffer.from(JSON.stringify(page.map((fact) => [...fact, TRANSACTION])));
    // writeSync returns the number of bytes written, which is the size parsePages needs.
    return writeSync(output, format === "msgpack" ? toMsgpack(page) : json());
  });
  closeSync(output);
  return sizes;
}

/** Like the importer, the bare parser finds the datoms in a file. */
async function* parsePages(
  input: number,
  pageSizes: readonly number[],
  format: "msgpack" | "edn",
): AsyncGenerator<unknown> {
  for (const size of pageSizes) {
    const bytes = Buffer.allocUnsafe(size);
    // Without a position the read continues where the last one ended, so the sizes must be in the
    // order of writing and the descriptor serves one pass only.
    readSync(input, bytes);
    yield format === "msgpack" ? unpack(bytes) : JSON.parse(bytes.toString());
  }
}
