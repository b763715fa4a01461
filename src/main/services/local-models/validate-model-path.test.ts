import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { detectGemmaModelId, validateGemmaModelPath } from "./validate-gemma-model-path.ts";
import { validateGgufPath } from "./validate-gguf-path.ts";

it("Only what looks like a model file is accepted, under its real path", async () => {
  const folder = tempFolder();
  const write = (name: string, start: string, length = 1024) => {
    writeFileSync(join(folder, name), start.padEnd(length));
    return join(folder, name);
  };
  const good = write("good.GGUF", "GGUF");
  const link = join(folder, "link.gguf");
  symlinkSync(good, link);
  const disguise = join(folder, "disguise.gguf");
  symlinkSync(write("model.bin", "GGUF"), disguise);
  mkdirSync(join(folder, "folder.gguf"));

  expect(await validateGgufPath(link)).toEqual({ ok: true, realpath: good });
  const refusals: [unknown, string][] = [
    ["", "empty path"],
    [join(folder, "gone.gguf"), "path does not resolve"],
    [join(folder, "folder.gguf"), "not a regular file"],
    [disguise, "extension must be .gguf"],
    [write("small.gguf", "GGUF", 1023), "file too small to be a GGUF model"],
    [write("other.gguf", "GGML"), "magic header is not GGUF"],
  ];
  for (const [path, error] of refusals) expect(await validateGgufPath(path)).toEqual({ ok: false, error });
  expect(await validateGemmaModelPath(good)).toMatchObject({ ok: false });
});

it.each([
  ["gemma-4-E4B-it-Q4_K_M.gguf", "gemma-4-e4b-it"],
  ["gemma-4-26B-A4B-instruct.gguf", "gemma-4-26b-a4b-it"],
  ["Gemma4_31B.it.gguf", "gemma-4-31b-it"],
  ["gemma-4-e4b.gguf", undefined],
  ["gemma-4-e4b-editor.gguf", undefined],
  // Earlier models, whose names hold the same letters.
  ["gemma-3-1b-it-Q4_K_M.gguf", undefined],
  ["gemma-3n-E4B-it-Q4_K_M.gguf", undefined],
])("%s is %s", (name, id) => {
  expect(detectGemmaModelId(join("/models/gemma-4-e2b-it", name))).toBe(id);
});
