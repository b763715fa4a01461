import { Tensor } from "./gguf-file.ts";
import { TOKEN_KIND, Vocabulary } from "./vocabulary.ts";
import { HEAD_SIZE, writeModel } from "./write-model.ts";

/** What the engine and the application know a family of models by. */
const FAMILIES = {
  gemma4: {
    architecture: "gemma4",
    tokenizer: "gemma4",
    start: "<bos>",
    end: "<turn|>",
    hidden: ["<|turn>"],
    visible: ["<|tool_call>", "<tool_call|>", "<|tool_response>", "<tool_response|>", '<|"|>'],
    template:
      "{% for m in messages %}<|turn>{{ m.role }}\n{{ m.content }}<turn|>\n{% endfor %}<|turn>model\n",
  },
  mistral: {
    architecture: "llama",
    tokenizer: "llama",
    start: "<s>",
    end: "</s>",
    hidden: ["[INST]", "[/INST]"],
    visible: [],
    template: "{% for m in messages %}[INST]{{ m.content }}[/INST]{% endfor %}",
  },
  qwen3: {
    architecture: "llama",
    tokenizer: "llama",
    start: "<|endoftext|>",
    end: "<|im_end|>",
    hidden: ["<|im_start|>"],
    visible: [],
    template: "{% for m in messages %}<|im_start|>{{ m.role }}\n{{ m.content }}<|im_end|>\n{% endfor %}",
  },
} as const;

export interface Reply {
  /** The model answers with the text when this stands last in the prompt, as long as no reply's text holds it. */
  readonly cue?: string;
  readonly text: string;
}

export interface ChatModelOptions {
  /** The name of a Gemma file must tell the family too, such as "gemma-4-e2b-it.gguf". */
  readonly family?: keyof typeof FAMILIES;
  /** 62 at most. The first answers every prompt without a cue. */
  readonly replies: readonly Reply[];
  /** Starts every answer again at its end, for ever. */
  readonly endless?: boolean;
  readonly contextLength?: number;
}

/**
 * Writes a model file that says what a test wants, run by the real engine. Its weights are laid out by hand: every word of
 * a reply is one token with a direction of its own, and the output layer turns "now at this word" into the next word.
 * One attention head finds the last cue and points at the first word of its reply.
 */
export function writeChatModel(path: string, options: ChatModelOptions): void {
  const { family = "gemma4", endless = false, contextLength = 32_768 } = options;
  const { hidden, visible, ...traits } = FAMILIES[family];
  // Parsed, the markup of a turn is one token. A piece of it is only found where a caller passed it as plain text.
  const unparsed = { cue: hidden.at(-1)!.slice(1), text: "The turn markup of this prompt was not parsed." };
  const replies = [...options.replies, unparsed];
  const vocabulary = new Vocabulary([traits.start, traits.end, ...hidden], visible);
  const cues = replies.map(({ cue }) => cue && vocabulary.add(cue, TOKEN_KIND.visible));
  const chains = replies.map(({ text }) => vocabulary.addWords(text));

  // Directions of the hidden state: 0 is always on; then one for each cue, each chosen reply and each word.
  const cueAt = (reply: number) => 1 + reply;
  const chosenAt = (reply: number) => 1 + replies.length + reply;
  let wordAt = 1 + 2 * replies.length;
  const width = Math.ceil((wordAt + chains.flat().length) / 32) * 32;
  const certainty = 300 / Math.sqrt(width);
  const embedding = Tensor.matrix("token_embd", width, vocabulary.tokens.length);
  const output = Tensor.matrix("output", width, vocabulary.tokens.length);
  output.set(chains[0]![0]!, 0, 0.12 * certainty);
  vocabulary.tokens.forEach((_, token) => {
    embedding.set(token, 0, 1);
  });
  chains.forEach((chain, reply) => {
    const cue = cues[reply];
    if (cue) embedding.set(cue, cueAt(reply), 1);
    output.set(chain[0]!, chosenAt(reply), certainty);
    chain.forEach((word, index) => {
      embedding.set(word, wordAt, 1);
      const next = chain[index + 1] ?? (endless ? chain[0]! : vocabulary.idOf(traits.end));
      output.set(next, wordAt, certainty);
      wordAt += 1;
    });
  });

  // The head scores cues only, and later ones higher: one slowly turning pair of its values measures the distance.
  const isGemma = traits.architecture === "gemma4";
  const pairAt = (pair: number) =>
    isGemma ? ([pair, pair + HEAD_SIZE / 2] as const) : ([2 * pair, 2 * pair + 1] as const);
  const [steady] = pairAt(HEAD_SIZE / 2 - 1);
  const [turning, turned] = pairAt(HEAD_SIZE / 4);
  const strength = (at: number) => Math.sqrt(contextLength / 3 + (at === steady ? 200 : 0));
  // Gemma normalises a head's values, so there the strength sits in the norms.
  const gain = (at: number) => (isGemma ? 1 : (strength(at) * HEAD_SIZE ** 0.25) / Math.sqrt(width));
  const norm = (at: number) => strength(at) / Math.sqrt(HEAD_SIZE / 2);
  const query = Tensor.matrix("blk.0.attn_q", width, HEAD_SIZE);
  query.set(steady, 0, gain(steady)).set(turned, 0, gain(turned));
  const key = Tensor.matrix("blk.0.attn_k", width, HEAD_SIZE);
  const value = Tensor.matrix("blk.0.attn_v", width, HEAD_SIZE);
  const found = Tensor.matrix("blk.0.attn_output", HEAD_SIZE, width);
  replies.forEach((_, reply) => {
    key.set(steady, cueAt(reply), gain(steady) * Math.SQRT2);
    key.set(turning, cueAt(reply), gain(turning) * Math.SQRT2);
    value.set(reply, cueAt(reply), 1);
    found.set(chosenAt(reply), reply, isGemma ? 1 : 0.25 / Math.sqrt(width / 2));
  });
  const gemmaNorms = [
    Tensor.vector("blk.0.attn_q_norm", HEAD_SIZE, norm),
    Tensor.vector("blk.0.attn_k_norm", HEAD_SIZE, norm),
    Tensor.vector("blk.0.post_attention_norm", width, () => 0.25),
  ];
  writeModel(path, { ...traits, name: `Tiny ${family}`, vocabulary, width, contextLength }, [
    embedding,
    output,
    query,
    key,
    value,
    found,
    ...(isGemma ? gemmaNorms : []),
  ]);
}
