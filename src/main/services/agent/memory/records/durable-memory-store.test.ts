/*
 * Runs DurableMemoryStore against a database made by applicationDatabase, with records that differ
 * from one template in a few fields. One test follows a single record through insert, overwrite
 * and removal; the other checks how filters combine and where their limits lie.
 */
import { expect, it } from "vitest";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { DurableMemoryStore } from "./durable-memory-store.ts";
import type { MemoryRecord } from "./memory-record.ts";

/**
 * Takes one digit only: at(10) would give the day "010".
 */
const at = (day: number) => `2026-01-0${day}T00:00:00.000Z`;

const record = (id: string, details: Partial<MemoryRecord> = {}): MemoryRecord => ({
  id,
  vaultId: "vault-1",
  category: "preference",
  content: "Likes short answers",
  structured: null,
  confidence: 0.7,
  source: { kind: "user" },
  createdAt: at(1),
  updatedAt: at(1),
  expiresAt: null,
  ...details,
});

async function openRecords() {
  return new DurableMemoryStore((await applicationDatabase("memory")).connection);
}

it("keeps what it is told, and when it was first told", async () => {
  const records = await openRecords();
  await records.upsert(record("1"));
  const changed = record("1", { content: "Likes long answers", structured: { words: 9 }, expiresAt: at(9) });
  // Offers a later createdAt on purpose; the expectation below still has at(1), which changed took
  // from the template.
  await records.upsert({ ...changed, createdAt: at(2), updatedAt: at(2) });
  expect(await records.get("1")).toEqual({ ...changed, updatedAt: at(2) });
  await records.remove("1");
  // Removing what is already gone must not fail.
  await records.remove("1");
  expect(await records.get("1")).toBeNull();
});

it("finds what is asked for", async () => {
  const records = await openRecords();
  await records.upsert(record("sure"));
  // Lies just below the limit of 0.7 that the first search uses, while the template lies exactly
  // on it.
  await records.upsert(record("unsure", { confidence: 0.69, createdAt: at(2) }));
  await records.upsert(record("project", { category: "project", createdAt: at(3) }));
  await records.upsert(record("elsewhere", { vaultId: "vault-2", createdAt: at(4) }));
  // Sorted by id, since the store promises no order.
  const find = async (...filter: Parameters<DurableMemoryStore["query"]>) =>
    (await records.query(...filter)).map(({ id }) => id).sort();

  // "unsure" fails on confidence and "elsewhere" on its vault.
  expect(await find({ minConfidence: 0.7, vaultId: "vault-1" })).toEqual(["project", "sure"]);
  // Both limits are inclusive: days 2 and 3 are found, days 1 and 4 are not.
  expect(await find({ createdAfter: at(2), createdBefore: at(3) })).toEqual(["project", "unsure"]);
  expect(await find()).toHaveLength(4);
  expect(await records.getByCategory("project", "vault-1")).toMatchObject([{ id: "project" }]);
});
