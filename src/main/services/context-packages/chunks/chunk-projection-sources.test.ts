/*
 * Checks how chunkProjectionSources packs sources into chunks under a token limit: their order,
 * how full the chunks are, cuts, excerpts and authors. The helper makes numbered blocks from plain
 * texts, so the first text is cited as S1, the second as S2.
 */
import { expect, it } from "vitest";
import { USUAL_CHUNK_TOKENS } from "../../../../../shared/context-packages/max-chars-per-source.ts";
import { cutTypedText } from "../../../features/import-v2/shared/markdown/typed-text.ts";
import { randomFrom, upTo } from "../../../libs/testing/random-from.ts";
import { type ChunkingRequest, chunkProjectionSources } from "./chunk-projection-sources.ts";

/**
 * Options are spread last and replace whole fields, such as the profile or the sources made from
 * the contents.
 */
function chunk(contents: readonly string[], maxChunkTokens: number, options: Partial<ChunkingRequest> = {}) {
  return chunkProjectionSources({
    profile: "full-content.v1",
    budget: { maxSources: 1000, maxChunkTokens, tokenBudget: 60_000 },
    sources: contents.map((content, index) => ({
      blockId: index + 1,
      sourceType: "block",
      content,
      ctime: 1,
      mtime: 1,
    })),
    omittedCount: 0,
    ...options,
  });
}

it("fills chunks up to their limit and loses no source", () => {
  const random = randomFrom(7);
  const sentences = [
    "It rained all day.",
    "Ein Fluß trat über die Ufer!",
    "雨が一日中降った。",
    "<b>3 + 4 = 7</b>",
    "\n\n",
  ];
  for (const maxChunkTokens of [150, 700, 3000]) {
    const contents = upTo(120).map(() =>
      upTo(random([1, 3, 9, 30, 90]))
        .map(() => random(sentences))
        .join(" "),
    );
    const { chunks, citationMap } = chunk(contents, maxChunkTokens);
    const handles = chunks.flatMap(({ citationHandles }) => citationHandles);
    expect(handles).toEqual(upTo(120).map((index) => `S${index + 1}`));
    expect(Object.keys(citationMap)).toEqual(handles);
    // A chunk may go over the limit only when it holds a single source.
    const tooLarge = chunks.filter(
      ({ tokenEstimate, citationHandles }) => tokenEstimate > maxChunkTokens && citationHandles.length > 1,
    );
    expect(tooLarge).toEqual([]);
    // Two neighbours that together stay below 90 % of the limit should have been one chunk: at
    // 700, two of 300 make 600, which is under 630. The last chunk is paired with the limit
    // itself, so it may be small.
    const half = chunks.filter(
      ({ tokenEstimate }, index) =>
        tokenEstimate + (chunks[index + 1]?.tokenEstimate ?? maxChunkTokens) < 0.9 * maxChunkTokens,
    );
    expect(half).toEqual([]);
  }
});

it("cuts what is too long, and says so once", () => {
  // At 100 tokens the log is cut but stays one chunk of its own, and its title passes over the
  // code fence.
  const log = `\`\`\`\nServer log\n${"x".repeat(1201)}`;
  const { chunks, citationMap, lossiness, warnings } = chunk(["Short", log, "Last"], 100);
  expect(chunks.map(({ artifactRef }) => artifactRef)).toEqual([
    "chunks/chunk-0001.md",
    "chunks/chunk-0002.md",
    "chunks/chunk-0003.md",
  ]);
  expect(lossiness).toEqual(["Source S2 content was truncated."]);
  expect(citationMap.S2?.title).toBe("Server log");
  expect(warnings.map(({ code }) => code)).toEqual(["UNTRUSTED_CONTENT", "TOKEN_BUDGET_TRUNCATED"]);
});

it("takes all of a long text, which imports have cut into pieces", () => {
  // These 120,000 characters come as several pieces, and at the usual chunk size none of them may
  // be truncated.
  const pieces = cutTypedText("All is well\n".repeat(10_000)).map(({ text }) => text);
  expect(pieces.length).toBeGreaterThan(1);
  expect(chunk(pieces, USUAL_CHUNK_TOKENS).lossiness).toEqual([]);
});

it("shows the beginnings alone in a package of excerpts", () => {
  const contents = ["Rain ".repeat(2000)];
  const full = chunk(contents, 6000);
  const excerpt = chunk(contents, 6000, { profile: "excerpt.v1" });
  expect(excerpt.byteEstimate).toBeLessThan(full.byteEstimate / 5);
});

it("tells models who says a passage", () => {
  const said = { blockId: 1, sourceType: "block", content: "Hi", author: "Ann", ctime: 1, mtime: 1 } as const;
  // The source goes in through the options, as the helper's own blocks have no author.
  expect(chunk([], 6000, { sources: [said] }).texts).toEqual([
    expect.stringContaining("<author>Ann</author>"),
  ]);
});
