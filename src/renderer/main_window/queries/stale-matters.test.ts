/*
 * Checks which queries a change of certain entities would have fetched again, by passing the
 * result of `listStaleMatters` to `belongsTo` as `followChanges` does.
 */
import { expect, it } from "vitest";
import { belongsTo, listStaleMatters } from "./stale-matters.ts";

/**
 * The last key is of another family and must stay out even when all content is stale.
 */
const KEYS = [
  ["content", "vault-1a", "document", 7],
  ["content", "vault-1a", "tasks"],
  ["content", "vault-1a", "bookmarks", "all"],
  ["vaults", "active"],
];

it.each([
  [["bookmarks"], ["bookmarks"]],
  [["eventstore-operations"], ["tasks"]],
  [
    ["bookmarks", "blocks"],
    ["document", "tasks", "bookmarks"],
  ],
  [undefined, ["document", "tasks", "bookmarks"]],
])("a change of %j is shown by %j alone", (entities, shown) => {
  const matters = listStaleMatters({ entities });
  const stale = KEYS.filter((key) => matters.some((matter) => belongsTo(key, "content", matter)));
  expect(stale.map(([, , matter]) => matter)).toEqual(shown);
});
