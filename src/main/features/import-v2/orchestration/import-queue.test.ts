import { expect, it } from "vitest";
import { ImportQueue } from "./import-queue.ts";

it("lets those that the user waits for go first, each kind in the order of its arrival", () => {
  const queue = new ImportQueue();
  const places = [
    queue.enqueue("a", "manual"),
    queue.enqueue("b", "auto"),
    queue.enqueue("c", "manual"),
    queue.enqueue("d", "auto"),
  ];
  expect(places).toEqual([1, 1, 2, 2]);
  expect(["a", "b", "x"].map((id) => queue.positionOf(id))).toEqual([1, 3, -1]);
  expect([queue.remove("b"), queue.remove("b")]).toEqual([true, false]);
  expect([queue.dequeue(), queue.dequeue(), queue.dequeue(), queue.dequeue()]).toEqual([
    "a",
    "c",
    "d",
    undefined,
  ]);
});
