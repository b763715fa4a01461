/*
 * Checks the order and the filtering of the search in a document against a small tree of blocks,
 * with the bridge replaced by a fake.
 */
import { expect, it, vi } from "vitest";
import type { DataGridQueryRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import { findInDocument } from "./find-in-document.ts";

/**
 * Blocks 5 and 8 contain each other and never lead to root 1.
 */
const BLOCKS = [
  { _id: 1, container: null, sequence: 0, content: "Trip", metadata: {} },
  { _id: 9, container: 1, sequence: 0, content: "the boat", metadata: { entity: {} } },
  { _id: 7, container: 9, sequence: 0, content: "the boat", metadata: {} },
  { _id: 3, container: 1, sequence: 1, content: "later", metadata: { entity: {} } },
  { _id: 2, container: 3, sequence: 4, content: "a boat", metadata: {} },
  { _id: 5, container: 8, sequence: 0, content: "boat of another part", metadata: {} },
  { _id: 8, container: 5, sequence: 0, content: "circle", metadata: {} },
];

vi.mock("../../bridge/ask.ts", () => ({
  ask: async (_channel: string, { filters }: DataGridQueryRequest) => {
    const ids = filters.find(({ field }) => field === "_id")?.value as number[] | undefined;
    const data = BLOCKS.filter(({ _id, content }) => (ids ? ids.includes(_id) : content.includes("boat")));
    // Reversed, so that the expected order can only come from the sorting.
    return { data: data.toReversed(), hasMore: false };
  },
}));

// Block 9 is a turn that repeats 7 and is dropped; 7 precedes 2 because its container comes first.
it("lists each text once, as the document is read, without what lies elsewhere", async () => {
  const { blocks } = await findInDocument("vault", 1, "boat");
  expect(blocks.map(({ id }) => id)).toEqual([7, 2]);
});
