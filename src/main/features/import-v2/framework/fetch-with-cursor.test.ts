import { expect, it, vi } from "vitest";
import { type CursorFetchOptions, fetchWithCursor } from "./fetch-with-cursor.ts";
import { collect } from "./testing/collect.ts";

const PAGES: Readonly<Record<string, { items: string[]; nextCursor: string | null }>> = {
  first: { items: [], nextCursor: "b" },
  b: { items: ["1", "2"], nextCursor: "c" },
  c: { items: ["3"], nextCursor: null },
};

async function read(options: Partial<CursorFetchOptions<string>> = {}) {
  const fetcher = vi.fn(async (cursor = "first") => PAGES[cursor]!);
  const batches = await collect(fetchWithCursor({ fetcher, ...options }));
  return { batches, requests: fetcher.mock.calls.length };
}

it("reads page by page until none is left", async () => {
  const onPage = vi.fn();
  expect(await read({ onPage })).toEqual({ batches: [["1", "2"], ["3"]], requests: 3 });
  expect(onPage.mock.calls.map(([info]) => info)).toEqual([
    { pageNumber: 1, itemCount: 0, totalFetched: 0, cursor: undefined, hasMore: true },
    { pageNumber: 2, itemCount: 2, totalFetched: 2, cursor: "b", hasMore: true },
    { pageNumber: 3, itemCount: 1, totalFetched: 3, cursor: "c", hasMore: false },
  ]);
});

it.each([
  ["at its most pages", { maxPages: 2 }, { batches: [["1", "2"]], requests: 2 }],
  [
    "when told to, with this page",
    { onPage: ({ pageNumber }: { pageNumber: number }) => pageNumber < 2 },
    { batches: [["1", "2"]], requests: 2 },
  ],
  ["before it begins, once cancelled", { signal: AbortSignal.abort() }, { batches: [], requests: 0 }],
])("ends %s", async (_, options, expected) => {
  expect(await read(options)).toEqual(expected);
});
