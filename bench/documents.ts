// A folder of Word documents, read by its importer, beside the bare parts of that work.
import { createHash } from "node:crypto";
import { createWriteStream, mkdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { finished } from "node:stream/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { ZipArchive } from "archiver";
import { SaxesParser } from "saxes";
import { openPromise } from "yauzl";
import type { PluginInput } from "../src/main/features/import-v2/framework/plugin-context.ts";
import { TempDatabase } from "../src/main/features/import-v2/framework/temp-database.ts";
import type { TempDbBlock } from "../src/main/features/import-v2/framework/temp-db-block.ts";
import { WordPluginV2 } from "../src/main/features/import-v2/plugins/word/word-plugin-v2.ts";
import { createImporterContext } from "./support/importer-context.ts";
import { openBareTable } from "./support/open-bare-table.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const DOCUMENTS = Number(process.argv[2] ?? 2000);
const MAX_RATIO = 2.5;
const PICTURE_BYTES = 30_000;

/**
 * Must stand above the call of writeDocuments, which reaches this generator at once through
 * writeBody: a const read before its own line throws. The same holds for folder and source.
 */
const words = new ZipfText(seededRandom(1));
const folder = makeTemporaryFolder();
const source = join(folder, "documents");
const paths = await writeDocuments();
await run();
rmSync(folder, { recursive: true });

/** The importer and the bare parts take turns document by document, so whatever else the machine does slows both. */
async function run(): Promise<void> {
  const tempDb = new TempDatabase({ importId: "bench", dbPath: join(folder, "import.db") });
  await tempDb.initialize();
  const bare = openBareTable(join(folder, "bare.db"));
  const collectGarbage = exposeGarbageCollector();
  const mebibytes: number[] = [];
  let bareMs = 0;
  let pausedMs = 0;
  let blocks = 0;
  let read = 0;
  // Brings the bare side up to a given number of documents. Since read outlives the calls, no
  // document is unpacked twice: with read at 40 and a count of 43, it takes paths 40, 41 and 42,
  // and a count not above read does nothing.
  const catchUp = async (documentCount: number) => {
    const bareStartedAt = performance.now();
    for (; read < documentCount; read += 1) await readBare(paths[read]!);
    bareMs += performance.now() - bareStartedAt;
  };
  const context = createImporterContext(folder, async (rows: readonly TempDbBlock[]) => {
    await tempDb.insertNewStateBlocksBatch(rows);
    const bareStartedAt = performance.now();
    bare.insertAll(rows);
    bareMs += performance.now() - bareStartedAt;
    blocks += rows.length;
    // A row without a container counts as one document. The sum is worked out before catchUp
    // begins, so it starts from the old value of read.
    await catchUp(rows.filter(({ container }) => container === null).length + read);
    const pausedAt = performance.now();
    // Takes a reading at each tenth of the documents: with 2000 of them the first is due at 200
    // read, the next at 400. A batch adds one reading at most, so if it passes two marks, the
    // second waits for the next batch.
    if (read >= ((mebibytes.length + 1) * DOCUMENTS) / 10) {
      // Collecting first leaves only what is still referenced in heapUsed, so a growing series
      // means that something is being kept.
      collectGarbage();
      mebibytes.push(Math.round(process.memoryUsage().heapUsed / 2 ** 20));
    }
    // Collecting belongs to neither side, so its time is kept apart and later taken off the
    // importer's.
    pausedMs += performance.now() - pausedAt;
  });
  const input = { importInput: { source: { type: "directory", path: source } } } as PluginInput;
  const startedAt = performance.now();
  await new WordPluginV2().execute(input, context);
  // The bare work and the collections run inside the callback while the importer is under way, so
  // both are taken off: 10,000 ms in all, with 3,000 bare and 500 paused, leave 6,500. The insert
  // into the temporary database stays in the importer's share.
  const importerMs = performance.now() - startedAt - bareMs - pausedMs;
  await tempDb.close();
  bare.close();

  const megabytes = Math.round(paths.reduce((total, path) => total + statSync(path).size, 0) / 1e6);
  console.log(`${DOCUMENTS} documents, ${megabytes} MB, ${blocks} blocks`);
  console.log(`importer ${seconds(importerMs)}, bare parts ${seconds(bareMs)}`);
  console.log(`ratio ${(importerMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
  console.log(`heap after each tenth: ${mebibytes.join(", ")} MiB`);
}

/** Unpacks a document, and parses what of it is XML. */
async function readBare(path: string): Promise<void> {
  const archive = await openPromise(path, { lazyEntries: true });
  for await (const entry of archive.eachEntry()) {
    const chunks: Buffer[] = [];
    for await (const chunk of await archive.openReadStreamPromise(entry)) chunks.push(chunk);
    // Decoding waits until the entry is whole, because a character of several bytes may be split
    // between two chunks. The picture is unpacked too, but its name keeps it from the parser.
    const bytes = Buffer.concat(chunks);
    if (/\.(xml|rels)$/.test(entry.fileName)) new SaxesParser().write(bytes.toString("utf8")).close();
  }
}

/**
 * The flag only affects contexts made after it is set, hence the new one from which gc is taken.
 * The function still collects the heap they all share.
 */
function exposeGarbageCollector(): () => void {
  setFlagsFromString("--expose-gc");
  return runInNewContext("gc");
}

/** Some ten pages each, with headings, lists, a table and a picture. */
async function writeDocuments(): Promise<string[]> {
  mkdirSync(source);
  // Twenty texts serve all documents: 0, 20 and 40 have the same body and differ in their picture.
  const bodies = Array.from({ length: 20 }, writeBody);
  const written: string[] = [];
  for (let index = 0; index < DOCUMENTS; index += 1) {
    const path = join(source, `${String(index).padStart(6, "0")}.docx`);
    await writeDocument(path, bodies[index % bodies.length]!, index);
    written.push(path);
  }
  return written;
}

async function writeDocument(path: string, body: string, index: number): Promise<void> {
  const archive = new ZipArchive();
  const output = archive.pipe(createWriteStream(path));
  // The 64 bytes of the digest are repeated until the buffer is full: 468 times whole, then 48
  // bytes more. Another index gives another picture.
  const picture = Buffer.alloc(PICTURE_BYTES, createHash("sha512").update(String(index)).digest());
  const parts = {
    "[Content_Types].xml": '<Types><Default Extension="png" ContentType="image/png"/></Types>',
    "word/document.xml": `<w:document xmlns:w="w" xmlns:r="r" xmlns:a="a"><w:body>${body}</w:body></w:document>`,
    "word/_rels/document.xml.rels":
      '<Relationships><Relationship Id="r1" Type="image" Target="media/a.png"/></Relationships>',
    "word/media/a.png": picture,
  };
  for (const [name, content] of Object.entries(parts)) archive.append(content, { name });
  await archive.finalize();
  // The archive can be complete while its last bytes are still on their way to the disk; without
  // this wait a reader could meet a file cut short.
  await finished(output);
}

/**
 * Builds 82 paragraphs: six sections of a heading, six texts and four list items make 66, the
 * table adds 15 in its cells, and the picture has one of its own.
 */
function writeBody(): string {
  const run = (text: string, properties = "") =>
    `<w:r w:rsidR="00A1"><w:rPr><w:rFonts w:ascii="Calibri"/><w:sz w:val="22"/>${properties}</w:rPr><w:t>${text}</w:t></w:r>`;
  const paragraph = (properties: string, ...runs: readonly string[]) =>
    `<w:p w:rsidR="00A1" w:rsidRDefault="00A2"><w:pPr>${properties}</w:pPr>${runs.join("")}</w:p>`;
  const text = () =>
    paragraph("", run(`${words.words(40)} `), run(words.words(3), "<w:b/>"), run(` ${words.words(30)}.`));
  const item = () =>
    paragraph('<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>', run(words.words(12)));
  const cell = () => `<w:tc>${paragraph("", run(words.words(3)))}</w:tc>`;
  const row = () => `<w:tr>${cell()}${cell()}${cell()}</w:tr>`;
  const section = () =>
    [
      paragraph('<w:pStyle w:val="Heading1"/>', run(words.words(4))),
      ...Array.from({ length: 6 }, text),
      ...Array.from({ length: 4 }, item),
    ].join("");
  // The id r1 leads through the relationships written by writeDocument to the picture in the media
  // folder; change it in both places or in neither.
  const picture = '<w:r><w:drawing><a:blip r:embed="r1"/></w:drawing></w:r>';
  return `${Array.from({ length: 6 }, section).join("")}<w:tbl>${Array.from({ length: 5 }, row).join("")}</w:tbl>${paragraph("", picture)}`;
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
