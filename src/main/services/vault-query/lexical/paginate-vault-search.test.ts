/*
 * Checks the page walk against a made-up search that counts block ids upwards. Cursors have the
 * form "v:20", where the number is the next id to give. Single calls of that search are replaced
 * to play an import, a failure, a stuck cursor or a cancellation, and the walk must still say what
 * it has and why it stopped.
 */
import { expect, it, vi } from "vitest";
import type { VaultSearchRequest, VaultSearchResult } from "../../search/full-text/vault-search-service.ts";
import { paginateVaultSearch } from "./paginate-vault-search.ts";

/** Answers a page of so many results for each cursor, from 0 on. */
function searchOf(total: number) {
  return vi.fn(async ({ limit = 20, cursor = "v:0" }: VaultSearchRequest): Promise<VaultSearchResult> => {
    // The number follows the two characters "v:", so "v:20" starts at 20.
    const start = Number(cursor.slice(2));
    const results = Array.from({ length: Math.min(limit, total - start) }, (_, index) => {
      return { vaultId: "v", blockId: start + index };
    });
    // The last page carries no cursor, which is how the walk knows the end.
    const end = start + results.length;
    return {
      results: results as never,
      ...(end < total && { nextCursor: `v:${end}` }),
      totalResults: results.length,
      searchDurationMs: 2,
      scannedDatastoreIds: [1],
      normalizations: [],
    };
  });
}

const WALK = { paginationMode: "exhaustive" as const, maxPages: 50, maxResults: 1000 };

// With pages of 100, 250 results take 100, 100 and 50. Wanting 250 of 900 asks for the same three
// sizes. Zero pages are raised to one, and 500 are lowered to 50, which with 10 results each gives
// 500.
it.each<[string, number, Partial<typeof WALK> & { limit?: number }, object]>([
  ["to its end", 250, {}, { pageCount: 3, totalResults: 250, hasMore: false, partialReason: undefined }],
  [
    "to the wanted number",
    900,
    { maxResults: 250 },
    { pageCount: 3, totalResults: 250, nextCursor: "v:250", partialReason: "max-results-reached" },
  ],
  ["for a page at least", 900, { maxPages: 0 }, { pageCount: 1, partialReason: "max-pages-reached" }],
  ["for 50 pages at most", 9000, { maxPages: 500, limit: 10 }, { pageCount: 50, totalResults: 500 }],
])("walks %s", async (_, total, { limit = 100, ...limits }, walked) => {
  const search = searchOf(total);
  expect(
    await paginateVaultSearch({ ...WALK, ...limits, search, params: { query: "x", limit } }),
  ).toMatchObject(walked);
});

it("gives nothing twice, though an import adds a better match meanwhile", async () => {
  const search = searchOf(40);
  const list = search.getMockImplementation()!;
  // The second page is moved back by one: after 0 to 19 come 19 to 38. Block 19 comes twice, so 40
  // results are 39 different ones.
  search.mockImplementationOnce(list).mockImplementationOnce(async (request) => {
    const { results, ...page } = await list(request);
    return { ...page, results: results.map((hit) => ({ ...hit, blockId: hit.blockId - 1 })) };
  });
  const { results, totalResults } = await paginateVaultSearch({ ...WALK, search, params: { query: "x" } });
  expect(results.map(({ blockId }) => blockId)).toEqual(Array.from({ length: 39 }, (_, index) => index));
  expect(totalResults).toBe(39);
});

it("keeps what it has when a later page fails, and names the page to go on from", async () => {
  const search = searchOf(100);
  const walk = { ...WALK, search, params: { query: "x" } };
  const first = search.getMockImplementation()!;
  // The first page succeeds and the second fails. The cursor is still that of the failed page, so
  // going on from there skips nothing.
  search.mockImplementationOnce(first).mockRejectedValueOnce(new Error("disk"));
  expect(await paginateVaultSearch(walk)).toMatchObject({
    totalResults: 20,
    nextCursor: "v:20",
    hasMore: true,
    partialReason: "service-error",
  });
  // With no page in hand there is nothing to keep, and the error itself comes through.
  search.mockRejectedValueOnce(new Error("disk"));
  await expect(paginateVaultSearch(walk)).rejects.toThrow("disk");
});

it("ends at a cursor that leads nowhere, and when it is cancelled", async () => {
  // The first page moves the cursor to "v:20" and the second gives the same one back, so the walk
  // ends after two.
  const stuck = vi.fn(async (request: VaultSearchRequest) => ({
    ...(await searchOf(100)(request)),
    nextCursor: "v:20",
  }));
  const walk = { ...WALK, params: { query: "x" } };
  expect(await paginateVaultSearch({ ...walk, search: stuck })).toMatchObject({
    pageCount: 2,
    partialReason: "cursor-did-not-advance",
  });
  const controller = new AbortController();
  const search = searchOf(100);
  const first = search.getMockImplementation()!;
  search.mockImplementationOnce(async (request) => {
    // Cancelled while the first page is being read. That page still arrives and is kept.
    controller.abort();
    return first(request);
  });
  const cancelled = { ...walk, search, abortSignal: controller.signal };
  expect(await paginateVaultSearch(cancelled)).toMatchObject({ totalResults: 20, partialReason: "aborted" });
  // Now the signal is aborted before the start, so there are no results to give and the walk
  // throws.
  await expect(paginateVaultSearch(cancelled)).rejects.toMatchObject({ name: "AbortError" });
});
