import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { copyNewFile } from "./copy-new-file.ts";

const SEVERAL_PIECES_BYTES = 9_000_000;
const LARGE_BYTES = 100 * 1024 ** 2;

it("copies a large file, and leaves nothing of one that is given up", async () => {
  const folder = tempFolder();
  const [film, copy, other] = ["film.mp4", "copy.mp4", "other.mp4"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(film, randomBytes(SEVERAL_PIECES_BYTES));
  await copyNewFile(film, copy, LARGE_BYTES, () => {});
  expect(readFileSync(copy).equals(readFileSync(film))).toBe(true);
  await expect(copyNewFile(film, copy, LARGE_BYTES, () => {})).rejects.toThrow("EEXIST");
  expect(existsSync(copy)).toBe(true);
  const stopOnceBegun = () => {
    if (statSync(other).size > 0) throw new Error("Stopped");
  };
  await expect(copyNewFile(film, other, LARGE_BYTES, stopOnceBegun)).rejects.toThrow("Stopped");
  expect(existsSync(other)).toBe(false);
});
