/*
 * Checks the reader against a faked bridge that serves slices of `stored` and notes each request
 * in `asked`. The tests change `stored` to play a document that changes while it is being read,
 * and count requests to prove that known pages aren't fetched twice.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { GetDocumentRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import { DocumentReader, PAGE_SIZE, type Reading } from "./document-reader.ts";

let stored: number[] = [];
let asked: number[] = [];

vi.mock("../../bridge/ask.ts", () => ({
  ask: async (_channel: string, { offset = 0, limit = 0 }: GetDocumentRequest) => {
    // Notes the offset in pages of 200, also for `readPart`, whose second request at offset 1000
    // is noted as 5.
    asked.push(offset / PAGE_SIZE);
    const blocks = stored
      .slice(offset, offset + limit)
      .map((_id) => ({
        _id,
        depth: 1,
        sort_path: `0:${_id}`,
        content: `Block ${_id}`,
        metadata: null,
        annotations_text: "",
        annotations_blocks: "[]",
        annotations_marks: "[]",
      }));
    const nextOffset = offset + limit < stored.length ? offset + limit : null;
    return { blocks, totalCount: stored.length, nextOffset };
  },
}));

beforeEach(() => {
  // 2000 blocks whose ids equal their places, so a moved block shows by its id.
  stored = Array.from({ length: 10 * PAGE_SIZE }, (_, index) => index);
  asked = [];
});

it("fetches what comes into sight and what lies around it, once", async () => {
  const reader = new DocumentReader("vault", 0);
  await reader.open({ first: 5 * PAGE_SIZE, last: 5 * PAGE_SIZE + 9 });
  // The page in sight comes first, then the one after it, then the one before.
  await vi.waitFor(() => expect(asked).toEqual([5, 6, 4]));
  reader.want({ first: 5 * PAGE_SIZE + 20, last: 6 * PAGE_SIZE });
  await vi.waitFor(() => expect(asked).toEqual([5, 6, 4, 7]));
  expect(reader.state.value!.rows[6 * PAGE_SIZE]?.source).toBe(`Block ${6 * PAGE_SIZE}`);
});

it("keeps what it has while nothing has moved, and notices when something has", async () => {
  const reader = new DocumentReader("vault", 0);
  await reader.open({ first: 0, last: 9 });
  await reader.open({ first: 0, last: 9 });
  expect(reader.state.value).toMatchObject({ edition: 1, isOutdated: false });

  // One block more at place 600 moves all later ones: place 800 now holds the block 799.
  stored.splice(3 * PAGE_SIZE, 0, -1);
  reader.want({ first: 4 * PAGE_SIZE, last: 4 * PAGE_SIZE });
  await vi.waitFor(() => expect(reader.state.value!.isOutdated).toBe(true));
  await reader.open({ first: 4 * PAGE_SIZE, last: 4 * PAGE_SIZE });
  expect(reader.state.value).toMatchObject({ edition: 2, isOutdated: false });
  expect(reader.state.value!.rows[4 * PAGE_SIZE]?.id).toBe(4 * PAGE_SIZE - 1);
  expect(reader.state.value!.rows[0]).toBeUndefined();
});

it("tells how far the reading of a large part is, and stops it", async () => {
  const reader = new DocumentReader("vault", 0);
  const stop = new AbortController();
  const shares: number[] = [];
  const reading: Reading = { signal: stop.signal, onProgress: (share: number) => void shares.push(share) };
  expect(await reader.readPart(0, undefined, reading)).toHaveLength(stored.length);
  expect(shares).toEqual([0.5]);

  reading.onProgress = () => stop.abort();
  await expect(reader.readPart(0, undefined, reading)).rejects.toThrow("aborted");
  // Two requests for each reading: the signal is checked only when an answer arrives, so the
  // second request still goes out after the abort.
  expect(asked).toHaveLength(4);
});
