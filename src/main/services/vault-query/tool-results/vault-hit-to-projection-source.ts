/*
 * Maps a hit to the source that projections are made from, filling each field from the first name
 * that holds a text. The hit itself goes along as `original`, from which callers read ids and
 * other details.
 */
import { isRecord } from "../../../../../shared/values.ts";
import type { ResearchHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { ProjectionSource } from "../projections/projection-source.ts";
import { withPlace } from "../reading/with-place.ts";
import { writeLocalTime } from "../reading/write-local-time.ts";

type Fields = Readonly<Record<string, unknown>>;

/** A hit with whatever its action has added, as a source for models. */
export function vaultHitToProjectionSource(hit: ResearchHit & Fields) {
  const meta: Fields = isRecord(hit.meta) ? hit.meta : {};
  // Serves as title where neither the hit nor its meta has one: an excerpt "Plan\nStep one" gives
  // "Plan".
  const [firstLine] = firstText(hit, "excerpt")?.split("\n", 1) ?? [];
  // Empty becomes undefined, so that a caller's `??` moves on to its next choice.
  const textOf = (...names: readonly string[]) => withPlace(firstText(hit, ...names), hit) || undefined;
  return {
    blockId: hit.id,
    uri: hit.uri,
    type: firstText(hit, "sourceDomain") ?? "block",
    source: firstText(hit, "datasourceName", "datastoreName"),
    date: hit.date || [hit.ctime, hit.mtime].map((time) => writeLocalTime(Date.parse(time))).find(Boolean),
    title: firstText(hit, "title") ?? firstText(meta, "title") ?? firstLine ?? `Block ${hit.id}`,
    author: hit.speaker,
    content: textOf("content", "snippet", "excerpt"),
    excerpt: textOf("snippet", "excerpt"),
    metadata: meta,
    original: hit,
  } satisfies ProjectionSource;
}

/** A field without a text in it counts like none. */
function firstText(fields: Fields, ...names: readonly string[]): string | undefined {
  for (const name of names) {
    const value = fields[name];
    // NUL characters and outer blanks go first, so a snippet of mere spaces gives way to the
    // excerpt.
    const text = typeof value === "string" ? value.replaceAll("\0", "").trim() : "";
    if (text) return text;
  }
  return undefined;
}
