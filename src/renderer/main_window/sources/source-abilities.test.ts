/*
 * Checks two answers about a source together: whether it is fetched without a new export, and
 * whether it can be repaired.
 */
import { expect, it } from "vitest";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { canBeRepaired, isFetchedHere } from "./source-abilities.ts";

// The last two values of a row are what isFetchedHere and canBeRepaired should give, in that
// order. The two raindrop rows differ in sourceUri alone: a whole path marks an export, even of a
// service.
it.each([
  ["an export", { datasourceName: "chatgpt", sourceUri: "/home/ada/export.zip" }, false, true],
  ["a folder", { datasourceName: "filesystem", sourceUri: "/home/ada/Papers" }, true, true],
  ["a program in use", { datasourceName: "claude-code-local", sourceUri: "/home/ada/.claude" }, true, true],
  ["a service", { datasourceName: "raindrop", sourceUri: null }, true, true],
  ["a service's export", { datasourceName: "raindrop", sourceUri: "C:\\Ada\\saved.csv" }, false, true],
  ["a kind that nothing imports any more", { datasourceName: "gone", sourceUri: null }, false, false],
])("knows of a source from %s whether it needs an export, and can be repaired", (_, source, ...able) => {
  const datastore = { status: "active", ...source } as UiDatastore;
  expect([isFetchedHere(datastore), canBeRepaired(datastore)]).toEqual(able);
});
