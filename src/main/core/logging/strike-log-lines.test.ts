import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import { expect, it } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { strikeLogLines } from "./strike-log-lines.ts";

const GONE = "0a1b2c3d-0000-4000-8000-123456789abc";
const KEPT = "1a1b2c3d-0000-4000-8000-123456789abc";

it("leaves blanks where log files told of something that is gone, also in packed ones", () => {
  const folder = tempFolder();
  const lines = ["first", `{"vaultId":"vault-${GONE}","name":"Ünï"}`, KEPT, `${GONE} ${GONE} again`];
  const log = lines.join("\n");
  const files = { "application-2026-01-02.log": log, "audit-2026-01-01.ndjson.gz": gzipSync(log) };
  const longAgo = new Date("2026-01-01");
  for (const [name, content] of Object.entries({ ...files, "notes.txt": log, "broken.log.gz": "?" })) {
    writeFileSync(join(folder, name), content);
    utimesSync(join(folder, name), longAgo, longAgo);
  }
  expect(strikeLogLines({ folder, ids: [`vault-${GONE}`] })).toEqual([
    expect.stringMatching(/^broken\.log\.gz: /),
  ]);
  const [plain, packed] = Object.keys(files).map((name) => readFileSync(join(folder, name)));
  for (const struck of [plain!, gunzipSync(packed!)]) {
    expect(struck).toHaveLength(Buffer.byteLength(log));
    expect(struck.toString().split(/\s+/)).toEqual(["first", KEPT, ""]);
  }
  expect(readFileSync(join(folder, "notes.txt"), "utf8")).toBe(log);
  expect(readdirSync(folder)).toHaveLength(4);
  for (const name of readdirSync(folder)) expect(statSync(join(folder, name)).mtime).toEqual(longAgo);
});
