import { open } from "node:fs/promises";
import { messageOf } from "../../../libs/message-of.ts";
import { GgufFileReader } from "./gguf-file-reader.ts";
import type { GgufScalar } from "./gguf-value-type.ts";
import { readCount, readGgufEntries, readGgufHeader } from "./read-gguf-entries.ts";

const MAX_LAYERS = 512;
const MAX_HEADS = 4096;
const MAX_EXPERTS = 1024;
const MAX_DIMENSIONS = 4;
const TENSOR_TYPE_BYTES = 4;
const TOKENS = "tokenizer.ggml.tokens";
const TOKENIZERS: readonly unknown[] = ["llama", "gpt2", "gemma4", "t5", "bert"];
const ROPE_SCALINGS: readonly unknown[] = [undefined, "none", "linear", "yarn", "longrope"];
const TEXT_KEYS = /^general\.architecture$|^tokenizer\.ggml\.model$|\.rope\.scaling\.type$/;
const BYTES = Array.from({ length: 256 }, (_, byte) => byte);
const BYTE_TOKEN = /^<0x([0-9A-F]{2})>$/;

/** A model's values by the part of their name behind the architecture. A value for each layer counts as a list. */
type Trait = GgufScalar | "list" | undefined;

/**
 * Tells why a model must not be loaded. The engine reports damaged weights as an error, but where a model's
 * description contradicts itself it ends the whole application.
 */
export async function findModelFileFault(path: string): Promise<string | undefined> {
  const traits = new Map<string, Trait>();
  const vocabulary = new VocabularyCheck();
  try {
    await using file = await open(path);
    const reader = new GgufFileReader(file);
    const header = await readGgufHeader(reader);
    const entries = readGgufEntries(reader, header, {
      wantsText: (key) => TEXT_KEYS.test(key),
      visitorFor: (key) => (key === TOKENS ? vocabulary.add : undefined),
    });
    for await (const { key, value, list } of entries) traits.set(key, list ? "list" : value);
    await checkTensors(reader, header.tensorCount);
  } catch (error) {
    return messageOf(error);
  }
  // The weights are read in place, at addresses that the processor must be able to read fast.
  if (Number(traits.get("general.alignment") ?? 32) % 32 !== 0) return "its weights are badly aligned";
  const architecture = traits.get("general.architecture");
  const traitOf = (name: string) => traits.get(`${architecture}.${name}`);
  return (
    findLayerFault(traitOf) ??
    findExpertFault(traitOf) ??
    vocabulary.findFault(traits.get("tokenizer.ggml.model"))
  );
}

/**
 * The binding takes the dimensions for granted, and would go on reading for ever. Where the file ends before its weights
 * do, a download was broken off.
 */
async function checkTensors(reader: GgufFileReader, tensorCount: bigint): Promise<void> {
  let leastBytes = 0;
  for (let index = 0n; index < tensorCount; index += 1n) {
    await reader.skip(await readCount(reader, "tensor name"));
    const dimensions = (await reader.read(4)).readUInt32LE();
    if (dimensions > MAX_DIMENSIONS) throw new Error(`a tensor has ${dimensions} dimensions`);
    const shape = await reader.read(8 * dimensions);
    let weights = 1;
    for (let at = 0; at < shape.length; at += 8) weights *= Number(shape.readBigUInt64LE(at));
    await reader.skip(TENSOR_TYPE_BYTES);
    const offset = Number((await reader.read(8)).readBigUInt64LE());
    // No form of weights takes less than a bit for each.
    leastBytes = Math.max(leastBytes, offset + Math.floor(weights / 8));
  }
  await reader.skip(leastBytes);
}

function findLayerFault(traitOf: (name: string) => Trait): string | undefined {
  const layers = traitOf("block_count");
  if (!isWithin(layers, 1, MAX_LAYERS)) return `it has ${layers ?? "no"} layers`;
  if (Number(traitOf("nextn_predict_layers")) > Number(layers)) return "it predicts with layers it lacks";
  const isMixture = Number(traitOf("expert_count") ?? 0) > 0;
  const needed = ["embedding_length", "attention.head_count", ...(isMixture ? [] : ["feed_forward_length"])];
  const optional = ["attention.head_count_kv", "attention.key_length", "attention.value_length"];
  const empty = needed.find((name) => !traitOf(name)) ?? optional.find((name) => traitOf(name) === 0);
  if (empty) return `its ${empty} is zero`;
  const heads = traitOf("attention.head_count");
  if (heads !== "list" && !isWithin(heads, 1, MAX_HEADS)) return `it has ${heads} heads`;
  const headSize = Number(
    traitOf("attention.key_length") ??
      Math.floor(Number(traitOf("embedding_length")) / Number(traitOf("attention.head_count"))),
  );
  if (headSize < 1) return "it has more heads than values";
  const turned = Number(traitOf("rope.dimension_count") ?? headSize);
  if (turned === 0 || turned % 2 === 1 || turned > headSize) return "its rope has an impossible size";
  const epsilon = traitOf("attention.layer_norm_rms_epsilon") ?? 0;
  if (!(Number(epsilon) >= 0)) return "its norm is no number";
  return ROPE_SCALINGS.includes(traitOf("rope.scaling.type")) ? undefined : "its rope scaling is unknown";
}

function findExpertFault(traitOf: (name: string) => Trait): string | undefined {
  const count = Number(traitOf("expert_count") ?? 0);
  const used = traitOf("expert_used_count") ?? 0;
  const groups = Number(traitOf("expert_group_count") ?? 0);
  const usedGroups = Number(traitOf("expert_group_used_count") ?? 0);
  const isSound =
    count === 0
      ? used === 0 && groups === 0
      : count <= MAX_EXPERTS &&
        (used === "list" || isWithin(used, 1, count)) &&
        groups < count &&
        (groups <= 1 || (count % groups === 0 && isWithin(usedGroups, 1, groups - 1)));
  return isSound ? undefined : "its numbers of experts contradict each other";
}

function isWithin(value: Trait, least: number, most: number): boolean {
  return typeof value === "number" && value >= least && value <= most;
}

class VocabularyCheck {
  readonly #tokens = new Set<string>();
  #count = 0;
  readonly #bytes = new Set<number>();

  readonly add = (token: Buffer): void => {
    this.#count += 1;
    // The engine reads no further than to a zero, and numbers tokens without a text.
    const end = token.indexOf(0);
    const text = token.toString("latin1", 0, end < 0 ? token.length : end) || `[EMPTY_${this.#count - 1}]`;
    this.#tokens.add(text);
    if (text.length === 1) this.#bytes.add(text.charCodeAt(0));
    else if (text.length === 6) this.#bytes.add(Number.parseInt(BYTE_TOKEN.exec(text)?.[1] ?? "", 16));
  };

  findFault(tokenizer: Trait): string | undefined {
    if (!TOKENIZERS.includes(tokenizer)) return "its tokenizer is unknown";
    if (this.#count === 0) return "it has no vocabulary";
    if (this.#tokens.size < this.#count) return "its vocabulary holds a token twice";
    // Markup for bytes, which this one can't read.
    if (tokenizer === "bert" && this.#bytes.has(0)) return "its vocabulary is that of another tokenizer";
    // Others leave out what they have no token for.
    const lacksBytes = tokenizer === "llama" && !BYTES.every((byte) => this.#bytes.has(byte));
    return lacksBytes ? "its vocabulary can't express every text" : undefined;
  }
}
