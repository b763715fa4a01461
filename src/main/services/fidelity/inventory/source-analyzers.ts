import type { SourceAnalyzer } from "./source-inventory.ts";

type LoadAnalyzer = () => Promise<SourceAnalyzer>;

/** By datasource. The parsers that an analyzer needs are loaded with it. */
export const SOURCE_ANALYZERS: ReadonlyMap<string, LoadAnalyzer> = new Map<string, LoadAnalyzer>([
  ["chatgpt", async () => (await import("./conversations/analyze-chatgpt-source.ts")).analyzeChatGptSource],
  ["claude", async () => (await import("./conversations/analyze-claude-source.ts")).analyzeClaudeSource],
  ["csv", async () => (await import("./records/analyze-csv-source.ts")).analyzeCsvSource],
  ["evernote", async () => (await import("./notes/analyze-enex-source.ts")).analyzeEnexSource],
  ["imessage", async () => (await import("./messages/analyze-imessage-source.ts")).analyzeIMessageSource],
  ["markdown", async () => (await import("./notes/analyze-markdown-source.ts")).analyzeMarkdownSource],
  ["mbox", async () => (await import("./records/analyze-mbox-source.ts")).analyzeMboxSource],
  ["otter", async () => (await import("./records/analyze-otter-source.ts")).analyzeOtterSource],
  ["readwise", async () => (await import("./records/analyze-readwise-source.ts")).analyzeReadwiseSource],
  ["roam-research", async () => (await import("./notes/analyze-roam-source.ts")).analyzeRoamSource],
  ["telegram", async () => (await import("./messages/analyze-telegram-source.ts")).analyzeTelegramSource],
  ["word", async () => (await import("./notes/analyze-word-source.ts")).analyzeWordSource],
  ["x-twitter", async () => (await import("./messages/analyze-x-twitter-source.ts")).analyzeXTwitterSource],
]);
