import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { openExport } from "../testing/open-export.ts";
import { copyInPieces } from "./copy-in-pieces.ts";

const SEVERAL_PIECES_BYTES = 9_000_000;

it("copies a large file, and leaves nothing of one that is given up", async () => {
  const { cancellationToken, context } = await openExport();
  const { fsApi, outputDir } = context;
  const film = join(dirname(context.renderDir), "film.mp4");
  writeFileSync(film, randomBytes(SEVERAL_PIECES_BYTES));
  const copy = join(outputDir, "copy.mp4");
  const other = join(outputDir, "other.mp4");
  await copyInPieces(fsApi, film, copy, context);
  expect(readFileSync(copy).equals(readFileSync(film))).toBe(true);
  await expect(copyInPieces(fsApi, film, copy, context)).rejects.toThrow("EEXIST");
  expect(existsSync(copy)).toBe(true);
  vi.spyOn(fsApi, "readPieces").mockImplementation(async function* () {
    yield Buffer.from("Once upon");
    cancellationToken.cancel("Stopped");
    yield Buffer.from(" a time");
  });
  await expect(copyInPieces(fsApi, film, other, context)).rejects.toThrow("Stopped");
  expect(existsSync(other)).toBe(false);
});
