/*
 * Finishes the runs by hand to show that requests merge while one is waiting, but not with a run
 * under way.
 */
import { expect, it } from "vitest";
import { SavedSearchUpkeep } from "./saved-search-upkeep.ts";

it("Many imports at once cost one more search, which sees them all", async () => {
  const runs: [vaultId: string, finish: () => void][] = [];
  const upkeep = new SavedSearchUpkeep((vaultId) => new Promise((finish) => runs.push([vaultId, finish])));
  const request = (...vaultIds: string[]) => vaultIds.forEach((vaultId) => void upkeep.request(vaultId));
  const finishRun = async () => {
    runs.at(-1)?.[1]();
    // Lets the pending promise callbacks run, so the next search has started before the runs are
    // listed.
    await new Promise(setImmediate);
    return runs.map(([vaultId]) => vaultId);
  };
  request("home", "home");
  expect(await finishRun()).toEqual(["home"]);
  request("home", "work", "home");
  expect(await finishRun()).toEqual(["home", "home"]);
  expect(await finishRun()).toEqual(["home", "home", "work"]);
  expect(await finishRun()).toEqual(["home", "home", "work"]);
});
