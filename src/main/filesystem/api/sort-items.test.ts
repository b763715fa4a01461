import { expect, it } from "vitest";
import type { FileSystemItem } from "../paths/file-system-item.ts";
import { sortItems } from "./sort-items.ts";

it("a list that is sorted piece by piece comes out like any other", async () => {
  const items = Array.from({ length: 12_345 }, (_, index) => ({
    name: `${index}`,
    size: (index * 7919) % 100,
  }));
  const expected = items.toSorted((one, other) => other.size - one.size);
  await sortItems(items as unknown as FileSystemItem[], "size-desc");
  expect(items).toEqual(expected);
});
