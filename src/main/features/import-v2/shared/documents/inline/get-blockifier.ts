import type { InlineBlockifier } from "./inline-blockifier.ts";

const BLOCKIFIERS: Readonly<Record<string, () => Promise<InlineBlockifier>>> = {
  markdown: async () => (await import("./blockify-markdown-file.ts")).blockifyMarkdownFile,
  text: async () => (await import("./blockify-text-file.ts")).blockifyTextFile,
  word: async () => (await import("./blockify-word-file.ts")).blockifyWordFile,
  pdf: async () => (await import("./blockify-pdf-file.ts")).blockifyPdfFile,
  csv: async () => (await import("./blockify-csv-file.ts")).blockifyCsvFile,
};

/** What makes blocks of documents of a kind, loaded when the first one is met. */
export async function getBlockifier(key: string): Promise<InlineBlockifier | undefined> {
  return Object.hasOwn(BLOCKIFIERS, key) ? BLOCKIFIERS[key]!() : undefined;
}
