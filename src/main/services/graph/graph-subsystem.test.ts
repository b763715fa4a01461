import { expect, it } from "vitest";
import { userContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { bindServices } from "../testing/bind-services.ts";
import { openGraphApplication } from "./testing/open-graph-application.ts";

const note = (author: string, ...tags: string[]) =>
  `---\nauthor: ${author}\ntags: [${tags.join(", ")}]\n---\nSee [the site](https://example.org/).`;

it("is after updates and a way back what a fresh projection of the same blocks gives", async () => {
  const vault = await openGraphApplication();
  await vault.start();
  await vault.importNotes({ plan: note("Ann", "garden", "house"), trip: note("Bob", "sea") });
  await vault.waitForJobs(1);
  const first = vault.relations();
  expect(first.join("\n")).toMatch(/Document plan ABOUT Topic garden .*WRITTEN_BY Author Ann/s);

  await vault.importNotes({ plan: note("Cleo", "garden"), trip: null, list: note("Ann", "sea") });
  await vault.waitForJobs(2);
  const second = vault.relations();
  expect(second.join("\n")).not.toMatch(/Bob|house/);

  await vault.rewind(1);
  await vault.waitForJobs(3);
  expect(vault.relations()).toEqual(first);

  vault.dropGraph();
  vault.selectVault();
  await vault.waitForJobs(4);
  expect(vault.relations()).toEqual(first);
});

it("catches up with what has changed while it was switched off", async () => {
  const vault = await openGraphApplication();
  const before = await vault.start();
  await vault.importNotes({ plan: note("Ann", "garden") });
  await vault.waitForJobs(1);
  // It has nothing to catch up with.
  vault.selectVault();
  await before.stop();

  const meanwhile = await vault.start(false);
  await vault.importNotes({ plan: note("Bob", "house") });
  await vault.tempDbs.registerTempDb("vault-1a", "import-1", "/nowhere", { consumers: ["graph"] });
  vault.selectVault();
  await expect.poll(() => vault.tempDbs.listWaitingConsumers("vault-1a")).toEqual([]);
  expect(vault.relations().join("\n")).toMatch(/Ann/);
  await meanwhile.stop();

  await vault.start();
  await vault.waitForJobs(2);
  expect(vault.relations().join("\n")).toMatch(/ABOUT Topic house .*WRITTEN_BY Author Bob/s);
  expect(vault.relations().join("\n")).not.toMatch(/Ann|garden/);
});

it("catches up with an import whose temporary database was gone before it came to it", async () => {
  const vault = await openGraphApplication();
  const before = await vault.start();
  await vault.importNotes({ plan: note("Ann", "garden") });
  await vault.waitForJobs(1);
  await before.stop();
  const missed = await vault.importNotes({ plan: note("Bob", "house") });
  await vault.tempDbs.registerTempDb("vault-1a", missed, "/nowhere", { consumers: ["graph"] });
  vault.removeTempDbs();

  const next = await vault.start();
  await vault.waitForJobs(2);
  expect(vault.relations().join("\n")).toMatch(/WRITTEN_BY Author Bob/);
  await next.stop();
  await vault.start();
  vault.selectVault();
  await vault.importNotes({ trip: note("Cleo", "sea") });
  // Nothing but this import was left to do.
  await vault.waitForJobs(3);
});

it("answers questions about the graph, also while it is switched off, until it ends", async () => {
  const vault = await openGraphApplication();
  const registry = new ActionRegistry();
  bindServices({ ActionRegistry: registry });
  const findAuthors = () =>
    registry.invoke("graph.read.findNodes", { kind: "Author" }, userContext("vault-1a"), {
      surface: "in-app",
    });
  const before = await vault.start();
  await vault.importNotes({ plan: note("Ann", "garden") });
  await vault.waitForJobs(1);
  expect(await findAuthors()).toMatchObject({ data: { nodes: [{ kind: "Author", label: "Ann" }] } });
  await before.stop();
  expect(await findAuthors()).toMatchObject({ success: false });
  await vault.start(false);
  expect(await findAuthors()).toMatchObject({ data: { nodes: [{ label: "Ann" }] } });
});
