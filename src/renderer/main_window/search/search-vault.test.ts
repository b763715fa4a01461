import { expect, it, vi } from "vitest";
import type { FtsSearchRequest } from "../../../../shared/data-grid/data-grid-requests.ts";

/** How much the vault holds for each of the steps, and what was asked for. */
let held: Readonly<Record<string, number>> = {};
let asked: unknown[] = [];
let onAsked = () => {};
const request = async (_channel: string, { finds }: FtsSearchRequest) => {
  const step = finds ?? "all";
  asked.push(step);
  onAsked();
  const place = { sourceUid: "a", datastoreName: "", idPath: [], metadata: {} };
  const row = { ...place, _id: 1, content: "Lisbon", offsetContent: { text: "Lisbon" } };
  const data = Array(held[step] ?? 0).fill({ row, matchedColumns: ["content"], propertyMatches: [] });
  return { data, totalCount: data.length, hasMore: false };
};
vi.stubGlobal("window", { kestrune: { request } });
const { searchVault } = await import("./search-vault.ts");

async function search(text: string, signal = new AbortController().signal) {
  asked = [];
  const { hits, isAnyWord = false, next } = await searchVault("", { text }, { view: "", limit: 9, signal });
  return { asked, found: hits.length, isAnyWord, next: next?.finds };
}

it.each([
  ["lisbon door", { passages: 2 }, ["passages"], 2, false, "entries"],
  ["lisbon door", { entries: 1, near: 5 }, ["passages", "entries"], 1, false, undefined],
  ["lisbon door", { near: 5 }, ["passages", "entries", "near"], 5, true, undefined],
  ["lisbon", {}, ["all"], 0, false, undefined],
])(
  "searches for %s, of which the vault has %j, by asking for %j",
  async (text, all, steps, found, isAnyWord, next) => {
    held = all;
    expect(await search(text)).toEqual({ asked: steps, found, isAnyWord, next });
  },
);

it("asks for nothing more once it is stopped", async () => {
  const controller = new AbortController();
  onAsked = () => controller.abort();
  await expect(search("lisbon door", controller.signal)).rejects.toThrow();
  expect(asked).toEqual(["passages"]);
});
