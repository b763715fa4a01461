import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { pack } from "../archives/testing/pack.ts";
import { writeFiles } from "../framework/testing/write-files.ts";
import { chooseTemporaryFolder } from "../orchestration/choose-temporary-folder.ts";
import { writeEnex } from "../plugins/evernote/testing/write-enex.ts";
import { countInThread } from "./recognise-in-thread.ts";

const EXPORT = writeEnex([{ title: "a", attachments: [{ bytes: "1" }] }, { title: "b" }]);

it("has the importer count what was chosen, in a thread", async () => {
  const folder = tempFolder();
  writeFiles(folder, { "a.enex": EXPORT, "b.enex": EXPORT });
  const paths = ["a.enex", "b.enex"].map((name) => join(folder, name));
  const count = (...chosen: string[]) => countInThread({ kind: "evernote", paths: chosen });
  const counted = (notes: number, attachments: number) => ({
    counts: [
      { count: notes, unit: ["note", "notes"] },
      { count: 0, unit: ["tag", "tags"] },
      { count: attachments, unit: ["attachment", "attachments"] },
    ],
    isPart: false,
  });
  expect(await count(paths[0]!)).toEqual(counted(2, 1));
  expect(await count(...paths)).toEqual(counted(4, 2));
  expect(await count(folder)).toEqual(counted(4, 2));
  const archive = join(folder, "notes.zip");
  const photo = { name: "photo.png", claimedBytes: 2 ** 30 };
  writeFileSync(
    archive,
    pack({ name: "in/a.enex", content: EXPORT }, { name: "b.enex", content: EXPORT }, photo),
  );
  expect(await count(archive)).toEqual(counted(4, 2));
  expect(await count(join(archive, "in/a.enex"))).toEqual(counted(2, 1));
  writeFileSync(archive, pack({ name: "a.enex", content: EXPORT, claimedBytes: 2 ** 30 }));
  expect(await count(archive)).toEqual({ counts: [], isPart: true });
  const left = readdirSync(chooseTemporaryFolder()).filter((name) => name.endsWith(`.${process.pid}`));
  expect(left).toEqual([]);
});

it.each([
  ["evernote", "/etc/passwd", "Access denied"],
  ["chatgpt", "/nowhere", 'Nothing here counts what exports of "chatgpt" hold'],
])("refuses to count for %s what lies at %s", async (kind, path, reason) => {
  await expect(countInThread({ kind, paths: [path] })).rejects.toThrow(reason);
});
