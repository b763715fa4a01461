import type { SourceAnalyzer } from "./source-inventory.ts";

type LoadAnalyzer = () => Promise<SourceAnalyzer>;

/** By datasource. The parsers that an analyzer needs are loaded with it. */
export const SOURCE_ANALYZERS: ReadonlyMap<string, LoadAnalyzer> = new Map<string, LoadAnalyzer>([
  ["chatgpt", async () => (await import("./conversations/analyze-chatgpt-source.ts")).analyzeChatGptSource],
  ["claude", async () => (await import("./conversations/analyze-claude-source.ts")).analyzeClaudeSource],
  ["evernote", async () => (await import("./notes/analyze-enex-source.ts")).analyzeEnexSource],
  ["markdown", async () => (await import("./notes/analyze-markdown-source.ts")).analyzeMarkdownSource],
  ["roam-research", async () => (await import("./notes/analyze-roam-source.ts")).analyzeRoamSource],
  ["word", async () => (await import("./notes/analyze-word-source.ts")).analyzeWordSource],
]);
