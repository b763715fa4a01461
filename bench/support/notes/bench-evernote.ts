/*
 * Writes a made-up Evernote export into a temporary folder and has the import plugin measured
 * against a minimal parse of the same file. writeExport puts out one note at a time, so the whole
 * export is never held in memory. benchImporter gets the plugin together with the parseNotes
 * generator, which does its work only while it is pulled from and yields once per finished note.
 * The export and the decoded attachments share one folder, which is removed after the benchmark.
 */
import { createHash, randomBytes } from "node:crypto";
import {
  closeSync,
  createReadStream,
  mkdirSync,
  openSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { basename, join } from "node:path";
import { SAXParser } from "sax";
import { EvernotePluginV2 } from "../../../src/main/features/import-v2/plugins/evernote/evernote-plugin-v2.ts";
import { benchImporter } from "../importer-bench.ts";
import { makeTemporaryFolder } from "../temporary-folder.ts";
import { seededRandom, ZipfText } from "../zipf-text.ts";

const NOTES = 20_000;
/**
 * These bytes become 94,668 characters of base64 and 1,183 line breaks. With some 4 kB of text a
 * note takes about 100 kB, and 20,000 notes take 2 GB.
 */
const ATTACHMENT_BYTES = 71_000;
const CHUNK_BYTES = 1024 * 1024;
const MAX_RATIO = 2.5;

/**
 * An export of 2 GB. The bare parts are one parse of the file and of each body, the insert of the same rows, and what has to
 * be done with attachments: their bytes are decoded, get both digests and are written to files.
 */
export async function benchEvernote(noteCount = NOTES): Promise<void> {
  const folder = makeTemporaryFolder();
  const file = join(folder, "notes.enex");
  writeExport(file, noteCount);
  await benchImporter({
    plugin: new EvernotePluginV2(),
    source: { type: "file", path: file, name: basename(file), size: statSync(file).size },
    file,
    conversationCount: noteCount,
    conversations: parseNotes(file, join(folder, "bare")),
    maxRatio: MAX_RATIO,
  });
  rmSync(folder, { recursive: true });
}

async function* parseNotes(file: string, attachmentFolder: string): AsyncGenerator<unknown> {
  mkdirSync(attachmentFolder);
  const xml = new SAXParser(true);
  let base64 = "";
  let finished = 0;
  xml.ontext = (text) => {
    // sax may hand out a long text in several pieces, so they are joined until the tag closes.
    if (xml.tag?.name === "data") base64 += text;
  };
  // The body of a note is an XML document of its own inside CDATA, which the outer parser passes
  // on as plain text.
  xml.oncdata = (body) => new SAXParser(true).write(body).close();
  xml.onclosetag = (name) => {
    // A handler cannot yield for the generator around it, so it counts the finished notes and the
    // loop over the chunks yields them.
    if (name === "note") finished += 1;
    if (name !== "data") return;
    const bytes = Buffer.from(base64, "base64");
    base64 = "";
    // Both digests are computed for the work they cost, but only the MD5 is used, as the file
    // name.
    const [md5] = ["md5", "sha256"].map((each) => createHash(each).update(bytes).digest("hex"));
    writeFileSync(join(attachmentFolder, md5!), bytes);
  };
  for await (const chunk of createReadStream(file, { highWaterMark: CHUNK_BYTES })) {
    xml.write(chunk);
    // A chunk of 1 MiB holds about ten notes, so several are usually due at once. Counting down
    // leaves zero for the next chunk.
    for (; finished > 0; finished -= 1) yield undefined;
  }
}

function writeExport(file: string, noteCount: number): void {
  const text = new ZipfText(seededRandom(1));
  const output = openSync(file, "w");
  writeSync(output, '<?xml version="1.0" encoding="UTF-8"?>\n<en-export version="10.74.1">\n');
  for (let index = 0; index < noteCount; index += 1) writeSync(output, writeNote(index, text));
  writeSync(output, "</en-export>");
  closeSync(output);
}

/** Some 4 kB of text with a list and a table, and a picture. */
function writeNote(index: number, text: ZipfText): string {
  // Fresh random bytes give each note a picture with a hash of its own, so the bare parse writes a
  // separate file for each.
  const bytes = randomBytes(ATTACHMENT_BYTES);
  const hash = createHash("md5").update(bytes).digest("hex");
  const lines = bytes.toString("base64").replace(/.{80}/g, "$&\n");
  const paragraph = () =>
    `<div>${text.words(50)} <b>${text.words(3)}</b> <a href="https://a.org">${text.words(3)}</a>.</div>`;
  const row = () => `<tr><td><div>${text.words(3)}</div></td><td><div>${text.words(3)}</div></td></tr>`;
  const body = [
    ...Array.from({ length: 8 }, paragraph),
    `<ul>${Array.from({ length: 6 }, () => `<li><div>${text.words(8)}</div></li>`).join("")}</ul>`,
    `<table><tbody>${Array.from({ length: 4 }, row).join("")}</tbody></table>`,
    `<div><en-media type="image/png" hash="${hash}"/></div>`,
  ].join("");
  return `<note>
<title>${text.words(4)}</title><content><![CDATA[<?xml version="1.0"?><en-note>${body}</en-note>]]></content>
<created>20240131T${String(100_000 + (index % 50_000))}Z</created><tag>${text.words(1)}</tag><resource><data encoding="base64">
${lines}</data><mime>image/png</mime></resource></note>
`;
}
