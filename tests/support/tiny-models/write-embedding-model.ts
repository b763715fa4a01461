import { createHash } from "node:crypto";
import { Tensor } from "./gguf-file.ts";
import { TOKEN_KIND, Vocabulary } from "./vocabulary.ts";
import { writeModel } from "./write-model.ts";

const ALPHABET = "abcdefghijklmnopqrstuvwxyz";

/**
 * Writes a model file with which the real engine makes embeddings: the average of a random direction for every pair of
 * letters, so that texts that share words lie close together. Its vectors are not of length 1, and a text without
 * letters gives zeros.
 */
export function writeEmbeddingModel(path: string, { dimensions = 768, contextLength = 2048 } = {}): void {
  const vocabulary = new Vocabulary(["<s>", "</s>"]);
  for (const first of ALPHABET + ALPHABET.toUpperCase()) {
    for (const second of ALPHABET) vocabulary.add(first + second, TOKEN_KIND.normal);
  }
  const embedding = Tensor.matrix("token_embd", dimensions, vocabulary.tokens.length);
  vocabulary.tokens.forEach(({ text, kind }, token) => {
    const letters = kind === TOKEN_KIND.byte ? String.fromCharCode(token) : text;
    if (!/^[a-z0-9]+$/i.test(letters)) return;
    const random = createHash("shake256", { outputLength: dimensions })
      .update(letters.toLowerCase())
      .digest();
    random.forEach((byte, at) => {
      embedding.set(token, at, byte / 127.5 - 1);
    });
  });
  const traits = {
    architecture: "llama",
    name: "Tiny embedding",
    tokenizer: "llama",
    start: "<s>",
    end: "</s>",
    vocabulary,
    width: dimensions,
    contextLength,
    isAveraged: true,
  } as const;
  writeModel(path, traits, [embedding]);
}
