import { readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import {
  f32,
  type GgufMetadata as GgufEntries,
  text,
  u32,
  writeGgufFile,
} from "../../../../../tests/support/tiny-models/gguf-file.ts";
import { writeChatModel } from "../../../../../tests/support/tiny-models/write-chat-model.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { findModelFileFault } from "./find-model-file-fault.ts";
import { GgufMetadataInspector } from "./gguf-metadata-inspector.ts";

function writeFile(entries: GgufEntries): string {
  const path = join(tempFolder(), "model.gguf");
  writeGgufFile(path, entries, []);
  return path;
}

const inspect = (path: string) => new GgufMetadataInspector().inspect(path);

it("A model file tells what it is, however long its vocabulary", async () => {
  const tokens = Array.from({ length: 150_000 }, (_, index) => text(`token ${index}`));
  const path = writeFile({
    "clip.context_length": u32(77),
    "general.architecture": text("qwen3"),
    "general.name": text(""),
    "general.basename": text("Qwen"),
    "general.file_type": u32(0),
    "tokenizer.ggml.tokens": tokens,
    "tokenizer.ggml.scores": tokens.map(() => f32(0)),
    "tokenizer.chat_template": text("{{ messages }}"),
    "qwen3.context_length": u32(2048),
  });
  const inspector = new GgufMetadataInspector();
  expect(await inspector.inspect(path)).toMatchObject({
    modelPath: path,
    architecture: "qwen3",
    modelName: "Qwen",
    chatTemplate: "{{ messages }}",
    contextLength: 2048,
    fileType: 0,
    quantization: "F32",
    warnings: [
      "Skipped large GGUF metadata array tokenizer.ggml.tokens (150000 values)",
      "Skipped large GGUF metadata array tokenizer.ggml.scores (150000 values)",
    ],
  });
  writeGgufFile(path, { "general.file_type": u32(999) }, []);
  const raw = { "general.file_type": 999 };
  expect(await inspector.inspect(path)).toEqual({
    modelPath: path,
    fileType: 999,
    quantization: "UNKNOWN_999",
    raw,
  });
});

const u64 = (value: bigint | number) => {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64LE(BigInt(value));
  return bytes;
};
const header = (version: number, entryCount: bigint | number) =>
  Buffer.concat([Buffer.from("GGUF"), u32(version).bytes, u64(0), u64(entryCount)]);
const entry = (type: number, ...value: Buffer[]) =>
  Buffer.concat([header(3, 1), text("general.name").bytes, u32(type).bytes, ...value]);
const HUGE = 2n ** 53n;

it.each([
  [Buffer.from("GGML".padEnd(100)), "magic header is not GGUF"],
  [header(1, 0), "unsupported GGUF version 1"],
  [header(4, 0), "unsupported GGUF version 4"],
  [header(3, 2 ** 40), "metadata entry count 1099511627776 exceeds 10000"],
  [header(3, HUGE), "metadata_kv_count is not a safe integer"],
  [header(3, 1), "unexpected end of file"],
  [entry(13), "unsupported metadata type 13"],
  // A text and a list that say they are longer than any memory.
  [entry(8, u64(HUGE - 1n)), "unexpected end of file"],
  [entry(9, u32(4).bytes, u64(2 ** 20)), "unexpected end of file"],
  [entry(9, u32(4).bytes, u64(2 ** 40)), "metadata array general.name is too large to skip safely"],
  [entry(9, u32(8).bytes, u64(2 ** 40)), "metadata array general.name has too many variable-width values"],
  [entry(9, u32(9).bytes, u64(1)), "unsupported array type 9"],
])("A damaged description is refused (%#)", async (bytes, reason) => {
  const path = join(tempFolder(), "model.gguf");
  writeFileSync(path, bytes);
  await expect(inspect(path)).rejects.toThrow(`GGUF_METADATA_PARSE_ERROR: ${reason}`);
});

type Change = (bytes: Buffer, at: (key: string) => number) => void;

/** A model that the engine runs, with one thing about it changed. */
function spoil(change: Change): string {
  const path = join(tempFolder(), "model.gguf");
  writeChatModel(path, { family: "qwen3", replies: [{ text: "Yes." }] });
  const bytes = readFileSync(path);
  change(bytes, (key) => bytes.indexOf(key) + key.length);
  writeFileSync(path, bytes);
  return path;
}

it.each<[fault: string | undefined, change: Change]>([
  [undefined, () => {}],
  ["it has 0 layers", (bytes, at) => bytes.writeUInt32LE(0, at("block_count") + 4)],
  ["its attention.head_count is zero", (bytes, at) => bytes.writeUInt32LE(0, at("head_count") + 4)],
  ["it has 2147483648 heads", (bytes, at) => bytes.writeUInt32LE(2 ** 31, at("head_count") + 4)],
  ["its rope has an impossible size", (bytes, at) => bytes.writeUInt32LE(63, at("dimension_count") + 4)],
  ["its norm is no number", (bytes, at) => bytes.writeFloatLE(Number.NaN, at("epsilon") + 4)],
  ["its vocabulary holds a token twice", (bytes, at) => bytes.write("1", at("<0x"))],
  ["its vocabulary can't express every text", (bytes, at) => bytes.write("Z", at("<0x0"))],
  ["a tensor has 4278190082 dimensions", (bytes, at) => bytes.writeUInt8(255, at("ffn_up.weight") + 3)],
])("A model whose description would end the engine isn't loaded: %s", async (fault, change) => {
  await expect(findModelFileFault(spoil(change))).resolves.toBe(fault);
});

it("A model whose download was broken off is known by its missing weights", async () => {
  const path = spoil(() => {});
  truncateSync(path, statSync(path).size / 2);
  await expect(findModelFileFault(path)).resolves.toBe("unexpected end of file");
});
