/*
 * Writes a tiny model as a GGUF file from two inputs: traits that become its metadata, and the few
 * tensors that give it its behaviour. The caller's tensors go in first, and idle ones fill each
 * name of the architecture's list that the caller left open. The metadata is put together from a
 * general part, a layer part and a tokenizer part, the latter two prefixed by their family. Tensor
 * shapes and the lengths in the metadata come from the same constants and the same width, so they
 * have to change together.
 */
import { f32, type GgufMetadata, i32, Tensor, text, u32, writeGgufFile, yes } from "./gguf-file.ts";
import type { Vocabulary } from "./vocabulary.ts";

export interface ModelTraits {
  readonly architecture: "gemma4" | "llama";
  readonly name: string;
  readonly tokenizer: string;
  /** The tokens that begin and end a text. */
  readonly start: string;
  readonly end: string;
  /** Of its chat. */
  readonly template?: string;
  readonly vocabulary: Vocabulary;
  /** Length of its hidden state, and of its embeddings. */
  readonly width: number;
  readonly contextLength: number;
  /** Whether its embedding is the average over the whole text. */
  readonly isAveraged?: boolean;
}

/**
 * Length of a query, key and value vector. With one head per layer it is also the whole inner
 * width of the attention, so a caller's own attention tensors have to be shaped by it.
 */
export const HEAD_SIZE = 64;

const INNER_SIZE = 32;

/** Completes a model by what its architecture demands besides: norms that change nothing and layers that add nothing. */
export function writeModel(path: string, traits: ModelTraits, ownTensors: readonly Tensor[]): void {
  // A caller's tensor takes the place of the idle one with exactly the same name. A misspelt name
  // replaces nothing: both tensors would then end up in the file.
  const ownNames = new Set(ownTensors.map(({ name }) => name));
  const others = idleTensors(traits).filter(({ name }) => !ownNames.has(name));
  writeGgufFile(path, describeModel(traits), [...ownTensors, ...others]);
}

function idleTensors({ width, architecture }: ModelTraits): Tensor[] {
  const isGemma = architecture === "gemma4";
  const norms = ["attn_norm", "ffn_norm", ...(isGemma ? ["post_attention_norm", "post_ffw_norm"] : [])];
  const headNorms = isGemma ? ["attn_q_norm", "attn_k_norm"] : [];
  // A "llama" gets one block of 9 tensors and a "gemma4" two blocks of 13, four norms and two head
  // norms among them. With output_norm that makes 10 and 27. The number of blocks here has to
  // equal block_count in describeLayers.
  const layers = (isGemma ? ["blk.0", "blk.1"] : ["blk.0"]).flatMap((block) => [
    ...norms.map((name) => Tensor.vector(`${block}.${name}`, width)),
    ...headNorms.map((name) => Tensor.vector(`${block}.${name}`, HEAD_SIZE)),
    ...["attn_q", "attn_k", "attn_v"].map((name) => Tensor.matrix(`${block}.${name}`, width, HEAD_SIZE)),
    ...["ffn_gate", "ffn_up"].map((name) => Tensor.matrix(`${block}.${name}`, width, INNER_SIZE)),
    Tensor.matrix(`${block}.attn_output`, HEAD_SIZE, width),
    Tensor.matrix(`${block}.ffn_down`, INNER_SIZE, width),
  ]);
  return [Tensor.vector("output_norm", width), ...layers];
}

/**
 * Optional entries are spread in by condition: spreading undefined, false or an empty string adds
 * no key, so a model without a template has no chat_template at all.
 */
function describeModel(traits: ModelTraits): GgufMetadata {
  const { architecture, name, template } = traits;
  return {
    "general.architecture": text(architecture),
    "general.name": text(name),
    "general.file_type": u32(0),
    ...below(architecture, describeLayers(traits)),
    ...below("tokenizer.ggml", describeTokenizer(traits)),
    ...(template && { "tokenizer.chat_template": text(template) }),
  };
}

/**
 * For the turn: pair i of the 32 in a head turns by base^(-i/32) per position, so pair 16 turns by
 * 1/√base, which is π / (2 · contextLength). After contextLength positions that adds up to π/2. A
 * context of 512, for example, gives a base of about 106,243. The sliding window of a "gemma4" is
 * as long as its context and so cuts nothing off, and its pattern needs one entry for each of the
 * two blocks.
 */
function describeLayers({ architecture, width, contextLength, isAveraged }: ModelTraits): GgufMetadata {
  // The middle pair of a head's values makes a quarter turn over the whole context.
  const turnBase = f32(((2 * contextLength) / Math.PI) ** 2);
  const isGemma = architecture === "gemma4";
  return {
    context_length: u32(contextLength),
    embedding_length: u32(width),
    feed_forward_length: u32(INNER_SIZE),
    block_count: u32(isGemma ? 2 : 1),
    "attention.head_count": u32(1),
    "attention.layer_norm_rms_epsilon": f32(1e-6),
    "attention.key_length": u32(HEAD_SIZE),
    "attention.value_length": u32(HEAD_SIZE),
    "rope.dimension_count": u32(HEAD_SIZE),
    "rope.freq_base": turnBase,
    ...(isAveraged && { pooling_type: u32(1) }),
    ...(isGemma && {
      "attention.key_length_swa": u32(HEAD_SIZE),
      "attention.value_length_swa": u32(HEAD_SIZE),
      "rope.freq_base_swa": turnBase,
      "attention.sliding_window": u32(contextLength),
      "attention.sliding_window_pattern": [yes, yes],
      embedding_length_per_layer_input: u32(0),
      // The default, 30, would blur every choice.
      final_logit_softcapping: f32(0),
    }),
  };
}

/**
 * The lists of tokens, types and scores run parallel: entry i of each belongs to token i, so all
 * three are mapped from the same array.
 */
function describeTokenizer({ tokenizer, vocabulary, start, end }: ModelTraits): GgufMetadata {
  const { tokens } = vocabulary;
  return {
    model: text(tokenizer),
    tokens: tokens.map((token) => text(token.text)),
    merges: [text("a b")],
    token_type: tokens.map(({ kind }) => i32(kind)),
    scores: tokens.map(() => f32(0)),
    add_bos_token: yes,
    bos_token_id: u32(vocabulary.idOf(start)),
    eos_token_id: u32(vocabulary.idOf(end)),
  };
}

/**
 * Turns context_length into llama.context_length, for example. Values pass through untouched.
 */
function below(family: string, metadata: GgufMetadata): GgufMetadata {
  return Object.fromEntries(Object.entries(metadata).map(([key, value]) => [`${family}.${key}`, value]));
}
