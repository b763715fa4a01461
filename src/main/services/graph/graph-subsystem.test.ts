import { existsSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { openGraphApplication } from "./testing/open-graph-application.ts";

const from = (sender: string, sourceUid: string) =>
  `Message ${sourceUid} SENT_BY Account ${sender} (${sourceUid})`;
const WAIT = { timeout: 20_000 };

it("follows each import, and needs its temporary database no longer than that", async () => {
  const { start, write, remove, announce, relations, listJobs } = await openGraphApplication();
  await start();
  write("a", "ann");
  write("b", "bob");
  const tempDbPath = announce({ added: ["a", "b"] }, false);
  await vi.waitFor(() => expect(relations()).toEqual([from("ann", "a"), from("bob", "b")]), WAIT);
  await vi.waitFor(() => expect(existsSync(tempDbPath)).toBe(false), WAIT);

  write("a", "cleo");
  remove("b");
  announce({ modified: ["a"], deleted: ["b"] }, true);
  await vi.waitFor(() => expect(relations()).toEqual([from("cleo", "a")]), WAIT);
  await vi.waitFor(() => {
    expect(listJobs().map(({ status, failedTasks }) => [status, failedTasks])).toEqual([
      ["completed", 0],
      ["completed", 0],
    ]);
  }, WAIT);
});

it("projects once what it has never seen, and what has changed while it was switched off", async () => {
  const { start, write, announce, relations, listJobs, selectVault, tempDbs } = await openGraphApplication();
  write("a", "ann");
  const first = await start();
  await vi.waitFor(() => expect(relations()).toEqual([from("ann", "a")]), WAIT);
  await vi.waitFor(() => expect(listJobs()).toMatchObject([{ status: "completed" }]), WAIT);
  selectVault();
  write("b", "cleo");
  announce({ added: ["b"] }, true);
  await vi.waitFor(() => expect(relations()).toEqual([from("ann", "a"), from("cleo", "b")]), WAIT);
  expect(listJobs()).toHaveLength(2);
  await first.stop();

  const off = await start(false);
  write("a", "bob");
  await tempDbs.registerTempDb("vault-1a", "import-1", announce({ modified: ["a"] }, true), {
    consumers: ["graph"],
  });
  selectVault();
  await vi.waitFor(() => expect(tempDbs.listWaitingConsumers("vault-1a")).toEqual([]), WAIT);
  expect(relations()).toContain(from("ann", "a"));
  await off.stop();

  await start();
  await vi.waitFor(() => expect(relations()).toEqual([from("bob", "a"), from("cleo", "b")]), WAIT);
});
