import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";

export interface ZipClassification {
  /** The id of the plugin that reads such an export. */
  readonly pluginId: string;
  /** 0 to 100. */
  readonly confidence: number;
}

type ReadEntry = (entryName: string) => unknown;

const CONVERSATIONS_FILE = /(?:^|\/)conversations(?:-\d+)?\.json$/i;
const TELEGRAM_FILE = /(?:^|\/)result\.json$/i;
const SAMPLE_SIZE = 20;

/** Finds out by its content which importer a zip is for. `readEntry` gives the parsed content of one of its files. */
export async function classifyZipEntries(
  entryNames: readonly string[],
  readEntry: ReadEntry,
): Promise<ZipClassification | null> {
  if (entryNames.length === 0) throw new Error("classifyZipEntries received zero entries");
  const candidates = [
    ...(await classifyContent(entryNames, CONVERSATIONS_FILE, readEntry, scoreConversations)),
    ...(await classifyContent(entryNames, TELEGRAM_FILE, readEntry, scoreTelegram)),
  ];
  return candidates.toSorted((a, b) => b.confidence - a.confidence)[0] ?? null;
}

async function classifyContent(
  entryNames: readonly string[],
  wanted: RegExp,
  readEntry: ReadEntry,
  score: (content: unknown) => readonly ZipClassification[],
): Promise<readonly ZipClassification[]> {
  const entry = entryNames.find((name) => wanted.test(name));
  if (entry === undefined) return [];
  try {
    return score(await readEntry(entry));
  } catch {
    // A file that can't be parsed is no export of this kind.
    return [];
  }
}

export function scoreConversations(content: unknown): ZipClassification[] {
  const records = Array.isArray(content) ? content.filter(isRecord).slice(0, SAMPLE_SIZE) : [];
  if (records.length === 0) return [];
  const shareOf = (test: (record: PlainRecord) => boolean) => records.filter(test).length / records.length;
  const withMapping = shareOf(({ mapping }) => isRecord(mapping));
  const withMessages = shareOf(({ chat_messages }) => Array.isArray(chat_messages));
  const scores: ZipClassification[] = [];
  if (withMapping >= 0.5) {
    const withTime = shareOf(({ create_time }) => typeof create_time === "number");
    const confidence = Math.min(100, Math.round(60 + 25 * withMapping + 15 * withTime));
    scores.push({ pluginId: "chatgpt", confidence });
  }
  if (withMessages >= 0.5 && withMapping === 0) {
    const withId = shareOf(({ uuid }) => typeof uuid === "string");
    const withDate = shareOf(({ created_at }) => !Number.isNaN(Date.parse(String(created_at))));
    const confidence = Math.min(100, Math.round(60 + 20 * withMessages + 10 * withId + 10 * withDate));
    scores.push({ pluginId: "claude", confidence });
  }
  return scores;
}

export function scoreTelegram(content: unknown): ZipClassification[] {
  const isExport = isRecord(content) && (isRecord(content.chats) || Array.isArray(content.messages));
  return isExport ? [{ pluginId: "telegram", confidence: 90 }] : [];
}
