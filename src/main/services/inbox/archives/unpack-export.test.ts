import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { sniffZip } from "../../../features/import-v2/archives/sniff-zip.ts";
import { type PackedFile, pack } from "../../../features/import-v2/archives/testing/pack.ts";
import type { Unpacked } from "../../../features/import-v2/archives/unpack-archive.ts";
import { findImporterOf } from "../../../features/import-v2/recognition/find-importer-of.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { detectInboxArtifact } from "../pipeline/detect-inbox-artifact.ts";
import { unpackExport } from "./unpack-export.ts";

const CONTENT = "a".repeat(64);
const LINK = 0o120777;

async function unpack(plugin: string, ...files: PackedFile[]) {
  const folder = tempFolder();
  const zipPath = join(folder, "export.zip");
  writeFileSync(zipPath, pack(...files));
  const stagingRoot = join(folder, "staging");
  const unpacked = await unpackExport({ zipPath, contentSha256: CONTENT, stagingRoot, plugin });
  return { folder, unpacked, staging: join(stagingRoot, CONTENT, "export.zip") };
}

const reasonOf = (unpacked: Unpacked) => ("refusal" in unpacked ? unpacked.refusal : undefined);

it.each<[string, PackedFile]>([
  ["Rejected unsafe entry path", { name: "../outside.md" }],
  ["Rejected unsafe entry path", { name: "notes/../../outside.md" }],
  ["Rejected unsafe entry path", { name: "notes\\..\\..\\outside.md" }],
  ["Rejected unsafe entry path", { name: "/outside.md" }],
  ["Rejected unsafe entry path", { name: "C:\\outside.md" }],
  ["archive may be encrypted or corrupt", { name: "secret.md", isEncrypted: true }],
  ["would grow beyond all measure", { name: "bomb.md", claimedBytes: 2 ** 31 }],
  ["archive may be encrypted or corrupt", { name: "larger.md", content: "a".repeat(99), claimedBytes: 9 }],
])("refuses an archive: %s (%o)", async (reason, file) => {
  const { folder, unpacked } = await unpack("markdown", { name: "a.md", content: "a" }, file);
  expect(reasonOf(unpacked)).toContain(reason);
  expect(readdirSync(folder, { recursive: true }).filter((path) => String(path).includes("outside"))).toEqual(
    [],
  );
});

it("unpacks neither folders nor links, and refuses an archive with nothing else", async () => {
  const others = [{ name: "folder/" }, { name: "link.md", content: "/etc/passwd", mode: LINK }];
  const { staging } = await unpack("markdown", ...others, { name: "./folder/a.md", content: "Tea" });
  expect(readFileSync(join(staging, "folder/a.md"), "utf8")).toBe("Tea");
  expect(existsSync(join(staging, "link.md"))).toBe(false);
  expect(reasonOf((await unpack("markdown", ...others)).unpacked)).toContain("no extractable files");
});

it("keeps apart files whose names are in an old encoding", async () => {
  const names = ["\x8e.md", "\x99.md"].map((name) => Buffer.from(name, "latin1"));
  const { staging } = await unpack("markdown", ...names.map((name) => ({ name, content: "Tea" })));
  expect(readdirSync(staging).sort()).toEqual(["Ä.md", "Ö.md"]);
});

it.each([
  [
    "telegram",
    ["ChatExport/result.json", "ChatExport/photos/1.jpg"],
    { type: "directory", path: "ChatExport" },
  ],
  [
    "x-twitter",
    ["twitter/data/tweets.js", "twitter/Your archive.html"],
    { type: "directory", path: "twitter" },
  ],
  ["mbox", ["Takeout/Mail/All.mbox", "Takeout/a.html"], { type: "directory", path: "Takeout/Mail" }],
  ["mbox", ["INBOX.mbox/mbox", "INBOX.mbox/table_of_contents"], { type: "directory", path: "INBOX.mbox" }],
  [
    "vcf-contacts",
    ["Takeout/Contacts/All.vcf", "a.html"],
    { type: "files", paths: ["Takeout/Contacts/All.vcf"] },
  ],
  ["evernote", ["a/One.enex", "__MACOSX/a/._One.enex"], { type: "file", path: "a/One.enex" }],
  ["evernote", ["a/One.enex", "a/Two.enex"], { type: "files", paths: ["a/One.enex", "a/Two.enex"] }],
])("finds what the importer of %s reads among %s", async (plugin, names, source) => {
  const { staging, unpacked } = await unpack(plugin, ...names.map((name) => ({ name, content: "-" })));
  const whole = (path: string) => join(staging, path);
  expect(unpacked).toEqual({
    source:
      "paths" in source
        ? { ...source, paths: source.paths!.map(whole) }
        : { ...source, path: whole(source.path!) },
  });
});

it("doesn't import one of several mail archives as if it was all", async () => {
  const names = ["Mail/a.mbox", "Mail/More/b.mbox"];
  const { unpacked } = await unpack("mbox", ...names.map((name) => ({ name, content: "-" })));
  expect(reasonOf(unpacked)).toMatch(/several exports.*: a\.mbox, b\.mbox$/);
});

it("recognises an export whose file is too large to be read whole", async () => {
  const conversation = { title: "Tea", create_time: 1, mapping: { a: { message: "x".repeat(9_000_000) } } };
  const zipPath = join(tempFolder(), "export.zip");
  writeFileSync(zipPath, pack({ name: "conversations.json", content: JSON.stringify([conversation]) }));
  expect(await sniffZip(zipPath)).toMatchObject({ pluginId: "chatgpt" });
  writeFileSync(zipPath, pack({ name: "empty/" }));
  expect(await sniffZip(zipPath)).toBe("empty");
});

it.each([
  ["INBOX", "From ann@example.org Mon Jan  1 10:00:00 2024\nSubject: Tea\n\nGreen\n"],
  ["chats.json", JSON.stringify([{ title: "Tea", create_time: 1, mapping: {} }])],
  ["bookmarks.csv", "id,title,note,excerpt,url\n"],
])("unpacks “%s”, whose name alone doesn’t tell what it is", async (name, content) => {
  const folder = tempFolder();
  const path = join(folder, "download.zip");
  writeFileSync(path, pack({ name, content }, { name: "money.csv", content: "Date,Amount\n1,2\n" }));
  const detection = await detectInboxArtifact(path, { sniffZip, findImporterOf });
  if (detection.kind !== "archive") throw new Error(JSON.stringify(detection));
  const task = { ...detection, contentSha256: CONTENT, stagingRoot: join(folder, "staging") };
  const source = { type: "file", path: expect.stringMatching(new RegExp(`/${name}$`)) };
  expect(await unpackExport(task)).toEqual({ source });
});

it("leaves it to people to import a download with records of several kinds", async () => {
  const zipPath = join(tempFolder(), "takeout.zip");
  writeFileSync(zipPath, pack({ name: "Mail/All.mbox", content: "From -" }, { name: "Calendar/Work.ics" }));
  expect(await sniffZip(zipPath)).toEqual({ refusal: expect.stringMatching(/several exports/) });
});
