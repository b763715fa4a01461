import { createHash, randomBytes } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { streamingFileHash } from "./streaming-file-hash.ts";

it.each([0, 100, 200_000])("reads a file of %i bytes once", async (size) => {
  const path = join(tempFolder(), "photo");
  const bytes = randomBytes(size);
  writeFileSync(path, bytes);
  expect(await streamingFileHash(path)).toEqual({
    sha256: createHash("sha256").update(bytes).digest("hex"),
    headBuffer: bytes.subarray(0, 8192),
    sizeBytes: size,
  });
});

it("takes a text in pieces as its UTF-8 bytes", async () => {
  const files = {
    async *createReadStream() {
      yield "Grü";
      yield "ße";
    },
  };
  const headBuffer = Buffer.from("Grüße");
  expect(await streamingFileHash("note", files)).toMatchObject({ headBuffer, sizeBytes: headBuffer.length });
});
