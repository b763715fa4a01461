// A mail archive of 1 GB, read by its importer. Beside it, on the same mails, the bare parts of that work: the mail
// parser, one parse of each HTML body, and an insert of the same rows. They take turns, so whatever else the machine does
// slows both.
import { closeSync, openSync, rmSync, statSync, writeSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { fromHtml } from "hast-util-from-html";
import PostalMime from "postal-mime";
import type { PluginInput } from "../src/main/features/import-v2/framework/plugin-context.ts";
import { TempDatabase } from "../src/main/features/import-v2/framework/temp-database.ts";
import type { TempDbBlock } from "../src/main/features/import-v2/framework/temp-db-block.ts";
import { MboxPluginV2 } from "../src/main/features/import-v2/plugins/mail/mbox/mbox-plugin-v2.ts";
import { createImporterContext } from "./support/importer-context.ts";
import { openBareTable } from "./support/open-bare-table.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const MAILS = Number(process.argv[2] ?? 50_000);
const MAX_RATIO = 2.5;
const BODIES = 500;
const FIRST_TIME_MS = Date.UTC(2010, 0);
/**
 * With 50,000 mails, 97 minutes apart, the archive covers about 3,368 days, from January 2010 into
 * March 2019.
 */
const MINUTES_BETWEEN_MAILS = 97;

setFlagsFromString("--expose-gc");
/**
 * The flag must be set before this context is created, because only contexts made afterwards have
 * a global gc. The script's value is that function, which stays callable from here.
 */
const collectGarbage: () => void = runInNewContext("gc");

const text = new ZipfText(seededRandom(1));
/**
 * Mails share these 500 bodies by index modulo 500, so mail 500 has the text of mail 0 under
 * another Message-ID, date and subject number. This keeps writing mails cheap.
 */
const bodies = Array.from({ length: BODIES }, writeBody);
const folder = makeTemporaryFolder();
const path = join(folder, "mails.mbox");
// It reads the bodies and the path, so both constants must be set before this call.
writeArchive();

/**
 * The override resolves only once the bare work on the same rows is done too. An importer that
 * awaits its insert therefore stands still meanwhile, and the two take turns.
 */
class WatchedDatabase extends TempDatabase {
  override async insertNewStateBlocksBatch(rows: readonly TempDbBlock[]): Promise<void> {
    await super.insertNewStateBlocksBatch(rows);
    await catchUp(rows);
  }
}

const tempDb = new WatchedDatabase({ importId: "bench", dbPath: join(folder, "import.db") });
await tempDb.initialize();
const bare = openBareTable(join(folder, "bare.db"));
const heapMiB: number[] = [];
let nextMail = 0;
let bareMs = 0;
let pausedMs = 0;

const startedAt = performance.now();
const source = { type: "file", path, name: "mails.mbox", size: statSync(path).size } as const;
/**
 * The spread comes first so that the watched database replaces any tempDb of the shared context.
 * The empty insert callback given to that context writes nothing.
 */
const { metadata } = await new MboxPluginV2().execute({ importInput: { source } } as PluginInput, {
  ...createImporterContext(folder, async () => {}),
  tempDb,
  // A message that begins "Parsed 5000" passes on "5000". Other messages give undefined, which
  // noteHeap ignores.
  emitProgress: (_, message) => noteHeap(/^Parsed (\d+)/.exec(message)?.[1]),
});
/**
 * The clock ran through the bare work and the pauses as well, so both come off. If 100 s passed
 * with 30 s of bare work and 5 s of pauses, the importer took 65 s.
 */
const importerMs = performance.now() - startedAt - bareMs - pausedMs;
// Both databases lie in the temporary folder, so they are closed before it is deleted.
await tempDb.close();
bare.close();
rmSync(folder, { recursive: true });

console.log(
  `${Math.round(source.size / 1e6)} MB, ${metadata.emailsProcessed} mails, ${metadata.blockCount} blocks`,
);
console.log(`importer ${seconds(importerMs)}, bare parts ${seconds(bareMs)}`);
console.log(`ratio ${(importerMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
console.log(`heap after each tenth, read and then written: ${heapMiB.join(", ")} MiB`);

/**
 * Repeats the work for rows just inserted, and sorts its time into two accounts: preparing the
 * mails counts as a pause, while inserting and parsing count as bare work. The mails are built
 * again from their index instead of being read from the archive.
 */
async function catchUp(rows: readonly TempDbBlock[]): Promise<void> {
  const pausedAt = performance.now();
  // A row without a container stands for one mail. Only the number of such rows is used, so the
  // next mails in archive order are taken, not the ones that the rows name.
  const count = rows.filter(({ container }) => container === null).length;
  const mails = Array.from({ length: count }, (_, index) => Buffer.from(writeMail(nextMail + index)));
  const bareStartedAt = performance.now();
  pausedMs += bareStartedAt - pausedAt;
  bare.insertAll(rows);
  for (const mail of mails) {
    const { html } = await PostalMime.parse(mail);
    if (html) fromHtml(html);
  }
  bareMs += performance.now() - bareStartedAt;
  // This runs after the bare time is booked, because noteHeap adds its own time to the pauses. The
  // counter goes up before the call, so noteHeap gets the number of mails done, beginning with 1.
  for (let index = 0; index < count; index += 1) noteHeap(++nextMail);
}

function writeArchive(): void {
  const file = openSync(path, "w");
  for (let index = 0; index < MAILS; index += 1) {
    // The separator line of an mbox has no comma after the weekday, so "Fri, 01 Jan 2010" becomes
    // "Fri 01 Jan 2010".
    const date = new Date(timeOf(index)).toUTCString().replace(",", "");
    writeSync(file, `From ann@example.org ${date}\n${writeMail(index)}\n\n`);
  }
  closeSync(file);
}

/**
 * The time depends on the index alone, so a mail built again in catchUp has the same date as in
 * the archive. Mail 1 is sent at 01:37 UTC on 1 January 2010.
 */
function timeOf(index: number): number {
  return FIRST_TIME_MS + index * MINUTES_BETWEEN_MAILS * 60_000;
}

/** About 20 kB, as most programs write it: plain and as a page, and now and then with a small file. */
function writeMail(index: number): string {
  const body = bodies[index % BODIES]!;
  const file =
    index % 10 === 0
      ? `--mixed\nContent-Type: application/pdf; name="bill ${index}.pdf"\nContent-Disposition: attachment\n` +
        `Content-Transfer-Encoding: base64\n\n${Buffer.from(`%PDF-${index} ${body.plain}`).toString("base64")}\n`
      : "";
  // The pieces are joined by one line break, and a header block that ends in its own line break
  // thereby gets the empty line that closes it. Without that line, the boundary after it would be
  // read as another header.
  return [
    `Message-ID: <${index}@example.org>\nDate: ${new Date(timeOf(index)).toUTCString()}`,
    `From: "Ann Lee" <ann@example.org>\nTo: Bob <bob@example.org>\nSubject: ${body.subject} ${index}`,
    'MIME-Version: 1.0\nContent-Type: multipart/mixed; boundary="mixed"\n',
    '--mixed\nContent-Type: multipart/alternative; boundary="alternative"\n',
    `--alternative\nContent-Type: text/plain; charset=utf-8\n\n${body.plain}`,
    `--alternative\nContent-Type: text/html; charset=utf-8\n\n${body.html}`,
    `--alternative--\n${file}--mixed--`,
  ].join("\n");
}

/**
 * The same 20 paragraphs go into the plain text and into the page, so both alternatives of a mail
 * say the same, and only the page adds links and images.
 */
function writeBody() {
  const paragraphs = Array.from({ length: 20 }, () => text.words(45));
  const cells = paragraphs.map(
    (paragraph) =>
      `<tr><td style="padding:8px 16px;font-family:Arial,sans-serif;font-size:14px;line-height:20px;color:#333333">` +
      `<p style="margin:0 0 12px 0">${paragraph} <a href="https://example.org/${text.words(1)}?id=1234567890" ` +
      `style="color:#0055aa;text-decoration:none"><b>${text.words(3)}</b></a></p>\n` +
      `<img src="https://example.org/${text.words(1)}.png" width="600" height="120" alt="${text.words(2)}"></td></tr>`,
  );
  const page =
    "<html><head><style>p{margin:0}</style></head><body><table width=600><tbody>\n" +
    `${cells.join("\n")}\n</tbody></table></body></html>`;
  return { subject: text.words(5), plain: paragraphs.join("\n\n"), html: page };
}

/** After each tenth of the mails. */
function noteHeap(mails: string | number | undefined): void {
  // With 50,000 mails the step is 5,000. The importer's progress and catchUp both call this, so a
  // tenth can appear twice in the list, once when read and once when written.
  if (mails === undefined || Number(mails) % Math.ceil(MAILS / 10) !== 0) return;
  const pausedAt = performance.now();
  // Collecting first leaves only what is still referenced in the number, and the time it takes is
  // booked as a pause.
  collectGarbage();
  heapMiB.push(Math.round(process.memoryUsage().heapUsed / 2 ** 20));
  pausedMs += performance.now() - pausedAt;
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
