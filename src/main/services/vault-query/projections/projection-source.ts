import type { ProjectionRequest } from "./projection-request.ts";

type Maybe<Value> = Value | null | undefined;

/** A found source as callers have it. Of several names for the same, the first that has a value counts. */
export interface ProjectionSource {
  readonly blockId?: Maybe<string | number>;
  readonly id?: Maybe<string | number>;
  readonly content?: Maybe<string>;
  readonly body?: Maybe<string>;
  readonly excerpt?: Maybe<string>;
  readonly snippet?: Maybe<string>;
  readonly title?: Maybe<string>;
  readonly subject?: Maybe<string>;
  readonly sourceHandle?: Maybe<string>;
  readonly uri?: Maybe<string>;
  readonly sourceType?: Maybe<string>;
  readonly type?: Maybe<string>;
  readonly sourceApp?: Maybe<string>;
  readonly source?: Maybe<string>;
  readonly author?: Maybe<string>;
  readonly sender?: Maybe<string>;
  /** Numbers are epoch milliseconds. */
  readonly date?: Maybe<string | number | Date>;
  readonly ctime?: Maybe<string | number | Date>;
  readonly mtime?: Maybe<string | number | Date>;
  readonly summary?: Maybe<string>;
  readonly keyFacts?: Maybe<string | readonly string[]>;
  readonly rank?: Maybe<number>;
  readonly original?: unknown;
  readonly metadata?: unknown;
}

export interface NormalizedSource {
  readonly sourceHandle: string;
  readonly blockId: string;
  readonly uri: string;
  readonly type: string;
  readonly sourceApp?: string | undefined;
  readonly title?: string | undefined;
  readonly author?: string | undefined;
  readonly date?: string | undefined;
  readonly content: string;
  readonly excerpt: string;
  readonly summary?: string | undefined;
  readonly keyFacts: readonly string[];
  readonly rank: number;
  readonly original: unknown;
}

export function normalizeSource(
  source: ProjectionSource,
  index: number,
  { citationPolicy }: ProjectionRequest,
): NormalizedSource {
  const position = index + 1;
  const blockId = String(source.blockId ?? source.id ?? position);
  const content = source.content ?? source.body ?? source.excerpt ?? source.snippet ?? "";
  return {
    sourceHandle: source.sourceHandle ?? `${citationPolicy.handlePrefix}${position}`,
    blockId,
    uri: source.uri ?? `kestrune://block/${blockId}`,
    type: source.sourceType ?? source.type ?? "block",
    sourceApp: (source.sourceApp ?? source.source) || undefined,
    title: (source.title ?? source.subject) || undefined,
    author: (source.author ?? source.sender) || undefined,
    date: toDateText(source.date ?? source.ctime ?? source.mtime) || undefined,
    content,
    excerpt: source.excerpt ?? source.snippet ?? content,
    summary: source.summary ?? undefined,
    keyFacts: toTexts(source.keyFacts),
    rank: source.rank ?? index,
    original: source.original ?? source,
  };
}

function toDateText(date: ProjectionSource["date"]): string | undefined {
  if (typeof date === "string") return date.trim();
  // What has no date is stored with 0.
  const time = new Date(date || Number.NaN);
  return Number.isNaN(time.getTime()) ? undefined : time.toISOString();
}

function toTexts(facts: ProjectionSource["keyFacts"]): string[] {
  const texts = typeof facts === "string" ? [facts] : (facts ?? []);
  return texts.map((text) => text.trim()).filter(Boolean);
}
